#pragma once

#include <functional>
#include <string>

class TDicomDatasets;

// A job for a DICOM printer.
struct TDicomPrintSettings {
    std::string Host;
    int Port = 104;
    std::string CallingAETitle, CalledAETitle;
    std::string ImageDisplayFormat = "STANDARD\\1,1";
    std::string FilmOrientation, FilmSizeID, MediumType; // empty ones are the printer's choice
    std::string FilmDestination = "BIN_1";
    std::string MagnificationType = "CUBIC", SmoothingType = "NORMAL", Trim = "NO";
    int Copies = 1;
    int FirstImage = 0;
    int ImagesPerFilm = 1; // at most; the printer may have fewer places
    int TimeoutSeconds = 60;
    std::function<void(int position)> OnImage; // before each image is sent; counts from 1
    // Asks the user whether to try again when the printer has refused; without it nothing is.
    std::function<bool(const std::string &message)> OnRetry;
};

// Prints grey images, film after film, and borrows their pixels meanwhile. True when at
// least one film was printed. What the printer refuses before that raises; false means that
// it could not be reached or takes no jobs from us.
bool PrintToDicomPrinter(const TDicomDatasets &datasets, const TDicomPrintSettings &settings);

// Of the calling thread's last job: why it answered false, or how much of it was printed
// when that is not all. Empty otherwise.
extern thread_local std::string DicomPrintErrorText;
