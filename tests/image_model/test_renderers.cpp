/*
 * Compares the image renderers with a slow definition of each output pixel. TPicture holds the
 * source samples, TDisplayMapping the window, table and palette, and TDefinition works out the
 * colour that a renderer must give from them. The main test draws the same cases into 8, 24 and
 * 32-bit buffers and counts the pixels that differ. Strong reductions are compared with an area
 * average instead. Smaller tests cover overlays, bilinear drawing, packed video and two threads at
 * once.
 */
#include "image_model/geometry/renderers.h"
#include "image_model/geometry/video_frames.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <functional>
#include <random>
#include <thread>

namespace {

// A source image that owns its bytes, with the bottom row first and the rows padded.
struct TPicture {
    TPicture(ThxImagePixelFormat format, int width, int height) : Format(format), Width(width), Height(height)
    {
        // A row of 61 pixels with three bytes each takes 183 bytes and is padded to 184. The
        // resize fills the picture with zeros.
        Bytes.resize(ScanLineBytes(width, Channels() * SampleBytes() * 8) * height);
    }
    int Channels() const { return Format == hpf24bit ? 3 : Format == hpf32bit ? 4 : 1; }
    int SampleBytes() const { return Format == hpf16bitS || Format == hpf16bitU ? 2 : 1; }
    // bufferRow counts from the start of Bytes, so row y from the top is Height - 1 - y. Nothing
    // is checked against the size; callers clamp first.
    std::uint8_t *At(int x, int bufferRow, int channel = 0)
    {
        const auto rowBytes = ScanLineBytes(Width, Channels() * SampleBytes() * 8);
        return Bytes.data() + bufferRow * rowBytes + (x * Channels() + channel) * SampleBytes();
    }
    int Sample(int x, int bufferRow, int channel = 0)
    {
        std::uint8_t *p = At(x, bufferRow, channel);
        // Words are put together low byte first; the cast below then turns 0xFFFF into -1 for
        // signed pictures.
        const int word = SampleBytes() == 2 ? p[0] | p[1] << 8 : p[0];
        return Format == hpf16bitS ? static_cast<std::int16_t>(word) : word;
    }
    // Writes the first channel and keeps the low 8 or 16 bits of the value.
    void SetSample(int x, int bufferRow, int value)
    {
        std::uint8_t *p = At(x, bufferRow);
        p[0] = static_cast<std::uint8_t>(value);
        if (SampleBytes() == 2)
            p[1] = static_cast<std::uint8_t>(value >> 8);
    }
    // Points into Bytes, so the picture must stay alive and keep its size while the source is in
    // use.
    TPixelSource Source() const { return {Bytes.data(), Format, Width, Height}; }

    ThxImagePixelFormat Format;
    int Width, Height;
    std::vector<std::uint8_t> Bytes;
};

// A block of bottom-up rows, padded to 4 bytes.
TPixelTarget BottomUpTarget(std::uint8_t *block, int width, int height, int bitsPerPixel)
{
    // The target starts at the top row, which lies last in the block, and steps backwards. For 331
    // x 251 pixels of 8 bits a row takes 332 bytes and the start is at 332 * 250 = 83000.
    const std::ptrdiff_t rowBytes = ScanLineBytes(width, bitsPerPixel);
    return {block + rowBytes * (height - 1), -rowBytes, width, height};
}

TPicture RandomPicture(ThxImagePixelFormat format, int width, int height)
{
    TPicture picture(format, width, height);
    // Seeded with the format, so a format and size give the same picture in each run.
    std::mt19937 random(format);
    for (std::uint8_t &byte : picture.Bytes)
        byte = static_cast<std::uint8_t>(random());
    return picture;
}

long double Lagrange(int neighbour, long double f)
{
    // Weights of the neighbours at -1, 0, 1 and 2 for a place f between 0 and 1; the last one is
    // the default. They add up to 1: for f = 0.5 they are -1/16, 9/16, 9/16 and -1/16.
    switch (neighbour) {
    case -1:
        return -f * (f - 1) * (f - 2) / 6;
    case 0:
        return (f + 1) * (f - 1) * (f - 2) / 2;
    case 1:
        return -(f + 1) * f * (f - 2) / 2;
    default:
        return (f + 1) * f * (f - 1) / 6;
    }
}

// The definition of a picture, pixel by pixel and without any short cut.
class TDefinition {
public:
    TDefinition(TPicture &picture, const TDisplayMapping &mapping, const TRectF &source, const TRect &dest)
        : FPicture(picture), FMapping(mapping), FSource(source), FDest(dest)
    {
    }

