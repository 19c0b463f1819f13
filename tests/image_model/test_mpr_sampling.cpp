/*
 * Checks SampleMPRPlane against a slow calculation made separately. TExpectedPicture works out a
 * pixel from the eight samples around its place in each layer of the slab, and ExpectPicture
 * renders a plane once and compares the result with it, pixel by pixel. The test runs this over
 * straight, turned and outside planes of a random volume, in three modes and four thicknesses.
 * Both sides get the same samples, plane and slab.
 */
#include "image_model/derived/mpr_sampling.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <optional>
#include <random>

namespace {

// What each pixel must be, worked out by itself from the samples around it.
template <class T>
class TExpectedPicture {
public:
    TExpectedPicture(const TMPRSamples &samples, const ThxPlane3D &plane, const TVoxelCoordArray &slab,
                     TMPRMode mode)
        : FSamples(samples), FPlane(plane), FSlab(slab), FMode(mode)
    {
    }

    T PixelAt(int x, int y) const
    {
        const ThxDirectionCos &d = FPlane.DirCos;
        const auto column = static_cast<float>(x), row = static_cast<float>(y);
        std::vector<double> layers;
        // The sums are kept in float and in this order, since the place is cut to 128ths later and
        // another rounding could land in the next step.
        for (const ThxPoint3D &layer : FSlab)
            if (const auto value = ValueAt(row * d.ColX + FPlane.Origin.X + column * d.RowX + layer.X,
                                           row * d.ColY + FPlane.Origin.Y + column * d.RowY + layer.Y,
                                           row * d.ColZ + FPlane.Origin.Z + column * d.RowZ + layer.Z))
                layers.push_back(*value);
        // Starts from a value that gives way to the layers: the lowest of T for a maximum, the
        // highest for a minimum, 0 for the sum.
        double value = FMode == mmMax   ? std::numeric_limits<T>::min()
                       : FMode == mmMin ? std::numeric_limits<T>::max()
                                        : 0;
        const double none = value;
        for (const double layer : layers)
            value = FMode == mmMax   ? std::max(value, layer)
                    : FMode == mmMin ? std::min(value, layer)
                                     : value + layer / static_cast<double>(layers.size());
        // A maximum or minimum that never left its start value counts as outside, just like a
        // place that no layer reached. In unsigned data a maximum of 0 therefore gives MinValue.
        const bool isOutside = layers.empty() || (FMode != mmAverage && value == none);
        return static_cast<T>(isOutside ? FSamples.MinValue : std::nearbyint(value));
    }

private:
    std::optional<double> ValueAt(float x, float y, float z) const
    {
        const std::array<float, 3> steps{x * FSamples.ScaleX * 128, y * FSamples.ScaleY * 128,
                                         z * FSamples.ScaleZ * 128};
        const std::array<int, 3> counts{FSamples.Columns, FSamples.Rows, FSamples.Slices};
        // A step between -1 and 0 is cut to 0 and accepted. With 30 columns the last whole step
        // accepted is 29 * 128 = 3712, the last sample itself.
        for (std::size_t i = 0; i < 3; ++i)
            if (steps[i] <= -1 || std::trunc(steps[i]) > static_cast<float>(counts[i] - 1) * 128)
                return {};
        double value = 0;
        for (int corner = 0; corner < 8; ++corner) {
            double weight = 1;
            std::array<std::size_t, 3> at{};
            for (std::size_t i = 0; i < 3; ++i) {
                // Bit i of corner picks the lower or the upper sample on axis i. Step 160 lies at
                // 160 / 128 = 1 with 32 left over, so sample 1 weighs 96 / 128 and sample 2 weighs
                // 32 / 128.
                const int whole = static_cast<int>(steps[i]), next = corner >> i & 1;
                at[i] = static_cast<std::size_t>(whole / 128 + next);
                weight *= (next ? whole % 128 : 128 - whole % 128) / 128.0;
            }
            // On the last sample of an axis the upper neighbour weighs 0 and lies past the end, so
            // it must not be read.
            if (weight != 0)
                value += weight
                         * reinterpret_cast<const T *>(
                             FSamples.Data)[(at[2] * static_cast<std::size_t>(FSamples.Rows) + at[1])
                                                * static_cast<std::size_t>(FSamples.Columns)
                                            + at[0]];
        }
        return value;
    }

