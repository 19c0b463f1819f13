/*
 * Runs FilterIsobr on small pictures of seeded noise and compares the result with ImageMagick,
 * with a plain calculation or with values worked out by hand. Samples travel as 16-bit vectors:
 * Noise makes them, Filtered carries them through a TIsobr of the wanted depth and sign, and
 * Foreign pipes them through convert. Both hand back vectors in the same order and with the same
 * zero, so they can be compared index by index.
 */
#include "image_model/image/isobr.h"
#include "image_model/processing/image_filters.h"
#include "support/programs.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

namespace {

constexpr int Width = 23, Height = 17;

// Sixteen-bit samples from the top, as ImageMagick's raw format has them.
using TSamples = std::vector<std::uint16_t>;

// Both limits are included: for 100 and 140 the remainder is taken by 41, giving 0 to 40. The
// fixed seed makes each call with the same limits return the same samples.
TSamples Noise(int lowest, int highest)
{
    std::mt19937 random(7);
    TSamples samples(Width * Height);
    for (std::uint16_t &sample : samples)
        sample = static_cast<std::uint16_t>(lowest + random() % (highest - lowest + 1));
    return samples;
}

TSamples Foreign(const TSamples &samples, const QStringList &operations)
{
    // The size is spelled out and has to agree with Width and Height, because raw data carries no
    // header to tell it.
    const QStringList format{"-size", "23x17", "-depth", "16", "-endian", "LSB"};
    const QByteArray input(reinterpret_cast<const char *>(samples.data()), 2 * Width * Height);
    const QByteArray output =
        RunProgram("convert", format + QStringList{"gray:-"} + operations + QStringList{"gray:-"}, input);
    TSamples result(static_cast<std::size_t>(output.size()) / 2);
    std::memcpy(result.data(), output.data(), 2 * result.size());
    return result;
}

// Signed pictures hold the same samples 32768 lower.
TSamples Filtered(const TSamples &samples, int bitCount, bool isSigned, int type)
{
    TIsobr image;
    image.CreateIsobrBuffer(Width, Height, bitCount);
    // The flag is true for unsigned samples, hence the negation.
    image.SetPixelRepresentation(!isSigned);
    const int offset = isSigned ? 32768 : 0;
    for (int i = 0; i < Width * Height; ++i) {
        // With signed samples 12000 is stored as -20768. Only the low one or two bytes of the int
        // are copied, which relies on a little-endian machine.
        const int value = samples[i] - offset;
        std::memcpy(image.GetLines(i % Width, i / Width), &value, static_cast<std::size_t>(bitCount) / 8);
    }
    FilterIsobr(image, type);
    TSamples result;
    for (int i = 0; i < Width * Height; ++i) {
        // Starts at zero so that the high byte is defined when 8 bits are copied. The cast below
        // wraps the offset back: -20768 reads as 44768, and 44768 + 32768 - 65536 = 12000.
        std::uint16_t value = 0;
        std::memcpy(&value, image.GetLines(i % Width, i / Width), static_cast<std::size_t>(bitCount) / 8);
        result.push_back(static_cast<std::uint16_t>(value + offset));
    }
    return result;
}

bool IsInterior(int index)
{
    const int x = index % Width, y = index / Width;
    return x > 0 && y > 0 && x < Width - 1 && y < Height - 1;
}

TEST(ImageFilters, EqualThoseOfAnotherProgram)
{
    // Correlate applies the kernel as written, whereas Convolve would turn it by 180 degrees,
    // which matters for the lopsided kernel of type 6. Each scale is one over the sum of the
    // weights, 16 or 2, so even areas keep their value.
    const auto correlate = [](const char *kernel, const char *scale) {
        return QStringList{"-define", QString("convolve:scale=") + scale, "-morphology", "Correlate",
                           QString("3x3: ") + kernel};
    };
    const auto gradient = [](const char *unit) {
        // In fx expressions pixels run from 0 to 1, and 65535 brings the difference back to sample
        // units. With samples up to 900 the result is at most 900 * (1 + 3600 / 1024), about 4064,
        // far from the upper limit.
        return QStringList{
            "-fx", QString("u*(1+65535*(2*p[-1,1]+p[0,1]+p[-1,0]-p[0,-1]-2*p[1,-1]-p[1,0])/%1)").arg(unit)};
    };
    const struct {
        int Type;
        QStringList Operations;
    } cases[] = {
        {0, correlate("1,1,1 1,8,1 1,1,1", "0.0625")},
        {1, correlate("1,2,1 2,4,2 1,2,1", "0.0625")},
        {3, {"-statistic", "Median", "3x3"}},
        {4, correlate("-1,1,-1 1,2,1 -1,1,-1", "0.5")},
        {5, correlate("-2,1,-2 1,6,1 -2,1,-2", "0.5")},
        {6, correlate("-1,-1,-1 1,2,-1 1,1,1", "0.5")},
        {7, gradient("1024")},
    };
    for (const bool isSigned : {false, true}) {
        for (const auto &[type, operations] : cases) {
            if (type == 7 && isSigned)
                continue; // multiplies the pixel itself, which has another zero there
            // Around the signed zero, and far enough to both ends to reach them.
            const TSamples samples = type == 7 ? Noise(0, 900) : Noise(12000, 54000);
            // With 12000 to 54000, type 5 can reach (10 * 54000 - 8 * 12000) / 2 = 222000 and fall
            // below zero as well, so clamping is covered at both ends.
            const TSamples expected = Foreign(samples, operations),
                           filtered = Filtered(samples, 16, isSigned, type);
            ASSERT_EQ(expected.size(), filtered.size());
            for (int i = 0; i < Width * Height; ++i) {
                // A 3x3 filter lacks neighbours on the outermost rows and columns, and these must
                // come out unchanged.
                if (!IsInterior(i)) {
                    ASSERT_EQ(filtered[i], samples[i]);
                    continue;
                }
                // It rounds where these filters drop the fraction.
                const int above = expected[i] - filtered[i];
                // A weighted sum of 1004 / 16 = 62.75 is 63 there and 62 here. A median picks an
                // existing sample, so type 3 has to agree exactly.
                ASSERT_TRUE(above == 0 || (above == 1 && type != 3))
                    << "type " << type << ", signed " << isSigned << ", pixel " << i << ": " << filtered[i]
                    << " instead of " << expected[i];
            }
        }
    }
}

TEST(ImageFilters, EveryDepthAndChain)
{
    const TSamples samples = Noise(0, 255), bright = Noise(100, 140);
    for (const int type : {0, 1, 2, 3, 8}) {
        // No value comes near the limits, so that bytes and words see the same.
        EXPECT_EQ(Filtered(bright, 8, false, type), Filtered(bright, 16, false, type)) << type;
    }
    TSamples chained = samples;
    // Type 9 must equal these three in this order, each working on the already clamped bytes of
    // the one before.
    for (const int type : {7, 1, 5})
        chained = Filtered(chained, 8, false, type);
    EXPECT_EQ(Filtered(samples, 8, false, 9), chained);
    EXPECT_EQ(Filtered(samples, 8, false, 12), samples);

    // Every colour by itself, and nothing in the fourth byte.
    TIsobr image;
    image.CreateIsobrBuffer(3, 3, 32);
    for (int i = 0; i < 9; ++i) {
        // Doubling i modulo 9 visits each of the nine places once, in mixed order. The centre,
        // place 4, gets i = 2.
        const std::uint8_t pixel[] = {static_cast<std::uint8_t>(i), static_cast<std::uint8_t>(100 - i), 7,
                                      static_cast<std::uint8_t>(10 * i)};
        std::memcpy(image.GetLines(i * 2 % 9 % 3, i * 2 % 9 / 3), pixel, 4);
    }
    // Read before filtering: it is 20, while the median of the fourth bytes would be 40.
    const int fourth = image.GetLines(1, 1)[3];
    FilterIsobr(image, 3);
    const std::uint8_t *middle = image.GetLines(1, 1);
    EXPECT_EQ(std::vector<int>(middle, middle + 4), (std::vector<int>{4, 96, 7, fourth}));
}

TEST(ImageFilters, WeighedMedian)
{
    TIsobr image;
    image.CreateIsobrBuffer(3, 3, 8);
    // The centre 3 counts three times, its side neighbours 1, 2, 4 and 5 twice, and the corners
    // once. The eighth of these 15 values is 4; an unweighted median would give 5.
    const int rows[] = {9, 1, 8, 2, 3, 4, 7, 5, 6};
    for (int i = 0; i < 9; ++i)
        image.SetPixels(i % 3, i / 3, rows[i]);
    FilterIsobr(image, 2); // of 1 1 2 2 3 3 3 4 4 5 5 6 7 8 9
    EXPECT_EQ(image.GetPixels(1, 1), 4);
}

// The plain mean of all pixels around, which the running sums must give as well.
TEST(ImageFilters, HighFrequencies)
{
    // A strength of 1 can move a sample by at most 5000, so results stay between 25000 and 40000
    // and are never clamped. As signed samples they still cross zero.
    const TSamples samples = Noise(30000, 35000);
    const struct {
        int Type, Level;
        double Strength;
    } cases[] = {{10, 50, 0.5}, {11, 50, 0.75}, {11, 80, 1}};
    for (const auto &[type, level, strength] : cases) {
        Filtr10Level = level;
        for (const bool isSigned : {false, true}) {
            const TSamples filtered = Filtered(samples, 16, isSigned, type);
            for (int i = 0; i < Width * Height; ++i) {
                double sum = 0;
                int count = 0;
                for (int k = 0; k < Width * Height; ++k) {
                    // An 11x11 square, cut off at the picture's edge: a corner pixel averages only
                    // 6 * 6 = 36 pixels, and the divisor has to shrink with it.
                    if (std::abs(i % Width - k % Width) <= 5 && std::abs(i / Width - k / Width) <= 5) {
                        sum += samples[k];
                        ++count;
                    }
                }
                // A sample of 34000 over a mean of 32500 becomes 34750 at strength 0.5. The
                // tolerance allows rounding to the nearest integer and a little floating-point
                // error.
                ASSERT_NEAR(filtered[i], samples[i] + strength * (samples[i] - sum / count), 0.51);
            }
        }
    }
    // The level is a global, so the 80 of the last case would otherwise carry over to later filter
    // calls in this process.
    Filtr10Level = 50;
}

} // namespace
