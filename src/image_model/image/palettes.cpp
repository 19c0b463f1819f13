/*
 * Works out 8-bit colour palettes and look-up tables by formula, apart from two fixed curves.
 * MakePaletteEntries gets its colours from EntryColor, which picks the formula of the palette
 * type; the two grey types go through GreyLevel and end in GammaCorrectValue. That same function
 * fills the gamma tables of MakeGammaModeLUT and gives NearestGammaIndex the curves to compare a
 * table with. No function keeps state between calls.
 */
#include "image_model/image/palettes.h"

#include "platform/rounding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <numbers>

namespace {

constexpr int PaletteSize = 256;

// clang-format off
constexpr std::array<std::uint8_t, 256> GentleCurve = {
    0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 6, 6, 6, 7, 7, 7, 7, 8, 8,
    8, 9, 9, 9, 10, 10, 10, 11, 11, 11, 12, 12, 12, 13, 13, 13, 14, 14, 14, 15, 15, 16, 16, 16, 17, 17, 17, 18, 18, 19, 19, 19,
    20, 20, 21, 21, 22, 22, 22, 23, 23, 24, 24, 25, 25, 26, 26, 27, 27, 28, 28, 29, 29, 30, 30, 31, 31, 32, 32, 33, 33, 34, 34, 35,
    36, 36, 37, 37, 38, 38, 39, 40, 40, 41, 41, 42, 43, 43, 44, 45, 45, 46, 47, 47, 48, 49, 50, 50, 51, 52, 52, 53, 54, 55, 56, 56,
    57, 58, 59, 59, 60, 61, 62, 63, 64, 64, 65, 66, 67, 68, 69, 70, 71, 72, 72, 73, 74, 75, 76, 77, 78, 79, 80, 81, 82, 83, 84, 85,
    86, 88, 89, 90, 91, 92, 93, 94, 95, 97, 98, 99, 100, 101, 103, 104, 105, 106, 108, 109, 110, 112, 113, 114, 115, 117, 118, 120, 121, 122, 124, 125,
    127, 128, 130, 131, 133, 134, 136, 137, 139, 141, 142, 144, 145, 147, 149, 151, 152, 154, 156, 157, 159, 161, 163, 165, 167, 168, 170, 172, 174, 176, 178, 180,
    182, 184, 186, 188, 190, 192, 195, 197, 199, 201, 203, 205, 207, 210, 212, 214, 217, 219, 222, 224, 226, 229, 232, 234, 237, 239, 242, 244, 247, 249, 252, 255,
};
constexpr std::array<std::uint8_t, 256> SShapedCurve = {
    0, 0, 0, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 4, 5, 5, 5, 5, 6, 6, 6, 6,
    7, 7, 7, 8, 8, 8, 8, 9, 9, 9, 10, 10, 10, 11, 11, 11, 12, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 16, 17, 17, 18, 18,
    19, 19, 20, 21, 21, 22, 23, 23, 24, 24, 25, 26, 26, 27, 28, 28, 29, 30, 31, 31, 32, 33, 34, 35, 36, 37, 37, 38, 39, 40, 41, 42,
    43, 44, 45, 46, 47, 48, 49, 50, 51, 52, 53, 55, 56, 57, 58, 59, 60, 61, 63, 64, 65, 67, 68, 69, 71, 72, 73, 75, 76, 77, 79, 80,
    82, 83, 84, 86, 87, 89, 90, 92, 94, 95, 97, 98, 100, 101, 103, 104, 106, 107, 109, 110, 112, 113, 115, 117, 118, 120, 121, 123, 124, 126, 127, 129,
    130, 132, 133, 135, 136, 138, 139, 141, 143, 144, 146, 147, 149, 150, 152, 154, 155, 156, 158, 159, 160, 162, 163, 165, 166, 167, 169, 170, 172, 173, 175, 176,
    177, 179, 180, 181, 183, 184, 186, 187, 188, 190, 191, 192, 194, 195, 197, 198, 199, 200, 202, 203, 204, 205, 207, 208, 209, 210, 212, 213, 214, 215, 217, 218,
    219, 220, 221, 223, 224, 225, 226, 228, 229, 230, 231, 232, 234, 235, 236, 237, 238, 239, 240, 242, 243, 244, 245, 246, 247, 248, 249, 251, 252, 253, 254, 255,
};
// clang-format on

TRGBQuad Color(int red, int green, int blue)
{
    // The quad starts with blue. The casts keep the low 8 bits only, so callers must stay within
    // 0..255: 256 would become 0.
    return {static_cast<std::uint8_t>(blue), static_cast<std::uint8_t>(green), static_cast<std::uint8_t>(red),
            0};
}

TRGBQuad Grey(int level)
{
    return Color(level, level, level);
}

// Many entries lie on a half or a hair beside it; extended precision decides them.
int RoundExtended(long double value)
{
    // In the default rounding mode a half goes to the even neighbour: 254.5, the base of the last
    // entry in EightColors, becomes 254.
    return static_cast<int>(std::nearbyint(value));
}

int GreyLevel(int i, const TPaletteData &data)
{
    // Contrast is an angle: 0 gives 45 degrees and slope 1, 100 gives 80 degrees and a slope of
    // about 5.67.
    const long double slope = std::tan((data.Kontr * 0.35L + 45) * (std::numbers::pi_v<long double> / 180));
    // With brightness 0 the line turns about level 127.5, so contrast leaves the middle alone;
    // with contrast 0 as well the offset is 0 and level i stays i. Brightness 100 makes the offset
    // 255, all white, and -100 makes it -255 * slope, all black.
    const long double offset = (slope + 1) * 1.275L * (data.Jark + 100) - 255 * slope;
    const int level = std::clamp(RoundExtended(i * slope + offset), 0, 255);
    return GammaCorrectValue(data.GammaCorr, static_cast<std::uint8_t>(level));
}

// Three ramps, red, green and blue, that each end at 255. Blue has one entry more and so starts at
// 85 instead of 87.
TRGBQuad ThreeColors(int i)
{
    if (i < 85)
        return Color(2 * i + 87, 0, 0);
    if (i < 170)
        return Color(0, 2 * (i - 85) + 87, 0);
    return Color(0, 0, 2 * (i - 170) + 85);
}

// Blue, green, yellow and red ramps in steps of 5, then grey. Each starts again near black: entry
// 50 is blue 250, entry 51 is black. Red alone has 52 entries and reaches 255.
TRGBQuad FiveColors(int i)
{
    if (i <= 50)
        return Color(0, 0, 5 * i);
    if (i <= 101)
        return Color(0, 5 * (i - 51), 0);
    if (i <= 152)
        return Color(5 * (i - 102), 5 * (i - 102), 0);
    if (i <= 204)
        return Color(5 * (i - 153), 0, 0);
    return Grey(5 * (i - 204));
}

// Entry 0 is black; the others fall into nine ranges, each a brightness ramp in one tint. The ramp
// is rounded before the tint is applied and each product is rounded again, so merging the two
// steps would change some colours. Entry 30 has base 100 and becomes (100, 60, 60).
TRGBQuad EightColors(int i)
{
    struct TRange {
        int First;
        long double Slope;
        int Base;
        long double Red, Green, Blue;
    };
    static constexpr TRange ranges[] = {
        {1, 3, 80, 0.8L, 0.9L, 1},     {30, 3.2L, 100, 1, 0.6L, 0.6L},    {59, 3.5L, 120, 0.5L, 1, 0.5L},
        {88, 3.2L, 80, 0.9L, 1, 0.5L}, {116, 4.5L, 133, 0.6L, 0.6L, 1},   {144, 4.5L, 133, 0.9L, 0.5L, 1},
        {172, 4.5L, 133, 1, 0.9L, 0},  {200, 4.5L, 133, 1, 0.35L, 0.35L}, {228, 4.5L, 133, 1, 0.35L, 0.55L},
    };
    if (i == 0)
        return {};
    // Searching from the end finds the last range that starts at or before i. The ranges must stay
    // sorted, and the first must start at 1, or the search could find nothing to dereference.
    const TRange &range =
        *std::find_if(std::rbegin(ranges), std::rend(ranges), [i](const TRange &r) { return r.First <= i; });
    const int base = RoundExtended(range.Slope * (i - range.First) + range.Base);
    const auto part = [base](long double factor) { return RoundExtended(factor * base); };
    return Color(part(range.Red), part(range.Green), part(range.Blue));
}

// Blue-green over black to red and yellow.
TRGBQuad Flow(int i)
{
    // Blue is held at 255 up to entry 15, and both colours reach 0 at entry 143. Red then starts
    // at 64, not at 0.
    if (i <= 143)
        return Color(0, 143 - i, std::min(2 * (143 - i), 255));
    return Color(std::min(2 * (i - 112), 255), i < 240 ? 0 : 128 + 8 * (i - 240), 0);
}

// Red rises first, then green, then blue. The last entry is (255, 255, 253), just short of white.
TRGBQuad RedYellow(int i)
{
    if (i <= 85)
        return Color(3 * i, 0, 0);
    if (i <= 170)
        return Color(255, 3 * i - 256, 0);
    return Color(255, 255, 3 * i - 512);
}

TRGBQuad EntryColor(int i, const TPaletteData &data)
{
    switch (data.TypPalette) {
    case tpGray:
        return Grey(GreyLevel(i, data));
    case tpInvers:
        return Grey(GreyLevel(255 - i, data));
    case tp3Color:
        return ThreeColors(i);
    case tp5Color:
        return FiveColors(i);
    case tp8Color:
        return EightColors(i);
    case tpFlow:
        return Flow(i);
    case tpRedYellow:
        return RedYellow(i);
    case tpCustom:
        break;
    }
    return {};
}

TLUTData MakeGammaLUT(int gammaIndex)
{
    TLUTData lut(256);
    for (int i = 0; i < 256; ++i)
        lut[i] = GammaCorrectValue(gammaIndex, static_cast<std::uint8_t>(i));
    return lut;
}

} // namespace

