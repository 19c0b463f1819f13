#pragma once

#include "image_model/image/image_types.h"

#include <algorithm>

// The window in stored pixel units, from its modality values.
int GetStoredWindowWidth(int windowWidth, double rescaleSlope);
int GetStoredWindowCenter(int windowCenter, int rescaleIntercept, double rescaleSlope);

// Turns stored pixel values into display levels 0..255. With a look-up table the
// table spans the window; without one the window is linear.
class TWindowLevel {
public:
    TWindowLevel(int center, int width, const TLUTData &lut = {}); // a width of 0 counts as 1

    std::uint8_t operator()(int value) const
    {
        if (FLut.empty())
            return static_cast<std::uint8_t>(
                std::clamp<std::int64_t>((value * 510LL + FOffset) / FDivisor, 0, 255));
        const std::int64_t last = static_cast<std::int64_t>(FLut.size()) - 1;
        return FLut[std::clamp<std::int64_t>((value - FOffset) * last / FDivisor, 0, last)];
    }

private:
    TLUTData FLut;
    std::int64_t FOffset, FDivisor;
};

// Rows of 16-bit values as display levels; source and destination rows are padded
// to 4 bytes unless said otherwise. A width of 0 leaves the destination unchanged.
void Convert16To8(const std::uint8_t *source, std::uint8_t *dest, int width, bool isUnsigned, int center,
                  int windowWidth, std::ptrdiff_t destRowBytes, std::ptrdiff_t sourceRowBytes, int rows);
void Convert16To8Threaded(const std::uint8_t *source, std::uint8_t *dest, int width, const TLUTData &lut,
                          bool isUnsigned, int center, int windowWidth, int rows);
