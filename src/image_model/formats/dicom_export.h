#pragma once

#include "image_model/image/image_types.h"

#include <atomic>
#include <functional>

class TDicomAttributes;

// How DICOM files are written when nobody says otherwise: a setting of the viewer.
inline std::atomic<TFormatExportDicomFiles> FormatExportDicomFiles = dffExplicit;

// Puts the names of patients into Latin letters for the data sets made here. Installed at
// start by whoever has the table; without it names stay as they are.
inline std::function<QString(const QString &)> TransliteratePatientName;

int ExportSyntax(TFormatExportDicomFiles format, int bitCount);

// Writes "ANONYMOUS" for the patient, and removes every other element in which the name stands.
void HidePatientName(TDicomAttributes &attributes);