TRGBPalette MakePaletteEntries(int count, const TPaletteData &data)
{
    TRGBPalette palette(std::max(count, 0));
    // Types are compared by their order in the enumeration, so a type placed after tpCustom gets
    // no colours here. The five colours need the full 256 entries; with fewer the palette stays as
    // constructed.
    const bool hasColors =
        data.TypPalette < tpCustom && (data.TypPalette != tp5Color || count >= PaletteSize);
    if (!hasColors)
        return palette;
    // Entries from 256 on are left as constructed. Those below UrovenjThern are white in any
    // palette type that has colours.
    for (int i = 0; i < std::min(count, PaletteSize); ++i)
        palette[i] = i < data.UrovenjThern ? Grey(255) : EntryColor(i, data);
    return palette;
}

TRGBPalette MakeTypePalette(TPaletteType type)
{
    return MakePaletteEntries(PaletteSize, {.TypPalette = type < tpCustom ? type : tpGray});
}

std::uint8_t GammaCorrectValue(int gammaIndex, std::uint8_t value)
{
    static constexpr int percents[] = {-70, -50, -30, 0, 30, 50, 70};
    if (gammaIndex < -3 || gammaIndex > 3 || gammaIndex == 0)
        return value;
    // The exponent is below 1 for positive indices and above 1 for negative ones, while 0 and 255
    // map to themselves. Level 64 becomes 129 with index 3 and 13 with index -3.
    const double exponent = 1 - std::log(1 + percents[gammaIndex + 3] / 100.0) / 1.04145387;
    return static_cast<std::uint8_t>(
        std::clamp(RoundTo<int>(std::pow(value, exponent) * 255 / std::pow(255, exponent)), 0, 255));
}

