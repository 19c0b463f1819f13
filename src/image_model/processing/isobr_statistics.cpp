/*
 * Finds the smallest and largest stored samples of a picture, or of a part of it, and turns them
 * into the density range and the display window. The templates at the top walk the rows by sample
 * type, and the methods of TIsobr differ mainly in which part they measure and what they set from
 * it. Each method that measures takes an image reference, then FLock, and leaves without a change
 * when there are no pixels. The optimal variant goes on from the range to a histogram, a narrower
 * window, and, on request, gamma and a filter.
 */
#include "image_model/image/isobr.h"
#include "image_model/processing/image_filters.h"
#include "image_model/processing/window_search.h"
#include "measure/regions/ismer_lists.h"
#include "platform/rounding.h"

#include <algorithm>
#include <limits>

// The density range and a starting window, from the pixels themselves. Rectangles count
// stored rows, which begin at the bottom of the picture.

namespace {

// Both spans start inverted, Min above Max, so that the first sample replaces both ends.
constexpr TStoredValueSpan NoBytes{std::numeric_limits<std::int32_t>::max(), 0};
// The maximum starts at -32768 and not at 0, or a picture of only negative values would get 0 as
// its largest.
constexpr TStoredValueSpan NoWords{std::numeric_limits<std::int32_t>::max(),
                                   std::numeric_limits<std::int16_t>::min()};

// Calls visit(samples, count) for every row of the part.
template <class T>
void ForEachRow(TIsobr &image, const TRect &part, const auto &visit)
{
    // Samples per pixel: with bytes 3 for 24 bits and 4 for 32, with words 1 for 16 bits.
    const int samples = std::max(image.BitCount() / 8 / static_cast<int>(sizeof(T)), 1);
    for (int row = part.Top; row < part.Bottom; ++row)
        visit(reinterpret_cast<const T *>(image.BitsPtr() + std::ptrdiff_t{image.WidthByte()} * row)
                  + std::ptrdiff_t{part.Left} * samples,
              part.Width() * samples);
}

// With HasFourth, every fourth byte of a 32-bit pixel is left out. Counting i from the start of
// the row part works because Left is multiplied by the samples, so a part begins on a whole pixel.
template <class T, bool HasFourth = false>
void Extend(TStoredValueSpan &range, TIsobr &image, const TRect &part)
{
    T smallest = std::numeric_limits<T>::max(), largest = std::numeric_limits<T>::min();
    ForEachRow<T>(image, part, [&](const T *values, int count) {
        for (int i = 0; i < count; ++i) {
            if (HasFourth && i % 4 == 3)
                continue;
            smallest = std::min(smallest, values[i]);
            largest = std::max(largest, values[i]);
        }
    });
    // Without samples the two locals still hold the type's limits, and for bytes 255 and 0 would
    // enter the range as if they had been read.
    if (part.Empty())
        return;
    range.Min = std::min<std::int64_t>(range.Min, smallest);
    range.Max = std::max<std::int64_t>(range.Max, largest);
}

// A non-zero PixelRepresentation selects unsigned words here. CalculateMinMaxOptimal picks its
// histogram type by the same rule, and the two must agree. Other bit counts leave the range as it
// was.
void ExtendByPart(TStoredValueSpan &range, TIsobr &image, const TRect &part)
{
    if (image.IsGrey16() && image.DicomHeaderData().PixelRepresentation)
        Extend<std::uint16_t>(range, image, part);
    else if (image.IsGrey16())
        Extend<std::int16_t>(range, image, part);
    else if (image.BitCount() == 32)
        Extend<std::uint8_t, true>(range, image, part);
    else if (image.BitCount() == 8 || image.BitCount() == 24)
        Extend<std::uint8_t>(range, image, part);
}

// An empty part gives back the inverted starting span.
TStoredValueSpan RangeOfPart(TIsobr &image, const TRect &part)
{
    TStoredValueSpan range = image.IsGrey16() ? NoWords : NoBytes;
    ExtendByPart(range, image, part);
    return range;
}

// With the pixels that the margins end on.
TRect PartWithin(const TIsobr &image, int left, int right, int bottom, int top)
{
    // At width 1000 and margins of 10 percent the part runs from 100 to 901, exclusive, so column
    // 900 still counts. The min matters when a margin rounds down to 0: width 5 would otherwise
    // end at 6. The bottom margin becomes Top, since rows count from the bottom.
    const int width = image.Width(), height = image.Height();
    const auto percent = [](int size, int part) { return static_cast<int>(std::int64_t{size} * part / 100); };
    return {percent(width, left), percent(height, bottom), std::min(width - percent(width, right) + 1, width),
            std::min(height - percent(height, top) + 1, height)};
}

// One bin for each possible value, 256 or 65536. Signed words are shifted by their lowest value,
// so -32768 falls into bin 0 and 0 into bin 32768.
template <class T>
std::vector<std::uint32_t> HistogramOf(TIsobr &image, const TRect &part)
{
    constexpr int lowest = std::numeric_limits<T>::min();
    std::vector<std::uint32_t> histogram(std::size_t{1} << 8 * sizeof(T));
    ForEachRow<T>(image, part, [&](const T *values, int count) {
        for (int i = 0; i < count; ++i)
            ++histogram[static_cast<std::size_t>(values[i] - lowest)];
    });
    return histogram;
}

} // namespace

