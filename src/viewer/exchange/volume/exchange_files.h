#pragma once

#include "image_model/image/isobr.h"

// The folder in which other programs find exported images. They stay until the next export.

struct TExchangeFile {
    QString Name;
    QString StudyUID, SeriesUID, InstanceUID; // as the file has them
    TDateTime StudyDate = 0;
    int NumberSerii = 0;
};

QString ExchangeFolder();
// DICOM files of these images in place of what was there.
std::vector<TExchangeFile> WriteExchangeFiles(const std::vector<IIsobr> &images);

// By study, series and image, as the job lists them.
void SortForTomTec(std::vector<IIsobr> &images);
// Tells the program TomTec what to load, on which monitor to open, and where its results go. The
// result is the job's file.
QString WriteTomTecJob(const std::vector<TExchangeFile> &files, int monitorNumber);
