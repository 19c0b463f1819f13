#pragma once

#include "platform/geometry2d.h"

#include <optional>

class TDicomImage;

struct TScoutLine {
    TPoint From, To; // pixels of the scout image before it was turned
};

// Where the slice's plane cuts the scout image; none when they are parallel or apart.
std::optional<TScoutLine> CalcScoutLine(const TDicomImage &slice, const TDicomImage &scout);