// Sums the absolute differences at 256 points spread over the table, so its length need not be
// 256: of 1024 entries every fourth is compared.
int NearestGammaIndex(const TLUTData &lut)
{
    if (lut.empty())
        return 0;
    const auto distance = [&lut](int index) {
        int sum = 0;
        for (int i = 0; i < PaletteSize; ++i)
            sum += std::abs(lut[i * lut.size() / PaletteSize]
                            - GammaCorrectValue(index, static_cast<std::uint8_t>(i)));
        return sum;
    };
    // min_element returns the first of equals, so a tie goes to no correction or to the weaker
    // curve.
    static constexpr int indices[] = {0, -1, 1, -2, 2, -3, 3};
    return *std::ranges::min_element(indices, {}, distance);
}

TLUTData MakeSigmoidLUT(int kind)
{
    static constexpr double steepness[] = {6, 8.7, 12};
    TLUTData lut(1024);
    if (kind < 1 || kind > 3)
        return lut;
    const auto sigmoid = [k = steepness[kind - 1]](int i) {
        return 255 / (1 + std::exp(-k * (i - 511) / 1023));
    };
    // The bare curve does not reach the ends: with steepness 6 it runs from about 12 to 243. The
    // stretch moves its first entry to 0 and its last to 255.
    const double low = sigmoid(0), high = sigmoid(1023), stretch = 255 / (high - low);
    for (int i = 0; i < 1024; ++i)
        lut[i] = static_cast<std::uint8_t>(
            std::clamp(RoundTo<int>(stretch * sigmoid(i) - stretch * high + 255), 0, 255));
    return lut;
}

TLUTData MakeGammaModeLUT(int mode)
{
    if (mode == 3)
        return {GentleCurve.begin(), GentleCurve.end()};
    if (mode == 4)
        return {SShapedCurve.begin(), SShapedCurve.end()};
    // Mode 8 is index 0, a table that changes nothing; 5 is the darkest curve and 11 the
    // brightest.
    if (mode >= 5 && mode <= 11)
        return MakeGammaLUT(mode - 8);
    if (mode >= 12 && mode <= 14)
        return MakeSigmoidLUT(mode - 11);
    return {};
}

// Reverses the order and complements each level, so a first entry of 10 becomes a last entry of
// 245. Applying it twice gives the table back.
TLUTData InverseLUT(const TLUTData &lut)
{
    TLUTData inverse(lut.rbegin(), lut.rend());
    for (std::uint8_t &level : inverse)
        level = static_cast<std::uint8_t>(255 - level);
    return inverse;
}
