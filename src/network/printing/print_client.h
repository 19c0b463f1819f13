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

// Prints grey images, as many on a film as the settings say. Films are done one after the
// other: false when there is none, and an exception when the printer has refused something
// before the first. DicomPrintErrorText tells why, also when only some of them were printed.
bool PrintToDicomPrinter(const TDicomDatasets &datasets, const TDicomPrintSettings &settings);

// Of the calling thread's last job; empty when all of it was printed.
extern thread_local std::string DicomPrintErrorText;
