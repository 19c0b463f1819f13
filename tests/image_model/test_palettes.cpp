/*
 * Compares palettes, lookup tables and window arithmetic with known numbers. The palette tests
 * pick single entries, mostly next to a boundary between colours, and the table tests check
 * lengths, ends and order. TWindowLevel is measured against 64-bit whole-number formulas on random
 * windows and tables, and the 16-bit conversions on four values that show signedness, an empty
 * window and row padding.
 */
#include "image_model/image/palettes.h"
#include "image_model/image/window_level.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

namespace {

// Takes red, green and blue and stores them in the order of TRGBQuad, blue first, with a fourth
// byte of 0.
TRGBQuad Rgb(int red, int green, int blue)
{
    return {static_cast<std::uint8_t>(blue), static_cast<std::uint8_t>(green), static_cast<std::uint8_t>(red),
            0};
}

} // namespace

TEST(Palettes, ColorsOfEveryKind)
{
    struct TCase {
        TPaletteType Type;
        int Entry;
        TRGBQuad Color;
    };
    // Several pairs sit on both sides of a change, such as 84 and 85 in tp3Color or 29 and 30 in
    // tp8Color. For tpInvers, entry 77 is 255 - 77 = 178.
    const TCase cases[] = {
        {tpGray, 0, Rgb(0, 0, 0)},           {tpGray, 77, Rgb(77, 77, 77)},
        {tpInvers, 0, Rgb(255, 255, 255)},   {tpInvers, 77, Rgb(178, 178, 178)},
        {tp3Color, 84, Rgb(255, 0, 0)},      {tp3Color, 85, Rgb(0, 87, 0)},
        {tp3Color, 255, Rgb(0, 0, 255)},     {tp5Color, 50, Rgb(0, 0, 250)},
        {tp5Color, 101, Rgb(0, 250, 0)},     {tp5Color, 152, Rgb(250, 250, 0)},
        {tp5Color, 204, Rgb(255, 0, 0)},     {tp5Color, 255, Rgb(255, 255, 255)},
        {tp8Color, 0, Rgb(0, 0, 0)},         {tp8Color, 1, Rgb(64, 72, 80)},
        {tp8Color, 29, Rgb(131, 148, 164)},  {tp8Color, 30, Rgb(100, 60, 60)},
        {tp8Color, 255, Rgb(254, 89, 140)},  {tpFlow, 0, Rgb(0, 143, 255)},
        {tpFlow, 143, Rgb(0, 0, 0)},         {tpFlow, 239, Rgb(254, 0, 0)},
        {tpFlow, 255, Rgb(255, 248, 0)},     {tpRedYellow, 85, Rgb(255, 0, 0)},
        {tpRedYellow, 86, Rgb(255, 2, 0)},   {tpRedYellow, 255, Rgb(255, 255, 253)},
        {tpCustom, 200, Rgb(200, 200, 200)},
    };
    for (const TCase &c : cases)
        EXPECT_EQ(MakeTypePalette(c.Type).at(c.Entry), c.Color) << int{c.Type} << " " << c.Entry;
}

TEST(Palettes, BrightnessContrastBlackLevelAndGamma)
{
    const auto entry = [](int i, const TPaletteData &data) { return MakePaletteEntries(256, data)[i].Green; };
    EXPECT_EQ(entry(0, {.Jark = 100}), 255);
    EXPECT_EQ(entry(255, {.Jark = -100}), 0);
    // Darkening an inverted palette ends at black; if it came before the inversion, it would end
    // at white.
    EXPECT_EQ(entry(200, {.TypPalette = tpInvers, .Jark = -100}), 0);
    // Contrast spreads the levels apart: 60 gets darker and 200 brighter.
    EXPECT_LT(entry(60, {.Kontr = 50}), 60);
    EXPECT_GT(entry(200, {.Kontr = 50}), 200);
    EXPECT_EQ(entry(128, {.GammaCorr = 3}), 182);
    // Counts through the enumeration, so the types before tpCustom must stay consecutive. With a
    // level of 10, entry 9 is white and entry 10 has its colour.
    for (int type = tpGray; type < tpCustom; ++type) {
        const TPaletteData data{.TypPalette = static_cast<TPaletteType>(type), .UrovenjThern = 10};
        EXPECT_EQ(MakePaletteEntries(256, data)[9], Rgb(255, 255, 255)) << type;
        EXPECT_NE(MakePaletteEntries(256, data)[10], Rgb(255, 255, 255)) << type;
    }
    // A size of 128, or the custom type, gives default entries of the size asked for, without the
    // white ones.
    EXPECT_EQ(MakePaletteEntries(128, {.TypPalette = tp5Color, .UrovenjThern = 10}), TRGBPalette(128));
    EXPECT_EQ(MakePaletteEntries(256, {.TypPalette = tpCustom, .UrovenjThern = 10}), TRGBPalette(256));
}

