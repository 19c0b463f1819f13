/*
 * Runs the kernels that turn raw samples into screen pixels, 12-bit words or rescaled values, and
 * those that turn and flip pictures. Helpers pass a single row through a window kernel and return
 * its colours or greys. The expected values are worked out by hand, or come from a second way to
 * the same result, such as short runs against long ones or two quarter turns against a half turn.
 * Most windows are 255 wide, so that one step of a sample is one step of grey.
 */
#include "imaging/pixel_kernels.h"

#include <QImage>

#include <gtest/gtest.h>

#include <limits>
#include <numeric>

namespace {

// One row of samples through a kernel, as 32-bit pixels.
template <class T>
std::vector<QRgb> Colors(TWindowKernel *kernel, const std::vector<T> &samples, const TSampleWindow &window,
                         int width = 0)
{
    // A width of 0 means one sample a pixel. Colour rows hold three, so their callers have to pass
    // the width.
    width = width ? width : static_cast<int>(samples.size());
    std::vector<QRgb> pixels(static_cast<std::size_t>(width));
    // With a single row the distance between rows isn't needed, hence the 0.
    kernel(reinterpret_cast<const std::uint8_t *>(samples.data()), width, 1,
           {reinterpret_cast<std::uint8_t *>(pixels.data()), 0}, window);
    return pixels;
}

template <class T>
std::vector<int> Greys(TWindowKernel *kernel, const std::vector<T> &samples, const TSampleWindow &window)
{
    std::vector<int> greys;
    for (const QRgb pixel : Colors(kernel, samples, window)) {
        // Also demands full opacity, since qRgb sets alpha to 255.
        EXPECT_EQ(pixel, qRgb(qRed(pixel), qRed(pixel), qRed(pixel)));
        greys.push_back(qRed(pixel));
    }
    return greys;
}

// Makes a palette that maps each index to the same red, so the red of a pixel tells which palette
// coloured it. Only the red table is filled.
TDicomImagePalette Uniform(std::uint8_t level, TRect rect = {})
{
    TDicomImagePalette palette;
    palette.RedTable.assign(256, level);
    palette.Rect = rect;
    return palette;
}

// More samples than a kernel needs to prepare a table: every value, twice.
template <class T>
std::vector<T> EveryValueTwice()
{
    // The shift is by the bits of T: 2 << 8 gives 512 samples for bytes and 2 << 16 gives 131072
    // for words. The count starts at the lowest value and wraps around once.
    std::vector<T> samples(std::size_t{2} << 8 * sizeof(T));
    std::iota(samples.begin(), samples.end(), std::numeric_limits<T>::min());
    return samples;
}

// Draws the samples in one long run and again in quarters, and demands equal pixels. A kernel may
// prepare a table for speed, but the result must not depend on whether it did.
template <class T>
void ExpectSameWithAndWithoutTable(TWindowKernel *kernel, const TSampleWindow &window)
{
    const std::vector<T> samples = EveryValueTwice<T>();
    const std::vector<QRgb> pixels = Colors(kernel, samples, window);
    const std::size_t part = samples.size() / 4; // too few for a table
    for (std::size_t i = 0; i < samples.size(); i += part) {
        const std::vector<T> few(samples.begin() + i, samples.begin() + i + part);
        const std::vector<QRgb> expected(pixels.begin() + i, pixels.begin() + i + part);
        ASSERT_EQ(Colors(kernel, few, window), expected);
    }
}

} // namespace

TEST(PixelKernels, SpreadTheWindowOverTheGreys)
{
    using TWords = std::vector<std::uint16_t>;
    const TWords edges = {0, 99, 100, 101, 355, 356, 65535};
    // The window's lower end and all below it are 0, its upper end and all above it 255. In
    // between, 101 gives (101 - 100) * 255 / 255 = 1, or 254 when inverted.
    EXPECT_EQ(Greys(WindowU16ToColor32, edges, {100, 355}), (std::vector{0, 0, 0, 1, 255, 255, 255}));
    EXPECT_EQ(Greys(WindowU16ToColor32, edges, {100, 355, true}), (std::vector{255, 255, 255, 254, 0, 0, 0}));
    // The single-precision factor lies just below 0.255, and the product is truncated.
    EXPECT_EQ(Greys(WindowU16ToColor32, TWords{1000, 1001}, {0, 1000}), (std::vector{254, 255}));

    EXPECT_EQ(Greys(WindowS16ToColor32, std::vector<std::int16_t>{-1024, -1, 0, 127}, {-128, 127}),
              (std::vector{0, 127, 128, 255}));
    // Taken as a signed number, 4000000000 would be negative and come out black.
    EXPECT_EQ(Greys(WindowU32ToColor32, std::vector<std::uint32_t>{4000000000, 5}, {0, 255}),
              (std::vector{255, 5}));
    EXPECT_EQ(Greys(WindowS32ToColor32, std::vector<std::int32_t>{-2000000000, 5}, {0, 255}),
              (std::vector{0, 5}));
    // Fractions are cut off, not rounded, and a sample that is no number becomes black.
    EXPECT_EQ(Greys(WindowF32ToColor32, std::vector{-0.5F, 2.9F, 255.1F, std::nanf("")}, {0, 255}),
              (std::vector{0, 2, 255, 0}));
    // The window is 51 wide, so each step counts 5 greys: (60 - 10) * 5 = 250.
    EXPECT_EQ(Greys(WindowU8ToColor32, std::vector<std::uint8_t>{9, 10, 60}, {10, 61}),
              (std::vector{0, 0, 250}));
}