    // Meant for places inside FDest; with an empty one the divisions below would be by zero.
    TRGBQuad Pixel(int x, int y) const
    {
        const double mx = double{FSource.Right - FSource.Left} / FDest.Width();
        const double my = double{FSource.Bottom - FSource.Top} / FDest.Height();
        const double xs = (x - FDest.Left) * mx + FSource.Left;
        // Source coordinates count from the top and buffer rows from the bottom. In a picture of
        // 47 rows, source row 0 becomes buffer row 46.
        const double ys = FPicture.Height - 1 - ((y - FDest.Top) * my + FSource.Top);
        if (FPicture.Channels() == 1) {
            // The table and the palette work on pictures of one channel. Colour pictures get the
            // window alone, for each channel, even if the mapping brings a table and a palette.
            const std::uint8_t level = Level(Value(xs, ys, 0), FMapping.Lut);
            return FMapping.Palette.empty() ? TRGBQuad{level, level, level, 0} : FMapping.Palette[level];
        }
        return {Level(Value(xs, ys, 0), {}), Level(Value(xs, ys, 1), {}), Level(Value(xs, ys, 2), {}), 0};
    }

private:
    int Value(double xs, double ys, int channel) const
    {
        // The last bits of a floating-point sum depend on the order of adding, and the results are
        // compared exactly, so the order is fixed.
        static constexpr int order[16][2] = {{0, 0},  {1, 0},  {0, 1},  {1, 1}, {-1, 0},  {0, -1},
                                             {-1, 1}, {1, -1}, {2, 0},  {0, 2}, {-1, -1}, {2, 1},
                                             {1, 2},  {2, -1}, {-1, 2}, {2, 2}};
        // The nearest sample before the place, held inside the picture. Places beyond an edge end
        // up on the edge sample.
        const int p = std::clamp(static_cast<int>(xs), 0, FPicture.Width - 1);
        const int e = std::clamp(static_cast<int>(ys), 0, FPicture.Height - 1);
        // Fractions go in steps of 1/127. For a place of 70 in 61 columns, p is 60 and fx is cut
        // to 127, so the weight goes to the neighbour at 61, which is clamped back to 60.
        const int fx = std::clamp(static_cast<int>(std::nearbyint((xs - p) * 127)), 0, 127);
        const int fy = std::clamp(static_cast<int>(std::nearbyint((ys - e) * 127)), 0, 127);
        double sum = 0;
        for (const auto &[dx, dy] : order) {
            // Worked out in long double and rounded to float once, so the weight carries no
            // earlier rounding.
            const auto weight = static_cast<float>(Lagrange(dx, fx / 127.0L) * Lagrange(dy, fy / 127.0L));
            sum += double{weight}
                   * FPicture.Sample(std::clamp(p + dx, 0, FPicture.Width - 1),
                                     std::clamp(e + dy, 0, FPicture.Height - 1), channel);
        }
        // The outer weights are negative, so next to a sharp edge the sum can leave the range of
        // the samples and must be cut back to it.
        const int low = FPicture.Format == hpf16bitS ? -32768 : 0;
        const int high = FPicture.SampleBytes() == 1 ? 255 : low + 65535;
        return std::clamp(static_cast<int>(std::nearbyint(sum)), low, high);
    }

    std::uint8_t Level(std::int64_t value, const TLUTData &lut) const
    {
        // Both ways below divide by the width, so it must not be 0.
        const std::int64_t c = FMapping.WindowCenter, w = FMapping.WindowWidth;
        if (lut.empty())
            return static_cast<std::uint8_t>(
                std::clamp<std::int64_t>((510 * value + 255 * w - 510 * c) / (2 * w), 0, 255));
        const std::int64_t last = static_cast<std::int64_t>(lut.size()) - 1;
        // For a centre of 128, a width of 255 and 256 entries, the window starts at 128 - 127 = 1
        // and the value 128 gets entry 127. Values outside the window get the first or last entry.
        return lut[std::clamp<std::int64_t>((value - (c - w / 2)) * last / w, 0, last)];
    }

