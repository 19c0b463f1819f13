#pragma once

#include <cstdint>
#include <span>

// A span of stored pixel values, both ends included. Without values Min is above Max.
struct TStoredValueSpan {
    std::int64_t Min = 0, Max = 0;
};

// The longest run of values that a picture has in any number, and its slopes on both sides.
// The histogram begins at the smallest value of the picture and ends at its largest.
TStoredValueSpan FindMainValues(std::span<const std::uint32_t> histogram, int smallestValue);
