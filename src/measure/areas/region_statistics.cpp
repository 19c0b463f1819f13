/*
 * Turns the pixels under a list of spans into densities, their sum, and mean, deviation and
 * histogram. CountValues() tallies stored values, on several threads for large regions;
 * CountDensities() then converts each occurring value once, and CalcRegionStatistics() works from
 * that short list. TDensitySums takes another path for films: its constructor converts all 16-bit
 * values in advance, and Of() looks them up for each raw frame. Both paths have to read sign and
 * colour alike, or their figures differ.
 */
#include "measure/areas/region_statistics.h"

#include "image_model/geometry/thread_calculator.h"
#include "image_model/image/isobr.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cmath>
#include <mutex>

// Every figure follows from how often each stored value occurs, so the pixels are read once.

namespace {

using TCounts = std::vector<std::uint32_t>;

bool IsColor(const TIsobr &image)
{
    return image.BitCount() >= 24;
}

// Size of the tally. A colour pixel counts by the sum of its three bytes, 0 to 765, hence 766
// kinds. The 0 for other formats makes CountValues() return an empty table and TDensitySums add up
// nothing.
int ValueKinds(const TIsobr &image)
{
    return IsColor(image) ? 3 * 255 + 1 : image.BitCount() == 8 ? 256 : image.IsGrey16() ? 65536 : 0;
}

// In two tables by turns: neighbours often have the same value, and one count would have to
// wait for the other.
template <class TReadValue>
void CountRow(TCounts &counts, int width, TReadValue value)
{
    // The table holds twice the kinds: the first half takes pixels 0, 2, 4, the second 1, 3, 5.
    // The caller has to add the halves.
    std::uint32_t *const even = counts.data(), *const odd = even + counts.size() / 2;
    int x = 0;
    for (; x + 1 < width; x += 2) {
        ++even[value(x)];
        ++odd[value(x + 1)];
    }
    if (x < width)
        ++even[value(x)];
}

void CountSpan(TCounts &counts, TIsobr &image, const TPolygonRows::TSpan &span)
{
    const std::uint8_t *pixels = image.GetLines(span.Left, span.Y);
    const int width = span.Right - span.Left;
    if (image.BitCount() == 8) {
        CountRow(counts, width, [=](int x) { return pixels[x]; });
    } else if (image.BitCount() == 16) {
        // Signed values are tallied by their bit pattern, so -1 lands at 65535; CountDensities()
        // turns it back.
        const auto *values = reinterpret_cast<const std::uint16_t *>(pixels);
        CountRow(counts, width, [=](int x) { return values[x]; });
    } else {
        const int step = image.BitCount() / 8;
        // With 32 bits the step is 4 and the fourth byte is skipped.
        CountRow(counts, width,
                 [=](int x) { return pixels[x * step] + pixels[x * step + 1] + pixels[x * step + 2]; });
    }
}

TCounts CountValues(TIsobr &image, const std::vector<TPolygonRows::TSpan> &spans)
{
    const std::size_t kinds = ValueKinds(image);
    TCounts counts(kinds);
    if (kinds == 0 || spans.empty())
        return counts;
    std::mutex merging;
    // Both ends are included. Each call fills a table of its own, so the lock is needed only for
    // merging.
    const auto countSpans = [&](int first, int last) {
        TCounts own(2 * kinds);
        for (int i = first; i <= last; ++i)
            CountSpan(own, image, spans[i]);
        const std::scoped_lock lock(merging);
        for (std::size_t i = 0; i < kinds; ++i)
            counts[i] += own[i] + own[kinds + i];
    };
    std::int64_t pixels = 0;
    for (const auto &span : spans)
        pixels += span.Right - span.Left;
    // Each call clears and merges a table of its own, 131072 counters for 16-bit pixels, which
    // small regions would not make up for.
    constexpr std::int64_t worthThreads = 500'000;
    const int count = static_cast<int>(spans.size());
    // The threads write to locals of this function, so all of them must be done before it returns.
    if (pixels < worthThreads)
        countSpans(0, count - 1);
    else
        GlobalImageCalculator().StartCalcProc(countSpans, count);
    return counts;
}

// The modality value of a stored 16-bit one; others mean themselves.
int DensityOf(const TIsobr &image, int stored)
{
    if (!image.IsGrey16())
        return stored;
    // The product is rounded before the intercept joins it: slope 0.4 and stored 6 give 2.4, so 2.
    return AddLevels(RoundTo(image.DicomHeaderData().RescaleSlope * stored), image.RescaleIntercept());
}

} // namespace

