#pragma once

#include "image_model/processing/calcinats.h"
#include "platform/geometry2d.h"

// The outline of the bright object in a mammogram, seen from its brightest part in 128
// directions. Empty without values.
std::vector<TPointF> FindBreastBorder(const TTissueValues &tissue);
