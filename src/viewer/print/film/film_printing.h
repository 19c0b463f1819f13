#pragma once

#include "viewer/module/reference_tables.h"

class TPrintSheets;

// Prints all sheets with images as films. The job has copies of the images and runs by itself,
// also while the user goes on with the sheets or the program ends; it tells of what fails.
void StartDICOMPrint(const TPrintSheets &sheets, const TDICOMPrinterData &printer);
