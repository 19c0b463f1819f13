#pragma once

#include "image_model/image/isobr.h"

// Lists the image's DICOM elements until the user closes the window.
void ShowDICOMHeader(const TIsobr &image);
