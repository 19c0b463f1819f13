#pragma once

#include "image_model/image/image_types.h"

class TIsobr;

// Which of the four standard views a mammogram is; mgNone for every other image.
TMGImageType MGImageType(const TIsobr &image);
// The place of that view among the four, from 1; 0 for every other image.
int MGViewIndex(const TIsobr &image);