void TIsobr::SetDensityRange(std::int64_t minValue, std::int64_t maxValue)
{
    FIsobrData.Pmin = static_cast<int>(minValue);
    FIsobrData.Pmax = static_cast<int>(maxValue);
    SetWindowOfRange(FIsobrData.Pmin, FIsobrData.Pmax);
}

void TIsobr::CalculateMinMax()
{
    const TImgRef pixels(*this);
    const std::scoped_lock lock(FLock);
    if (!BitsPtr())
        return;
    // Only 16-bit grey is measured. Other pictures with whole samples get the full byte range
    // unread, and the rest keep their Pmin and Pmax and have just the window set again.
    if (IsGrey16()) {
        const TStoredValueSpan range = RangeOfPart(*this, {0, 0, Width(), Height()});
        SetDensityRange(range.Min, range.Max);
    } else if (HasWholeSamples()) {
        SetDensityRange(0, 255);
    } else {
        SetWindowOfRange(FIsobrData.Pmin, FIsobrData.Pmax);
    }
    FModified = true;
}

void TIsobr::CalculateMinMaxLUT()
{
    const TImgRef pixels(*this);
    const std::scoped_lock lock(FLock);
    if (!BitsPtr() || !HasWholeSamples())
        return;
    // Unlike CalculateMinMax this measures bytes too, and leaves the outer tenth on each side out
    // of the range.
    const TStoredValueSpan range = RangeOfPart(*this, PartWithin(*this, 10, 10, 10, 10));
    SetDensityRange(range.Min, range.Max);
    FModified = true;
}

void TIsobr::CalculateMinMaxPulmoskan(bool isElectron)
{
    const TImgRef pixels(*this);
    const std::scoped_lock lock(FLock);
    if (!BitsPtr() || !HasWholeSamples())
        return;
    const TStoredValueSpan range = RangeOfPart(*this, PartWithin(*this, 28, 28, 35, 18));
    FIsobrData.Pmin = static_cast<int>(range.Min);
    FIsobrData.Pmax = static_cast<int>(range.Max);
    FIsobrData.RescaleIntercept = 0;
    // A picture of one single value keeps this window of 1, as the block below is skipped for
    // width 0.
    FIsobrData.WWidth = FIsobrData.WCenter = 1;
    if (const int width = static_cast<int>(range.Max - range.Min); width != 0) {
        // For values 0 to 255 the margin is 64 and the centre 127. With isElectron the window is
        // 351 wide around 127, otherwise 479 wide around 31.
        const int margin = width * 64 / 255;
        const int center = static_cast<int>((range.Max + range.Min) / 2);
        FIsobrData.WCenter = isElectron ? center : center - RoundTo(1.5 * margin);
        FIsobrData.WWidth = width + RoundTo((isElectron ? 1.5 : 3.5) * margin);
    }
    PixelsChanged(); // their modality values
    FModified = true;
}

