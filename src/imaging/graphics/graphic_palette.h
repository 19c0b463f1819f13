#pragma once

#include "platform/colors.h"

#include <array>
#include <cstdint>
#include <vector>

enum TImageFormat : std::uint8_t {
    ifBlackWhite,
    ifGray16,
    ifGray256,
    ifColor16,
    ifColor256,
    ifTrueColor,
    ifGray4096
};

using TGraphicPalette = std::vector<TRgb>;

constexpr TRgb MakeRgb(int red, int green, int blue)
{
    return {static_cast<std::uint32_t>(red << 16 | green << 8 | blue)};
}
constexpr int RedOf(TRgb color)
{
    return color.Value >> 16 & 0xFF;
}
constexpr int GreenOf(TRgb color)
{
    return color.Value >> 8 & 0xFF;
}
constexpr int BlueOf(TRgb color)
{
    return color.Value & 0xFF;
}

int BitsPerPixel(TImageFormat format);
const char *ImageFormatName(TImageFormat format);
const TGraphicPalette &BuiltInPalette(TImageFormat format); // empty for the formats without one

// Finds the nearest colour of a palette, which must outlive it. Pictures repeat their
// colours, so it remembers the last ones.
class TRgbToPaletteConverter {
public:
    explicit TRgbToPaletteConverter(const TGraphicPalette &palette) : FPalette(palette) {}

    std::uint8_t GetIndex(TRgb color);
    int Hits() const { return FHits; }
    int Misses() const { return FMisses; }

private:
    struct TSlot {
        TRgb Color;
        int Index = -1;
    };

    const TGraphicPalette &FPalette;
    std::array<TSlot, 1020> FCache;
    int FHits = 0, FMisses = 0;
};
