#pragma once

#include "image_model/image/image_types.h"

#include <algorithm>

// The window in stored pixel units, from its modality values.
int GetStoredWindowWidth(int windowWidth, double rescaleSlope);
int GetStoredWindowCenter(int windowCenter, int rescaleIntercept, double rescaleSlope);

// Turns stored pixel values into display levels 0..255. With a look-up table the
// table spans the window; without one the window is linear. Quotients truncate.
class TWindowLevel {
public:
    TWindowLevel(int center, int width, TLUTData lut = {}); // a width of 0 counts as 1

    // Numerators stay far below 2^53, so that this division of doubles, several
    // times quicker than that of 64-bit integers, truncates to the same level.
    std::uint8_t operator()(int value) const
    {
        const int index = static_cast<int>(std::clamp((value * FFactor + FOffset) / FDivisor, 0.0, FLast));
        return FLut.empty() ? static_cast<std::uint8_t>(index) : FLut[index];
    }

private:
    TLUTData FLut;
    double FFactor, FOffset, FDivisor, FLast;
};

// Rows of 16-bit values as display levels. A width of 0 leaves the destination
// unchanged. The threaded form takes rows padded to 4 bytes.
void Convert16To8(const std::uint8_t *source, std::uint8_t *dest, int width, bool isUnsigned, int center,
                  int windowWidth, std::ptrdiff_t destRowBytes, std::ptrdiff_t sourceRowBytes, int rows);
void Convert16To8Threaded(const std::uint8_t *source, std::uint8_t *dest, int width, const TLUTData &lut,
                          bool isUnsigned, int center, int windowWidth, int rows);
