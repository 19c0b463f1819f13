/*
 * Supplies the built-in palettes of the image formats and finds the nearest palette entry for a
 * colour. The palettes are built once, when first asked for, and handed out by reference, which
 * stays valid for the rest of the run. GetIndex answers from a small cache and searches the
 * palette when the colour is not there.
 */
#include "imaging/graphics/graphic_palette.h"

#include "dicom/kit_messages.h"
#include "imaging/graphics/graphic_error.h"

#include <limits>

namespace {

TGraphicPalette Greys(int count)
{
    TGraphicPalette palette;
    for (int i = 0; i < count; ++i) {
        // Spreads the levels evenly from 0 to 255: with 16 of them the step is 17. count has to be
        // at least 2, or this divides by 0.
        const int level = i * 255 / (count - 1);
        palette.push_back(MakeRgb(level, level, level));
    }
    return palette;
}

const TGraphicPalette &Colors16()
{
    static const TGraphicPalette palette{
        {0x000000}, {0x0000AA}, {0x00AA00}, {0x00AAAA}, {0xAA0000}, {0xAA00AA}, {0xAA5500}, {0xAAAAAA},
        {0x555555}, {0x5555FF}, {0x55FF55}, {0x55FFFF}, {0xFF5555}, {0xFF55FF}, {0xFFFF55}, {0xFFFFFF}};
    return palette;
}

// A way around the colours, from blue over red and green back, between a low and a high level.
void AppendHues(TGraphicPalette &palette, const std::array<int, 5> &levels)
{
    const int low = levels.front(), high = levels.back();
    const auto append = [&](auto colorOf) {
        // Each leg stops one level before its corner, which the next leg begins with, so the six
        // legs add 24 colours without repeating a corner.
        for (std::size_t i = 0; i < 4; ++i)
            palette.push_back(colorOf(levels[i], levels[4 - i]));
    };
    append([&](int rising, int) { return MakeRgb(rising, low, high); });
    append([&](int, int falling) { return MakeRgb(high, low, falling); });
    append([&](int rising, int) { return MakeRgb(high, rising, low); });
    append([&](int, int falling) { return MakeRgb(falling, high, low); });
    append([&](int rising, int) { return MakeRgb(low, high, rising); });
    append([&](int, int falling) { return MakeRgb(low, falling, high); });
}

TGraphicPalette Colors256()
{
    TGraphicPalette palette = Colors16();
    for (const int grey : {0, 20, 32, 44, 56, 69, 81, 97, 113, 130, 146, 162, 182, 203})
        palette.push_back(MakeRgb(grey, grey, grey));
    palette.push_back(MakeRgb(227, 179, 179));
    palette.push_back(MakeRgb(255, 255, 255));
    constexpr std::array<int, 5> blocks[] = {
        {0, 65, 125, 190, 255}, {125, 158, 190, 223, 255}, {182, 199, 219, 235, 255},
        {0, 28, 56, 85, 113},   {56, 69, 85, 97, 113},     {81, 89, 97, 105, 113},
        {0, 16, 32, 48, 65},    {32, 40, 48, 56, 65},      {44, 48, 52, 60, 65}};
    for (const auto &levels : blocks)
        AppendHues(palette, levels);
    // Both lie in the third block, which starts at 80, and replace its (255, 182, 235) and (182,
    // 255, 182); so this has to follow the loop.
    palette[85] = MakeRgb(223, 182, 235);
    palette[96] = MakeRgb(182, 223, 182);
    // 32 colours and nine blocks of 24 make 248; the last 8 entries are default ones.
    palette.resize(256);
    return palette;
}

int SquareDistance(TRgb a, TRgb b)
{
    const int red = RedOf(a) - RedOf(b), green = GreenOf(a) - GreenOf(b), blue = BlueOf(a) - BlueOf(b);
    return red * red + green * green + blue * blue;
}

} // namespace

int BitsPerPixel(TImageFormat format)
{
    switch (format) {
    case ifBlackWhite:
        return 1;
    case ifGray16:
    case ifColor16:
        return 4;
    case ifGray256:
    case ifColor256:
        return 8;
    case ifTrueColor:
        return 24;
    case ifGray4096:
        return 16;
    }
    throw EPeloraError(MsgInvalidImageFormat);
}

const char *ImageFormatName(TImageFormat format)
{
    // The order has to follow TImageFormat, whose value is the index.
    constexpr const char *names[] = {"Black and white",
                                     "16 shades of gray",
                                     "256 shades of gray",
                                     "16 color",
                                     "256 color",
                                     "True color",
                                     ""};
    return names[format];
}

const TGraphicPalette &BuiltInPalette(TImageFormat format)
{
    static const TGraphicPalette greys2 = Greys(2), greys16 = Greys(16), greys256 = Greys(256),
                                 colors256 = Colors256(), none;
    switch (format) {
    case ifBlackWhite:
        return greys2;
    case ifGray16:
        return greys16;
    case ifGray256:
        return greys256;
    case ifColor16:
        return Colors16();
    case ifColor256:
        return colors256;
    default:
        return none;
    }
}

std::uint8_t TRgbToPaletteConverter::GetIndex(TRgb color)
{
    // Colours whose values differ by a multiple of 1020 share a slot: 0x0000FF and 0xFFFFFF both
    // fall on 255, and the later one displaces the other.
    TSlot &slot = FCache[color.Value % FCache.size()];
    // Index is -1 in a slot not used yet, whose default colour could otherwise pass for a hit.
    if (slot.Index >= 0 && slot.Color == color) {
        ++FHits;
        return static_cast<std::uint8_t>(slot.Index);
    }
    ++FMisses;
    slot = {color, 0};
    int nearest = std::numeric_limits<int>::max();
    // An exact match ends the search. Of several equally near entries the first wins, since only a
    // smaller distance replaces it.
    for (std::size_t i = 0; i < FPalette.size() && nearest != 0; ++i) {
        const int distance = SquareDistance(color, FPalette[i]);
        if (distance < nearest) {
            nearest = distance;
            slot.Index = static_cast<int>(i);
        }
    }
    return static_cast<std::uint8_t>(slot.Index);
}