TEST(PixelKernels, AnEmptyWindowDrawsNothing)
{
    // The pixels keep the 0 they were created with; drawn black would be opaque and differ.
    EXPECT_EQ(Colors(WindowU16ToColor32, std::vector<std::uint16_t>{1, 2}, {7, 7}),
              (std::vector<QRgb>{0, 0}));
}

TEST(PixelKernels, TablesChangeNoPixel)
{
    const std::vector<TDicomImagePalette> palettes = {Uniform(7)};
    // Besides a plain window there are an inverted one wider than 16 bits, one with a palette, one
    // whose ends are swapped and one above each possible sample.
    for (const TSampleWindow &window : {TSampleWindow{300, 1700},
                                        {-70000, 70000, true},
                                        {-500, 500, false, palettes},
                                        {200, 100},
                                        {100000, 200000}}) {
        ExpectSameWithAndWithoutTable<std::uint8_t>(WindowU8ToColor32, window);
        ExpectSameWithAndWithoutTable<std::uint16_t>(WindowU16ToColor32, window);
        ExpectSameWithAndWithoutTable<std::int16_t>(WindowS16ToColor32, window);
    }
}

TEST(PixelKernels, WindowEachColorInEveryLayout)
{
    using TBytes = std::vector<std::uint8_t>;
    // The factor is 1 here, so each colour just loses 10. The same two pixels are given as RGB, as
    // BGR and as planes, where both reds come first, then both greens, then both blues.
    const TSampleWindow window{10, 265};
    EXPECT_EQ(Colors(WindowRgbToColor32, TBytes{10, 30, 50, 70, 90, 200}, window, 2),
              (std::vector<QRgb>{qRgb(0, 20, 40), qRgb(60, 80, 190)}));
    EXPECT_EQ(Colors(WindowBgrToColor32, TBytes{50, 30, 10, 200, 90, 70}, window, 2),
              (std::vector<QRgb>{qRgb(0, 20, 40), qRgb(60, 80, 190)}));
    EXPECT_EQ(Colors(WindowRgbPlanesToColor32, TBytes{10, 70, 30, 90, 50, 200}, window, 2),
              (std::vector<QRgb>{qRgb(0, 20, 40), qRgb(60, 80, 190)}));
}

TEST(PixelKernels, TheLastPaletteOverAPixelWins)
{
    const std::vector<std::uint8_t> row(6, 100);
    const auto reds = [&](const std::vector<TDicomImagePalette> &palettes) {
        std::vector<int> result;
        for (const QRgb pixel : Colors(WindowU8ToColor32, row, {0, 255, false, palettes}))
            result.push_back(qRed(pixel));
        return result;
    };
    // The right edge belongs to the rectangle: from 1 to 2 it colours two pixels.
    EXPECT_EQ(reds({Uniform(1, {1, 0, 2, 1})}), (std::vector{100, 1, 1, 100, 100, 100}));
    // Pixel 3 lies in both rectangles and takes the second palette. Edges beyond the row are cut
    // off.
    EXPECT_EQ(reds({Uniform(1, {1, 0, 3, 1}), Uniform(2, {3, -5, 99, 1})}),
              (std::vector{100, 1, 1, 2, 2, 2}));
    EXPECT_EQ(
        reds({Uniform(1, {1, 0, 3, 1}), Uniform(3), Uniform(2, {4, 0, 4, 1}), Uniform(4, {5, 0, 5, 9})}),
        (std::vector{4, 4, 4, 4, 4, 4}))
        << "a rectangle without width covers the whole image";
    // One rectangle ends left of the image and the other starts below its only row, so the samples
    // keep their grey.
    EXPECT_EQ(reds({Uniform(1, {-9, 0, -2, 1}), Uniform(1, {0, 1, 5, 2})}), (std::vector(6, 100)));
}

TEST(PixelKernels, WriteIntoRowsOfAnyImage)
{
    const std::vector<std::uint16_t> samples = {1, 2, 3, 4, 5, 6};
    const auto *source = reinterpret_cast<const std::uint8_t *>(samples.data());
    QImage top(3, 2, QImage::Format_RGB32), bottom(3, 2, QImage::Format_BGR888);
    WindowU16ToColor32(source, 3, 2, {top.bits(), top.bytesPerLine()}, {0, 255});
    // Starts at the last row with a negative distance and so fills the image from the bottom up,
    // as bitmaps are stored. Mirrored, it has to equal the one filled from the top.
    WindowU16ToBitmap24(source, 3, 2, {bottom.scanLine(1), -bottom.bytesPerLine()}, {0, 255});
    EXPECT_EQ(top.pixel(0, 1), qRgb(4, 4, 4));
    EXPECT_EQ(top.convertToFormat(QImage::Format_ARGB32).pixel(2, 0), qRgb(3, 3, 3)) << "opaque";
    EXPECT_EQ(bottom.mirrored().convertToFormat(QImage::Format_RGB32), top);

    QImage color(1, 1, QImage::Format_BGR888);
    const std::uint8_t pixel[] = {1, 2, 3};
    // Red comes first in the source but last in the bitmap's memory, so the kernel has to swap the
    // ends of each pixel.
    WindowRgbToBitmap24(pixel, 1, 1, {color.bits(), color.bytesPerLine()}, {0, 255});
    EXPECT_EQ(color.pixel(0, 0), qRgb(1, 2, 3));
}

