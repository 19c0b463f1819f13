#pragma once

#include "platform/geometry2d.h"

#include <cstdint>
#include <vector>

// Colours for a region of an image. Tables loaded from a data set may be longer, never
// shorter, than the 256 entries that a new palette has.
struct TDicomImagePalette {
    std::vector<std::uint8_t> RedTable = std::vector<std::uint8_t>(256);
    std::vector<std::uint8_t> GreenTable = std::vector<std::uint8_t>(256);
    std::vector<std::uint8_t> BlueTable = std::vector<std::uint8_t>(256);
    // Its right column and bottom row belong to the region, unlike those of other rectangles.
    TRect Rect;

    bool CoversWholeImage() const { return Rect.Left == Rect.Right || Rect.Top == Rect.Bottom; }
};