    // The first three are references: samples, plane and slab must outlive this object.
    const TMPRSamples &FSamples;
    const ThxPlane3D &FPlane;
    const TVoxelCoordArray &FSlab;
    const TMPRMode FMode;
};

template <class T>
void ExpectPicture(const TMPRSamples &samples, const ThxPlane3D &plane, double thickness, TMPRMode mode)
{
    TVoxelCoordArray slab;
    plane.GetVoxelsThicknessNormal(slab, static_cast<float>(thickness), 1);
    const int width = static_cast<int>(plane.Width), height = static_cast<int>(plane.Height);
    std::vector<T> picture(static_cast<std::size_t>(width * height));
    SampleMPRPlane(samples, plane, slab, mode, width, height,
                   reinterpret_cast<std::uint8_t *>(picture.data()));
    const TExpectedPicture<T> expected(samples, plane, slab, mode);
    // The renderer puts the bottom row first, hence height - 1 - y.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            ASSERT_EQ(picture[static_cast<std::size_t>((height - 1 - y) * width + x)], expected.PixelAt(x, y))
                << x << ' ' << y;
}

TEST(MPRSampling, GivesEachPixelWhatLiesAroundItsPlace)
{
    std::minstd_rand random(5);
    std::vector<std::uint16_t> data(30 * 20 * 12);
    // About a quarter become 0 or 0x7FFF, the start values of mmMax on unsigned and of mmMin on
    // signed data.
    for (std::uint16_t &value : data) // the ends of the range, too
        value = static_cast<std::uint16_t>(random() % 4 ? random() : random() % 2 * 0x7FFF);
    TMPRSamples samples{data.data(), true, 30, 20, 12, 0.7F, 0.9F, 0.35F, {}, 77};

    const ThxPoint3D corner{-2.3F, -1.6F, -1.7F}, inside{3.4F, 4.1F, 5.2F};
    const std::pair<const char *, ThxPlane3D> planes[] = {
        {"across", {{corner.X, corner.Y, inside.Z}, {1, 0, 0, 0, 1, 0}, 50, 30, 1, 1}},
        {"from the side", {{inside.X, corner.Y, corner.Z}, {0, 1, 0, 0, 0, 1}, 30, 40, 1, 1}},
        {"from the front", {{corner.X, inside.Y, corner.Z}, {1, 0, 0, 0, 0, 1}, 50, 40, 1, 1}},
        {"from below", {{40, corner.Y, inside.Z}, {-1, 0, 0, 0, 1, 0}, 50, 30, 1, 1}},
        {"lying down", {{corner.X, corner.Y, inside.Z}, {0, 1, 0, 1, 0, 0}, 30, 50, 1, 1}},
        {"outside", {{corner.X, corner.Y, 90}, {1, 0, 0, 0, 1, 0}, 50, 30, 1, 1}},
        {"turned", {{corner.X, corner.Y, corner.Z}, {0.8F, 0, 0.6F, 0, 1, 0}, 50, 30, 1, 1}}};
    for (const auto &[name, plane] : planes)
        for (const TMPRMode mode : {mmAverage, mmMax, mmMin})
            for (const double thickness : {0, 3, 15, 200}) {
                SCOPED_TRACE(std::string(name) + ", mode " + std::to_string(mode) + ", "
                             + std::to_string(thickness));
                // The flag and the template type must change together, as both readings use the
                // same bytes.
                samples.IsUnsigned = true;
                ExpectPicture<std::uint16_t>(samples, plane, thickness, mode);
                samples.IsUnsigned = false;
                ExpectPicture<std::int16_t>(samples, plane, thickness, mode);
            }
}

} // namespace