TEST(Palettes, LookUpTables)
{
    EXPECT_EQ(GammaCorrectValue(3, 128), 182);
    EXPECT_EQ(GammaCorrectValue(-3, 128), 58);
    EXPECT_EQ(GammaCorrectValue(1, 128), 152);
    // A setting of 4 returns the level unchanged.
    EXPECT_EQ(GammaCorrectValue(4, 128), 128);
    for (const int mode : {3, 4, 5, 8, 11, 12, 13, 14}) {
        const TLUTData lut = MakeGammaModeLUT(mode);
        // Modes below 12 serve 256 input levels and the others 1024. Each table must rise from 0
        // to 255 without a step back, or brighter input could look darker.
        ASSERT_EQ(lut.size(), mode < 12 ? 256u : 1024u) << mode;
        EXPECT_EQ(lut.front(), 0) << mode;
        EXPECT_EQ(lut.back(), 255) << mode;
        EXPECT_TRUE(std::is_sorted(lut.begin(), lut.end())) << mode;
    }
    EXPECT_EQ(MakeGammaModeLUT(8)[100], 100);
    EXPECT_EQ(MakeGammaModeLUT(3)[128], 57);
    EXPECT_EQ(MakeGammaModeLUT(4)[128], 82);
    EXPECT_TRUE(MakeGammaModeLUT(1).empty());
    EXPECT_EQ(MakeSigmoidLUT(4), TLUTData(1024));
}

TEST(WindowLevel, WindowInStoredUnits)
{
    EXPECT_EQ(GetStoredWindowWidth(400, 2), 200);
    // The centre loses the intercept before the division: (40 + 1000) / 2 = 520.
    EXPECT_EQ(GetStoredWindowCenter(40, -1000, 2), 520);
    EXPECT_EQ(GetStoredWindowWidth(400, 1), 400);
    EXPECT_EQ(GetStoredWindowCenter(40, -1024, 1), 1064);
    // Slopes of 0 and below count as 1.
    EXPECT_EQ(GetStoredWindowWidth(400, 0), 400);
    EXPECT_EQ(GetStoredWindowCenter(40, -1024, -3), 1064);
    // A narrow window can shrink to 0, so users of the result must expect a width of 0.
    EXPECT_EQ(GetStoredWindowWidth(1, 3), 0);
}

TEST(WindowLevel, EqualsWholeNumberDivision)
{
    std::mt19937 random(7);
    const auto number = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
    int wrong = 0;
    for (int i = 0; i < 2000; ++i) {
        // The random shifts spread the numbers over many magnitudes, and the added 1 keeps the
        // width from being 0.
        const int c = number(-2000000000, 2000000000) >> number(0, 24),
                  w = 1 + (number(0, 2000000000) >> number(0, 30));
        TLUTData lut(number(1, 65536));
        for (std::uint8_t &level : lut)
            level = static_cast<std::uint8_t>(random());
        const TWindowLevel plain(c, w), table(c, w, lut);
        for (int k = 0; k < 100; ++k) {
            const std::int64_t v = number(-32768, 65535), last = static_cast<std::int64_t>(lut.size()) - 1;
            // This is (v - c) * 255 / w + 127.5, doubled to stay in whole numbers. For c = 100 and
            // w = 200, v = 100 gives 51000 / 400 = 127.
            wrong +=
                plain(v) != std::clamp<std::int64_t>((510 * v + 255LL * w - 510LL * c) / (2LL * w), 0, 255);
            // The window starts at c - w / 2 and is spread over the table. A table of one entry
            // has last = 0 and gives that entry for any value.
            wrong += table(v) != lut[std::clamp<std::int64_t>((v - (c - w / 2)) * last / w, 0, last)];
        }
    }
    EXPECT_EQ(wrong, 0);
}

TEST(WindowLevel, SixteenToEightBits)
{
    const std::array<std::uint16_t, 4> values = {0, 100, 200, 0xFFFF};
    const auto *source = reinterpret_cast<const std::uint8_t *>(values.data());
    std::array<std::uint8_t, 4> out{};
    Convert16To8(source, out.data(), 4, true, 100, 200, 4, 8, 1);
    EXPECT_EQ(out, (std::array<std::uint8_t, 4>{0, 127, 255, 255}));
    // Read as signed, 0xFFFF is -1 and falls below the window, so the last byte turns from 255 to
    // 0.
    Convert16To8(source, out.data(), 4, false, 100, 200, 4, 8, 1);
    EXPECT_EQ(out[3], 0);
    // A width of 0 writes nothing, and the result of the call before is still there.
    Convert16To8(source, out.data(), 4, true, 100, 0, 4, 8, 1);
    EXPECT_EQ(out, (std::array<std::uint8_t, 4>{0, 127, 255, 0}));

    // Two rows of one pixel, each padded to 4 bytes, through a table of two entries.
    std::array<std::uint8_t, 8> padded{};
    // The source rows are padded too, so the second row starts at 200, not at 100. Its index is
    // (200 - 0) * 1 / 200 = 1, which gives 20.
    Convert16To8Threaded(source, padded.data(), 1, {10, 20}, true, 100, 200, 2);
    EXPECT_EQ(padded, (std::array<std::uint8_t, 8>{10, 0, 0, 0, 20, 0, 0, 0}));
}
