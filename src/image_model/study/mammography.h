#pragma once

#include "image_model/image/image_types.h"

#include <array>

class TIsobr;

// Which of the four standard views a mammogram is; mgNone for every other image.
TMGImageType MGImageType(const TIsobr &image);

// What is done to the images of each view when they come in, as items between ";": "R" turns
// right, "M" mirrors, "I" and a digit is the place among the views. The viewer's settings set
// them before it loads images.
inline std::array<QString, 5> MGImageProcs = {"", "I1", "I2", "I3", "I4"}; // by TMGImageType
// Returns the place, 0 without one. The image does not count as modified.
int MGImageProcessing(TIsobr &image, bool processRotateMirror);
