#pragma once

#include "platform/byte_buffer.h"

#include <vector>

class TDicomAttribute;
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

// The data of a look-up table of so many entries, which comes as numbers or as one block.
// Entries of 8 bits may lie two to a word; these come out in both bytes of a word each.
std::vector<std::uint16_t> LookupWords(const TDicomAttribute &data, std::size_t count);
// Segmented table data (words) as plain entries, at most count of them.
std::vector<std::uint16_t> ExpandSegmentedPalette(const std::vector<std::uint16_t> &words, std::size_t count);
