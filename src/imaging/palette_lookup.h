#pragma once

#include "platform/byte_buffer.h"

#include <vector>

class TDicomAttributes;

// The lookup tables of a PALETTE COLOR image.
class TPaletteLookup {
public:
    // Tables that are missing or cut short give their last entry, or the stored value itself.
    TPaletteLookup() = default;
    explicit TPaletteLookup(const TDicomAttributes &attributes);

    // Stored values of 1 or 2 bytes become R, G, B per pixel.
    TByteBuffer Expand(TByteSpan samples, int bytesPerSample) const;

private:
    struct TChannel {
        int FirstMapped = 0;
        std::vector<std::uint8_t> Entries;
        std::uint8_t At(int value) const;
    };
    TChannel FRed, FGreen, FBlue;
};

// Segmented table data (words) as plain entries, at most count of them.
std::vector<std::uint16_t> ExpandSegmentedPalette(const std::vector<std::uint16_t> &words, std::size_t count);
