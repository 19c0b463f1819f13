/*
 * Applies one of twelve filters to the stored pixels of an image. FilterIsobr turns the type into
 * one or more steps; for each it copies the pixels, lets RunFilter write the result into the copy
 * and puts that back into the image, so the next step builds on it. RunFilter picks the sample
 * type from the bit depth and sign. Types 0 to 7 run a 3 x 3 rule through FilterInterior, while 10
 * and 11 go to SharpenDetails, which uses a moving 11 x 11 mean.
 */
#include "image_model/processing/image_filters.h"

#include "image_model/geometry/thread_calculator.h"
#include "image_model/image/isobr.h"
#include "platform/rounding.h"

#include <algorithm>
#include <array>
#include <limits>
#include <vector>

namespace {

// Source and Target share one layout but must be separate buffers, since neighbours are read after
// a pixel has been written. Stride counts bytes.
struct TPixels {
    const std::uint8_t *Source;
    std::uint8_t *Target;
    std::ptrdiff_t Stride;
    int Width, Height;
};

// Sharpening can leave the range of the sample; clamping turns 300 into 255 for 8 bits instead of
// letting it wrap to 44.
template <class T>
T Limited(std::int64_t value)
{
    return static_cast<T>(
        std::clamp<std::int64_t>(value, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
}

// A pixel and its neighbours as they are seen, from the top left.
using TNeighbours = std::array<int, 9>;

constexpr int Sum(const TNeighbours &values, const TNeighbours &weights)
{
    int sum = 0;
    for (std::size_t i = 0; i < values.size(); ++i)
        sum += weights[i] * values[i];
    return sum;
}

// The shift divides by the sum of the weights, which is 16 or 2 for the kernels below, so even
// areas keep their value.
template <TNeighbours Weights, int Shift>
constexpr auto Kernel = [](const TNeighbours &values) { return Sum(values, Weights) >> Shift; };

// The value that stands in the middle when each is entered as often as its weight says.
template <TNeighbours Weights>
constexpr auto Median = [](const TNeighbours &values) {
    // Half of the total weight, rounded up: 8 of 15 for the weighted median, 5 of 9 for the plain
    // one.
    constexpr int middle = (Sum({1, 1, 1, 1, 1, 1, 1, 1, 1}, Weights) + 1) / 2;
    int result = std::numeric_limits<int>::max();
    for (const int candidate : values) {
        int notAbove = 0;
        for (std::size_t i = 0; i < values.size(); ++i)
            notAbove += values[i] <= candidate ? Weights[i] : 0;
        // The smallest value with enough weight at or below it is the median, found without
        // sorting.
        result = std::min(result, notAbove >= middle ? candidate : std::numeric_limits<int>::max());
    }
    return result;
};

template <int Unit>
constexpr auto Differentiation = [](const TNeighbours &values) {
    // Positive where the lower left is brighter than the upper right. The pixel is scaled by 1 +
    // gradient / Unit: with Unit 512, a gradient of 128 turns 100 into 125. The product can exceed
    // 32 bits for 16-bit pixels, hence the wider type.
    const std::int64_t gradient = Sum(values, {0, -1, -2, 1, 0, -1, 2, 1, 0});
    return (Unit + gradient) * values[4] / Unit;
};

// Pixels of several samples are filtered sample by sample; the fourth is no colour.
template <class T, int Samples>
void FilterInterior(const TPixels &pixels, const auto &rule)
{
    if (pixels.Width < 3 || pixels.Height < 3)
        return;
    GlobalImageCalculator().StartCalcProc(
        [&](int y1, int y2) {
            for (int y = y1; y <= y2; ++y) {
                const auto row = [&](int n) {
                    return reinterpret_cast<const T *>(pixels.Source + n * pixels.Stride);
                };
                const T *above = row(y + 1), *same = row(y), *below = row(y - 1); // stored bottom-up
                T *target = reinterpret_cast<T *>(pixels.Target + y * pixels.Stride);
                // Counts samples, not pixels, so i - Samples and i + Samples are the same colour
                // in the pixels beside. The first and last pixel are left out and keep what the
                // copy holds.
                for (int i = Samples; i < (pixels.Width - 1) * Samples; ++i) {
                    if (Samples == 4 && i % 4 == 3)
                        continue;
                    target[i] = Limited<T>(
                        rule({above[i - Samples], above[i], above[i + Samples], same[i - Samples], same[i],
                              same[i + Samples], below[i - Samples], below[i], below[i + Samples]}));
                }
            }
        },
        1, pixels.Height - 2);
}

template <class T, int Samples>
void RunFilter(const TPixels &pixels, int type)
{
    const auto run = [&](const auto &rule) { FilterInterior<T, Samples>(pixels, rule); };
    // Types 8 and 9 never come here, as FilterIsobr has already split them into steps.
    switch (type) {
    case 0:
        return run(Kernel<{1, 1, 1, 1, 8, 1, 1, 1, 1}, 4>);
    case 1:
        return run(Kernel<{1, 2, 1, 2, 4, 2, 1, 2, 1}, 4>);
    case 2:
        return run(Median<{1, 2, 1, 2, 3, 2, 1, 2, 1}>);
    case 3:
        return run(Median<{1, 1, 1, 1, 1, 1, 1, 1, 1}>);
    case 4:
        return run(Kernel<{-1, 1, -1, 1, 2, 1, -1, 1, -1}, 1>);
    case 5:
        return run(Kernel<{-2, 1, -2, 1, 6, 1, -2, 1, -2}, 1>);
    case 6:
        return run(Kernel<{-1, -1, -1, 1, 2, -1, 1, 1, 1}, 1>);
    case 7:
        return run(Differentiation < sizeof(T) == 1 ? 512 : 1024 >);
    }
}

// Adds to each pixel a part of what sets it off from its surroundings.
template <class T>
void SharpenDetails(const TPixels &pixels, int strength)
{
    constexpr int radius = 5;
    const int width = pixels.Width, height = pixels.Height;
    const auto row = [&](int y) { return reinterpret_cast<const T *>(pixels.Source + y * pixels.Stride); };
    GlobalImageCalculator().StartCalcProc(
        [&](int y1, int y2) {
            std::vector<std::int64_t> columns(static_cast<std::size_t>(width)); // sums over the rows around
            const auto addRow = [&](int y, int sign) {
                for (int x = 0; x < width; ++x)
                    columns[x] += sign * row(y)[x];
            };
            // Leaves out row y1 + radius, which the first pass of the loop below adds itself.
            for (int y = std::max(y1 - radius, 0); y < std::min(y1 + radius, height); ++y)
                addRow(y, 1);
            for (int y = y1; y <= y2; ++y) {
                if (y + radius < height)
                    addRow(y + radius, 1);
                // Takes out the row that has just left the window. On the first row of a band
                // nothing is taken out, since no such row was added.
                if (y - radius > 0 && y > y1)
                    addRow(y - radius - 1, -1);
                // Near the edges the window shrinks and the mean is taken over what is left: in a
                // corner 6 x 6 = 36 pixels instead of 121.
                const int rows = std::min(y + radius, height - 1) - std::max(y - radius, 0) + 1;
                T *target = reinterpret_cast<T *>(pixels.Target + y * pixels.Stride);
                std::int64_t sum = 0;
                for (int x = 0; x < std::min(radius, width); ++x)
                    sum += columns[x];
                for (int x = 0; x < width; ++x) {
                    if (x + radius < width)
                        sum += columns[x + radius];
                    if (x - radius > 0)
                        sum -= columns[x - radius - 1];
                    const int count = rows * (std::min(x + radius, width - 1) - std::max(x - radius, 0) + 1);
                    const double value = row(y)[x];
                    // With strength 50, a value of 120 on a mean of 100 becomes 120 + 50 * 20 /
                    // 100 = 130.
                    const double detail = value - static_cast<double>(sum) / count;
                    target[x] = Limited<T>(RoundTo(value + strength * detail / 100));
                }
            }
        },
        height);
}

// The sample type must match the sign of the pixels, or means and limits would be wrong. Colour
// pictures fit no case and stay unchanged.
void SharpenDetails(const TIsobr &image, const TPixels &pixels, int strength)
{
    if (image.BitCount() == 8)
        SharpenDetails<std::uint8_t>(pixels, strength);
    else if (image.IsGrey16() && image.DicomHeaderData().PixelRepresentation)
        SharpenDetails<std::uint16_t>(pixels, strength);
    else if (image.IsGrey16())
        SharpenDetails<std::int16_t>(pixels, strength);
}

void RunFilter(const TIsobr &image, const TPixels &pixels, int type)
{
    // Type 11 is half as strong again, up to 100: a level of 50 gives 75, and 80 gives 100.
    if (type >= 10)
        SharpenDetails(image, pixels, type == 10 ? Filtr10Level.load() : std::min(100, 3 * Filtr10Level / 2));
    else if (image.BitCount() == 8)
        RunFilter<std::uint8_t, 1>(pixels, type);
    else if (image.BitCount() == 24)
        RunFilter<std::uint8_t, 3>(pixels, type);
    else if (image.BitCount() == 32)
        RunFilter<std::uint8_t, 4>(pixels, type);
    else if (image.IsGrey16() && image.DicomHeaderData().PixelRepresentation)
        RunFilter<std::uint16_t, 1>(pixels, type);
    else if (image.IsGrey16())
        RunFilter<std::int16_t, 1>(pixels, type);
}

} // namespace

void FilterIsobr(TIsobr &image, int filterType)
{
    const TImgRef reference(image);
    if (!image.BitsPtr() || filterType < 0 || filterType > 11)
        return;
    std::vector<int> steps = {filterType};
    if (filterType == 8)
        steps = {0, 5, 0, 4};
    else if (filterType == 9)
        steps = {7, 1, 5};
    for (const int step : steps) {
        // Starting from a copy matters, because the filters skip edges and fourth samples, which
        // must keep their values.
        TByteBuffer filtered =
            TByteBuffer::CopyOf({image.BitsPtr(), static_cast<std::size_t>(image.SizeIsobr())});
        RunFilter(image, {image.BitsPtr(), filtered.Data(), image.WidthByte(), image.Width(), image.Height()},
                  step);
        // Replaces the pixels, so BitsPtr has to be asked again in each step.
        image.SetBits(std::move(filtered));
    }
}