TDensityRange DensityRange(const TIsobr &image)
{
    // A negative slope turns the order round: with slope -1 and no intercept, 0 to 100 becomes 0
    // to -100.
    const double a = DensityOf(image, image.PlotnMin()), b = DensityOf(image, image.PlotnMax());
    return {std::min(a, b), std::max(a, b)};
}

std::vector<TDensityCount> CountDensities(TIsobr &image, const std::vector<TPolygonRows::TSpan> &spans)
{
    const TCounts counts = CountValues(image, spans);
    const bool isSigned = image.IsGrey16() && !image.DicomHeaderData().PixelRepresentation;
    std::vector<TDensityCount> densities;
    // The list is in the order of the unsigned index, not of density, and several entries can
    // share a density when the slope is below 1.
    for (std::size_t i = 0; i < counts.size(); ++i)
        if (counts[i] != 0)
            densities.push_back(
                {DensityOf(image, isSigned ? static_cast<std::int16_t>(i) : static_cast<int>(i)), counts[i]});
    return densities;
}

TDensitySums::TDensitySums(const TIsobr &film)
    : FRowSize(film.WidthByte()),
      FHeight(film.Height()),
      FBytes(ValueKinds(film) > 0 ? film.BitCount() / 8 : 0)
{
    if (!film.IsGrey16())
        return;
    const bool isUnsigned = film.DicomHeaderData().PixelRepresentation;
    // Indexed by bit pattern, so Of() needs neither sign nor slope.
    for (int i = 0; i <= 0xFFFF; ++i)
        FDensities.push_back(DensityOf(film, isUnsigned ? i : static_cast<std::int16_t>(i)));
}

std::int64_t TDensitySums::Of(const std::uint8_t *frame, const std::vector<TPolygonRows::TSpan> &spans) const
{
    std::int64_t sum = 0;
    for (const auto &span : spans) {
        // The frame starts with its bottom row: at height 512, Y 0 is row 511 in memory.
        const std::uint8_t *const row = frame + std::int64_t{FHeight - 1 - span.Y} * FRowSize;
        const std::uint8_t *pixel = row + std::int64_t{span.Left} * FBytes;
        for (int x = span.Left; x < span.Right; ++x, pixel += FBytes) {
            // Low byte first: 0x34, 0x12 is 0x1234. Read bytewise, the frame needs no alignment.
            if (FBytes == 2)
                sum += FDensities[pixel[0] | pixel[1] << 8];
            else if (FBytes == 1)
                sum += *pixel;
            else if (FBytes >= 3)
                sum += pixel[0] + pixel[1] + pixel[2];
        }
    }
    return sum;
}

TRegionStatistics CalcRegionStatistics(TIsobr &image, const std::vector<TPolygonRows::TSpan> &spans)
{
    const std::vector<TDensityCount> densities = CountDensities(image, spans);
    TRegionStatistics result;
    double sum = 0;
    for (const auto [density, count] : densities) {
        // A count of 0 marks the first entry, whose density starts both limits; starting from 0
        // would distort an all-positive region.
        if (result.ValueCount == 0)
            result.DensityMin = result.DensityMax = density;
        result.DensityMin = std::min<double>(result.DensityMin, density);
        result.DensityMax = std::max<double>(result.DensityMax, density);
        result.ValueCount += count;
        sum += 1.0 * density * count;
    }
    if (result.ValueCount == 0)
        return result;
    result.Density = sum / static_cast<double>(result.ValueCount);

    constexpr std::int64_t fewestBins = 256;
    // One bin per 100 pixels, but at least 256: a million pixels get 10000 bins.
    result.Gistogram.resize(std::max(fewestBins, result.ValueCount / 100));
    const auto lastBin = static_cast<int>(result.Gistogram.size()) - 1;
    const TDensityRange range = DensityRange(image);
    // An image of one single value has no range; the factor 0 then puts everything into bin 0.
    const double binsPerDensity = range.Max > range.Min ? lastBin / (range.Max - range.Min) : 0;
    const int parts = IsColor(image) ? 3 : 1;
    double squares = 0;
    for (const auto [density, count] : densities) {
        squares += (density - result.Density) * (density - result.Density) * count;
        // The range is that of one colour part, so a sum is divided by 3 first: with range 0 to
        // 255 and 256 bins, 600 falls into bin 200.
        const int bin = std::clamp(RoundTo((1.0 * density / parts - range.Min) * binsPerDensity), 0, lastBin);
        result.Gistogram[bin] += static_cast<std::int32_t>(count);
        result.GistMax = std::max(result.GistMax, result.Gistogram[bin]);
    }
    // Divides by n - 1, so a single pixel keeps the deviation 0.
    if (result.ValueCount > 1)
        result.PlotnSKO = std::sqrt(squares / static_cast<double>(result.ValueCount - 1));
    return result;
}
