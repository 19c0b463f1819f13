#pragma once

#include "image_model/image/isobr.h"

class QWidget;

// Lists the image's DICOM elements until the user closes the window.
void ShowDICOMHeader(QWidget *opener, const TIsobr &image);