    // Not const, because Sample and At are not. The picture must outlive the definition, while
    // mapping and rectangles are copied.
    TPicture &FPicture;
    TDisplayMapping FMapping;
    TRectF FSource;
    TRect FDest;
};

TRGBPalette ColorfulPalette()
{
    // The channels run differently, so swapped ones show, and the fourth byte of 9 shows whether
    // the whole entry reaches a 32-bit target.
    TRGBPalette palette;
    for (int i = 0; i < 256; ++i)
        palette.push_back({static_cast<std::uint8_t>(i), static_cast<std::uint8_t>(255 - i),
                           static_cast<std::uint8_t>(i * 7), 9});
    return palette;
}

TLUTData WavyTable(int size)
{
    TLUTData lut(size);
    // A ramp with two bits flipped, so it starts at 5, ends at 250 and goes up and down on the
    // way. The size must be at least 2, because size - 1 is a divisor.
    for (int i = 0; i < size; ++i)
        lut[i] = static_cast<std::uint8_t>(i * 255LL / (size - 1) ^ 5);
    return lut;
}

// Shows a difference of a single step in a 16-bit value.
TLUTData LowBytes()
{
    // With the window of 32768 and 65536 used in the cases, a value v above 0 gets entry v - 1, so
    // two neighbouring values above 0 differ in their low byte.
    TLUTData lut(65536);
    for (int i = 0; i < 65536; ++i)
        lut[i] = static_cast<std::uint8_t>(i);
    return lut;
}

// The level that an 8-bit target must hold for a colour. The weights add up to 1, so the untouched
// filling of 0xEE stays 0xEE.
int Grey(TRGBQuad c)
{
    return static_cast<int>(std::nearbyint(0.3 * c.Red + 0.59 * c.Green + 0.11 * c.Blue));
}

struct TCase {
    const char *Name;
    ThxImagePixelFormat Format;
    TRectF Source;
    TRect Dest;
    TDisplayMapping Mapping;
};

std::vector<TCase> Cases()
{
    // The picture is 61 x 47 and the target 331 x 251, so some rectangles reach beyond one or the
    // other, and the last one has no width. The strongest reduction is 61 / 35, about 1.74, which
    // is still above half size, where the cubic definition holds.
    return {
        {"enlarged", hpf16bitS, {3.25f, 2.5f, 40, 30}, {0, 0, 330, 250}, {100, 30000, {}, {}}},
        {"reduced", hpf16bitU, {0, 0, 61, 47}, {5, 7, 40, 35}, {32768, 65535, {}, {}}},
        {"enlarged, table and palette",
         hpf16bitU,
         {0, 0, 61, 47},
         {10, 0, 330, 250},
         {32768, 65536, LowBytes(), ColorfulPalette()}},
        {"few pixels, table and palette",
         hpf16bitS,
         {0, 0, 61, 47},
         {0, 0, 90, 40},
         {-200, 700, WavyTable(1024), ColorfulPalette()}},
        {"hanging over every side",
         hpf8bit,
         {0, 0, 61, 47},
         {-40, -30, 400, 300},
         {128, 255, {}, ColorfulPalette()}},
        {"source beyond the image", hpf8bit, {-8, -9, 70, 60}, {0, 0, 200, 200}, {128, 200, {}, {}}},
        {"colour", hpf24bit, {0, 0, 61, 47}, {3, 4, 320, 240}, {100, 180, WavyTable(256), ColorfulPalette()}},
        {"colour with a fourth byte", hpf32bit, {10, 10, 20, 20}, {0, 0, 330, 250}, {128, 255, {}, {}}},
        {"nothing", hpf8bit, {0, 0, 61, 47}, {20, 20, 20, 40}, {128, 255, {}, {}}},
    };
}

} // namespace