bool TIsobr::CalculateMinMaxRegion(int numberObl)
{
    const TImgRef pixels(*this);
    const std::scoped_lock lock(FLock);
    const auto region = std::ranges::find(OblastjList(), numberObl, &TOblastj::Number);
    if (region == OblastjList().end() || !BitsPtr() || !HasWholeSamples())
        return false;
    TStoredValueSpan range = IsGrey16() ? NoWords : NoBytes;
    // Spans count rows from the top, stored rows from the bottom: at height 512 row 0 becomes the
    // part from 511 to 512.
    for (const auto &[y, left, right] : (*region)->PixelSpans(Width(), Height()))
        ExtendByPart(range, *this, {left, Height() - 1 - y, right, Height() - y});
    // Only the window follows the region; Pmin and Pmax stay those of the picture.
    SetWindowOfRange(static_cast<int>(range.Min), static_cast<int>(range.Max));
    FModified = true;
    return true;
}

void TIsobr::CalculateMinMaxOptimal(int windowWidthScale, int windowCenterScale, int gammaCorrectionIndex,
                                    bool filterDef)
{
    const TImgRef pixels(*this);
    const std::scoped_lock lock(FLock);
    if (!BitsPtr() || !HasWholeSamples())
        return;
    if (!FLut.empty())
        SetLut({});
    const int marginX = static_cast<int>(std::int64_t{Width()} * 10 / 100);
    const int marginY = static_cast<int>(std::int64_t{Height()} * 10 / 100);
    // The range and the histogram must use this same part, because the range picks the bins that
    // are searched.
    const TRect part{marginX, marginY, Width() - marginX, Height() - marginY};
    const TStoredValueSpan range = RangeOfPart(*this, part);
    SetDensityRange(range.Min, range.Max);
    FModified = true;
    // The histogram needs one sample per pixel, so colour pictures stop here with the window of
    // their range.
    if (BitCount() != 8 && !IsGrey16())
        return;

    const bool isSigned = IsGrey16() && !FDicomHeaderData.PixelRepresentation;
    const std::vector<std::uint32_t> histogram = BitCount() == 8 ? HistogramOf<std::uint8_t>(*this, part)
                                                 : isSigned      ? HistogramOf<std::int16_t>(*this, part)
                                                                 : HistogramOf<std::uint16_t>(*this, part);
    const std::int64_t lowest = isSigned ? std::numeric_limits<std::int16_t>::min() : 0;
    // Only the bins between the smallest and largest value are searched. For signed values from
    // -1000 to 3000 that is 4001 bins from bin 31768, and the last argument tells which value the
    // first bin stands for.
    const TStoredValueSpan main =
        FindMainValues(std::span(histogram).subspan(static_cast<std::size_t>(range.Min - lowest),
                                                    static_cast<std::size_t>(range.Max - range.Min + 1)),
                       static_cast<int>(range.Min));
    // The scales are percents added to 100. Main values 100 to 1100 with a width scale of 20 and a
    // centre scale of 10 give a width of 1200 and a centre of 660.
    const int width = RoundTo((windowWidthScale / 100.0 + 1) * static_cast<double>(main.Max - main.Min));
    SetStoredWindow(width < 2 ? 0 : width,
                    RoundTo((windowCenterScale / 100.0 + 1) * static_cast<double>(main.Max + main.Min) / 2));
    if (gammaCorrectionIndex > 0)
        SetGammaCorrData(gammaCorrectionIndex, FIsobrData.WWidth, FIsobrData.WCenter);
    // The filter comes last, so range, histogram and window are those of the unfiltered pixels.
    if (filterDef) {
        FilterIsobr(*this, 11);
        SavePixelsToTempStream();
    }
}