TEST(PixelKernels, SpreadTheWindowOver12Bits)
{
    const std::vector<std::uint16_t> samples = {99, 100, 101, 4195, 4196};
    std::vector<std::uint16_t> words(5);
    // A row of five words is 10 bytes long; the distance is in bytes.
    const TPixelRows rows{reinterpret_cast<std::uint8_t *>(words.data()), 10};
    // The window is 4095 wide, so the factor is 1 again: 101 gives 1, and 4196 is held at 4095.
    WindowU16ToWord12(reinterpret_cast<const std::uint8_t *>(samples.data()), 5, 1, rows, {100, 4195});
    EXPECT_EQ(words, (std::vector<std::uint16_t>{0, 0, 1, 4095, 4095}));
    WindowU16ToWord12(reinterpret_cast<const std::uint8_t *>(samples.data()), 5, 1, rows, {100, 4195, true});
    EXPECT_EQ(words, (std::vector<std::uint16_t>{4095, 4095, 4094, 0, 0}));
}

TEST(PixelKernels, RescaleThereAndBack)
{
    const std::vector<std::uint16_t> stored = {0, 1, 1000, 65535};
    std::vector<float> values(4);
    std::vector<std::uint16_t> back(4);
    // Each value is doubled and lowered by 1024: 65535 gives 130046. The way back halves it and
    // adds 512, and 65023 + 512 is 65535 again.
    RescaleInt16ToFloat(stored.data(), 2, 2, values.data(), 2, -1024);
    EXPECT_EQ(values, (std::vector<float>{-1024, -1022, 976, 130046}));
    RescaleFloatToInt16(values.data(), 2, 2, back.data(), 0.5F, 512);
    EXPECT_EQ(back, stored);

    const std::vector<float> fractions = {2.9F, -2.9F, 0.5F, -0.5F};
    RescaleFloatToInt16(fractions.data(), 4, 1, back.data(), 1, 0);
    // Fractions are cut towards zero: -2.9 becomes -2, which reads as 0xFFFE in an unsigned word.
    EXPECT_EQ(back, (std::vector<std::uint16_t>{2, 0xFFFE, 0, 0}));
    RescaleInt16ToFloatSigned(std::vector<std::int16_t>{-2}.data(), 1, 1, values.data(), 1, 0);
    EXPECT_EQ(values[0], -2);
}

TEST(PixelKernels, TurnsAndFlipsMoveWholeElements)
{
    const int width = 45, height = 38; // beyond one block, and not square
    for (int size = 1; size <= 4; ++size) {
        std::vector<std::uint8_t> picture(static_cast<std::size_t>(width * height * size));
        // Neighbouring bytes differ by 16 or 17, so a kernel that mixes up the bytes within an
        // element is noticed.
        for (std::size_t i = 0; i < picture.size(); ++i)
            picture[i] = static_cast<std::uint8_t>(i * 131 >> 3);
        const auto apply = [size](TTurnKernel *kernel, const std::vector<std::uint8_t> &source, int w,
                                  int h) {
            std::vector<std::uint8_t> target(source.size());
            kernel(source.data(), w, h, target.data(), size);
            return target;
        };
        const auto element = [size](const std::vector<std::uint8_t> &bytes, int index) {
            return std::vector(bytes.begin() + index * size, bytes.begin() + (index + 1) * size);
        };
        const auto right = apply(RotatePixelsRight, picture, width, height);
        // The turned picture is 38 wide. Column 7 of row 3 moves to row 7, column 38 - 1 - 3 = 34.
        EXPECT_EQ(element(right, 7 * height + (height - 1 - 3)), element(picture, 3 * width + 7));
        // The turned picture has its sides swapped, so height is passed as its width.
        EXPECT_EQ(apply(RotatePixelsLeft, right, height, width), picture);
        EXPECT_EQ(apply(RotatePixelsRight, right, height, width),
                  apply(RotatePixels180, picture, width, height));
        const auto flipped = apply(FlipPixelsHorz, picture, width, height);
        EXPECT_EQ(element(flipped, 3 * width + (width - 1 - 7)), element(picture, 3 * width + 7));
        // Flipping both ways equals half a turn, which checks the vertical flip without a position
        // of its own.
        EXPECT_EQ(apply(FlipPixelsVert, flipped, width, height),
                  apply(RotatePixels180, picture, width, height));
    }
}