TEST(Renderers, EveryPixelIsAsDefined)
{
    // The width is no multiple of 4, so rows of 8 and 24 bits carry padding.
    constexpr int width = 331, height = 251;
    TImageThreadCalculator calculator(3);
    for (const TCase &c : Cases()) {
        SCOPED_TRACE(c.Name);
        TPicture picture = RandomPicture(c.Format, 61, 47);
        const TDefinition definition(picture, c.Mapping, c.Source, c.Dest);
        // The filling of 0xEE shows any pixel drawn outside the destination.
        std::vector<std::uint8_t> buf8(ScanLineBytes(width, 8) * height, 0xEE);
        std::vector<std::uint8_t> buf24(ScanLineBytes(width, 24) * height, 0xEE),
            buf32(width * 4 * height, 0xEE);
        BiCubicWinToBuf8(picture.Source(), c.Mapping, c.Source, BottomUpTarget(buf8.data(), width, height, 8),
                         c.Dest);
        BiCubicWinToBuf24(picture.Source(), c.Mapping, c.Source,
                          BottomUpTarget(buf24.data(), width, height, 24), c.Dest, calculator);
        // This target runs from the top down, unlike the two before, so its row y is read below
        // without turning.
        BiCubicWinToBuf32(picture.Source(), c.Mapping, c.Source, {buf32.data(), width * 4, width, height},
                          c.Dest, calculator);
        int wrong = 0;
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const bool drawn = c.Dest.Contains({x, y});
                const TRGBQuad expected = drawn ? definition.Pixel(x, y) : TRGBQuad{0xEE, 0xEE, 0xEE, 0xEE};
                const std::uint8_t *p8 = &buf8[(height - 1 - y) * ScanLineBytes(width, 8) + x];
                const std::uint8_t *p24 = &buf24[(height - 1 - y) * ScanLineBytes(width, 24) + x * 3];
                const std::uint8_t *p32 = &buf32[(y * width + x) * 4];
                wrong += *p8 != Grey(expected);
                // A 24-bit pixel has no fourth byte; the expected one is put in so that just the
                // colours count.
                wrong += TRGBQuad{p24[0], p24[1], p24[2], expected.Reserved} != expected;
                wrong += TRGBQuad{p32[0], p32[1], p32[2], p32[3]} != expected;
            }
        }
        EXPECT_EQ(wrong, 0);
    }
}

// The share of each source pixel is the part of the output pixel that it fills.
TEST(Renderers, EverySourcePixelCountsBelowHalfSize)
{
    struct TReduction {
        TRectF Source;
        TRect Dest;
    };
    // About 3 and 3.5 source pixels per output pixel, the second with a source that starts between
    // pixels, and the whole picture in a single pixel.
    const TReduction reductions[] = {{{0, 0, 61, 47}, {3, 2, 23, 18}},
                                     {{1.25f, 3.5f, 60.5f, 41}, {0, 0, 17, 11}},
                                     {{0, 0, 61, 47}, {0, 0, 1, 1}}};
    // The length that an output pixel shares with a source pixel, 0 if they do not touch. From
    // 3.05 on for 3.05, source pixel 6 gets 6.1 - 6 = 0.1.
    const auto overlap = [](double begin, double length, int pixel) {
        return std::max(0.0, std::min(begin + length, pixel + 1.0) - std::max<double>(begin, pixel));
    };
    for (const ThxImagePixelFormat format : {hpf8bit, hpf16bitS, hpf16bitU, hpf24bit, hpf32bit}) {
        TPicture picture = RandomPicture(format, 61, 47);
        const bool words = picture.SampleBytes() == 2;
        // The window spans the full range of the format, so levels are hardly cut off and an error
        // in the average stays visible.
        const int center = format == hpf16bitS ? 0 : words ? 32768 : 128, width = words ? 65535 : 255;
        for (const auto &[source, dest] : reductions) {
            std::vector<std::uint8_t> out(24 * 20 * 4);
            BiCubicWinToBuf32(picture.Source(), {center, width, {}, {}}, source, {out.data(), 24 * 4, 24, 20},
                              dest);
            const double mx = source.Width() / dest.Width(), my = source.Height() / dest.Height();
            double worst = 0;
            for (int y = dest.Top; y < dest.Bottom; ++y)
                for (int x = dest.Left; x < dest.Right; ++x) {
                    double sum = 0;
                    for (int py = 0; py < 47; ++py)
                        for (int px = 0; px < 61; ++px)
                            sum += overlap(source.Left + (x - dest.Left) * mx, mx, px)
                                   * overlap(source.Top + (y - dest.Top) * my, my, py)
                                   * picture.Sample(px, 46 - py);
                    // The sum is divided by the area of an output pixel in source pixels, which
                    // makes it an average, and then goes through the window.
                    const double level = (sum / (mx * my) - center) * 255 / width + 127.5;
                    // Byte 0 of a target pixel is blue, and Sample reads channel 0, so colour
                    // pictures are compared in blue.
                    worst = std::max(worst, std::abs(level - out[(y * 24 + x) * 4]));
                }
            EXPECT_LT(worst, 1.6) << format << ' ' << dest.Right; // rounded and truncated
        }
    }
}

