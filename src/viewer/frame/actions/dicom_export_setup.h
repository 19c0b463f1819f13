#pragma once

class QWidget;

// Asks how DICOM files are written, and whether the names of patients are shown and written at all.
void SetUpDicomExport(QWidget &owner);