// Wide pictures are drawn in several runs of columns.
TEST(Renderers, WidePicturesHaveNoSeams)
{
    for (const ThxImagePixelFormat format : {hpf16bitU, hpf32bit}) {
        TPicture picture = RandomPicture(format, 5000, 3);
        const TDisplayMapping mapping{128, 255, {}, {}};
        const TRectF source{0, 0, 5000, 3};
        // 5000 columns on 3100 are about 1.6 per pixel, so the cubic definition still applies.
        const TRect dest{0, 0, 3100, 2};
        const TDefinition definition(picture, mapping, source, dest);
        std::vector<TRGBQuad> out(3100 * 2);
        BiCubicWinToBuf32(picture.Source(), mapping, source,
                          {reinterpret_cast<std::uint8_t *>(out.data()), 3100 * 4, 3100, 2}, dest);
        int wrong = 0;
        for (int x = 0; x < 3100; ++x)
            wrong += out[x] != definition.Pixel(x, 0) || out[3100 + x] != definition.Pixel(x, 1);
        EXPECT_EQ(wrong, 0) << format;
    }
}

// A cubic kernel reproduces every cubic polynomial, away from the edges.
TEST(Renderers, EnlargedPolynomialStaysThePolynomial)
{
    // Cubic in x and in y, with a mixed term that shows when the two directions are joined
    // wrongly.
    const auto surface = [](double x, double y) {
        return 9000 + x * x * x / 3 - 4 * x * y + y * y * y / 5 + 30 * y;
    };
    constexpr int size = 32, zoom = 6;
    TPicture picture(hpf16bitU, size, size);
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x)
            picture.SetSample(x, size - 1 - y, static_cast<int>(std::lround(surface(x, y))));
    // The window runs from 7500 to 17500, which the expected level below repeats as (value - 7500)
    // * 255 / 10000.
    const TDisplayMapping mapping{12500, 10000, {}, {}};
    // A row has 32 * 6 = 192 bytes, a multiple of 4, so no padding is needed.
    std::vector<std::uint8_t> out(size * zoom * size * zoom);
    BiCubicWinToBuf8(picture.Source(), mapping, {0, 0, size, size},
                     BottomUpTarget(out.data(), size * zoom, size * zoom, 8),
                     {0, 0, size * zoom, size * zoom});
    double worst = 0;
    // Leaves out the border, where neighbours from -1 to 2 would be clamped to the edge and no
    // longer follow the polynomial.
    for (int y = 2 * zoom; y < (size - 3) * zoom; ++y)
        for (int x = 2 * zoom; x < (size - 3) * zoom; ++x) {
            const double value = surface(double(x) / zoom, double(y) / zoom);
            const double level = std::clamp((value - 7500) * 255 / 10000, 0.0, 255.0);
            worst = std::max(worst, std::abs(level - out[(size * zoom - 1 - y) * size * zoom + x]));
        }
    EXPECT_LT(worst, 1.2); // truncation, and fractions in steps of 1/127
}

TEST(Renderers, OverlayIsAddedToThePicture)
{
    const std::array<std::uint8_t, 6> plane = {0, 0, 128, 128, 0, 0}; // 3 x 2, bottom row first
    std::array<std::uint8_t, 24> out;
    out.fill(0x11);
    BiCubicOverlayToBuf32(plane.data(), 3, 2, {0, 0, 3, 2}, {out.data(), 12, 3, 2}, {0, 0, 3, 2});
    // The plane is turned over: its last row becomes the top one. A 128 gives full white, a 0
    // keeps the 0x11, and the fourth byte becomes 0 in each pixel.
    const std::array<std::uint8_t, 24> expected = {255,  255,  255,  0, 0x11, 0x11, 0x11, 0,
                                                   0x11, 0x11, 0x11, 0, 0x11, 0x11, 0x11, 0,
                                                   0x11, 0x11, 0x11, 0, 255,  255,  255,  0};
    EXPECT_EQ(out, expected);
    out.fill(0x11);
    BiCubicOverlayToBuf24(plane.data(), 3, 2, {0, 0, 3, 2}, {out.data(), 12, 3, 2}, {0, 0, 3, 2});
    EXPECT_EQ(out[2], 255);
    EXPECT_EQ(out[3], 0x11);
    // Pixel 2 of the second row starts at 12 + 2 * 3 = 18.
    EXPECT_EQ(out[18], 255);
}

TEST(Renderers, BilinearBlendsTwoPixels)
{
    TPicture picture(hpf8bit, 2, 1);
    picture.SetSample(1, 0, 200);
    std::array<std::uint8_t, 16> out;
    // A centre of 127 and a width of 255 give back each value as its level. The four pixels lie at
    // 0, 0.5, 1 and 1.5, and the last has just the edge sample to blend with.
    BiLinearWinToBuf32(picture.Source(), {127, 255, {}, {}}, {0, 0, 2, 1}, {out.data(), 16, 4, 1},
                       {0, 0, 4, 1});
    EXPECT_EQ(out[0], 0);
    EXPECT_NEAR(out[4], 100, 2); // a half falls between two steps
    EXPECT_EQ(out[8], 200);
    EXPECT_EQ(out[12], 200);
}

TEST(Renderers, PackedVideo)
{
    // White, black / pure red twice; the third column has no partner.
    const std::vector<std::uint8_t> frame = {235, 128, 16, 128, 235, 0xFF, 81, 90, 81, 240, 81, 0xFF};
    std::array<std::uint8_t, 24> out;
    out.fill(1);
    // Each pair of pixels shares its two colour bytes. The third pixel of a row takes those of the
    // pair before it, so it is white and then red, and the 0xFF after it must have no effect.
    BiLinearWinToBuf32({frame.data(), hpfYUY2, 3, 2}, {128, 255, {}, {}}, {0, 0, 3, 2},
                       {out.data(), 12, 3, 2}, {0, 0, 3, 2});
    const auto expectColor = [&](int pixel, int blue, int green, int red) {
        EXPECT_NEAR(out[pixel * 4], blue, 1) << pixel;
        EXPECT_NEAR(out[pixel * 4 + 1], green, 1) << pixel;
        EXPECT_NEAR(out[pixel * 4 + 2], red, 1) << pixel;
        EXPECT_EQ(out[pixel * 4 + 3], 0);
    };
    expectColor(0, 255, 255, 255);
    expectColor(1, 0, 0, 0);
    expectColor(2, 255, 255, 255);
    expectColor(3, 0, 0, 254);
    expectColor(5, 0, 0, 254);

    std::array<std::uint8_t, 18> bgr{};
    // This conversion puts the bottom row first, without padding at 9 bytes a row, and the third
    // column stays 0.
    YUY2ToBGR24(frame.data(), bgr.data(), 3, 2);
    const std::array<std::uint8_t, 18> expected = {0,   0,   255, 0, 0, 255, 0, 0, 0,
                                                   255, 255, 255, 0, 0, 0,   0, 0, 0};
    for (std::size_t i = 0; i < expected.size(); ++i)
        EXPECT_NEAR(bgr[i], expected[i], 1) << i;
}

TEST(Renderers, TwoThreadsDrawAtOnce)
{
    TPicture picture = RandomPicture(hpf16bitS, 61, 47);
    const TDisplayMapping mapping{100, 30000, {}, {}};
    const auto draw = [&](TImageThreadCalculator &calculator) {
        // Each call draws into a buffer of its own, so the threads share just the source and the
        // calculator.
        std::vector<std::uint8_t> out(300 * 200 * 4);
        BiCubicWinToBuf32(picture.Source(), mapping, {0, 0, 61, 47}, {out.data(), 1200, 300, 200},
                          {0, 0, 300, 200}, calculator);
        return out;
    };
    TImageThreadCalculator none(0), shared(4);
    // Drawn with a separate calculator before the second thread starts, as the picture that both
    // must reproduce.
    const std::vector<std::uint8_t> alone = draw(none);
    // One count for each thread, so that they never write to the same variable.
    int wrong[2] = {};
    const auto drawOften = [&](int &count) {
        for (int i = 0; i < 25; ++i)
            count += draw(shared) != alone;
    };
    // std::thread copies its arguments, so the count needs std::ref to be passed on by reference.
    std::thread other(drawOften, std::ref(wrong[0]));
    drawOften(wrong[1]);
    // The first count may be read only after the join.
    other.join();
    EXPECT_EQ(wrong[0] + wrong[1], 0);
}
