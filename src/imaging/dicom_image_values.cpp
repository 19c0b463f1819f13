/*
 * Reads the stored samples of a frame as numbers: single pixels, values along a line, text for one
 * point, and window and statistics of a region. A frame is decompressed before its bytes are read,
 * and SampleKind picks the type in which WithSamples shows them. PixelAt serves the single pixels,
 * while ForPixels walks whole runs and hands raw samples to ReCalMaxMin and CalStatistics. Single
 * pixels are addressed as the frame lies now, regions as the image was read, so ForPixels has to
 * turn them first.
 */
#include "imaging/dicom_image.h"

#include "imaging/sample_kinds.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace {

// From inclusive bounds counted from 1, in any order.
std::vector<TPixelRun> RowsOf(int x1, int y1, int x2, int y2, const TCoodZoom &cood)
{
    const auto [left, right] = std::minmax(x1, x2);
    const auto [top, bottom] = std::minmax(y1, y2);
    std::vector<TPixelRun> rows;
    // Clips to the image and counts from 0: x from 5 to 2 in an image 4 wide gives First 1 and
    // Last 3. Where the bounds lie wholly beside the image, the rows are still listed, with First
    // greater than Last.
    for (int y = std::max(top, 1); y <= std::min(bottom, cood.BitmapHeight); ++y)
        rows.push_back({y - 1, std::max(left, 1) - 1, std::min(right, cood.BitmapWidth) - 1});
    return rows;
}

// Takes values about a pixel apart, both ends included, and returns the steps, one fewer than the
// values: (0,0) to (3,4) has 5 steps and 6 values, the second at (0.6, 0.8). Below one pixel of
// length, line stays as it was.
template <class TValue>
int SampleLine(TPoint from, TPoint to, std::vector<int> &line, TValue value)
{
    // In double, as the difference of two distant int coordinates could overflow.
    const double dx = double{1} * to.X - from.X, dy = double{1} * to.Y - from.Y;
    const int steps = TruncTo(std::hypot(dx, dy));
    if (steps <= 0)
        return steps;
    line.resize(static_cast<std::size_t>(steps) + 1);
    for (int k = 0; k <= steps; ++k)
        line[static_cast<std::size_t>(k)] = value(from.X + k * dx / steps, from.Y + k * dy / steps);
    return steps;
}

} // namespace

// Decompression comes first because callers read the bytes directly; null tells them there is
// nothing to read.
TDicomImageData *TDicomImage::CurrentSamples()
{
    return DecompressData(FCurrentFrame) ? GetImagedata(FCurrentFrame) : nullptr;
}

TSampleKind TDicomImage::SampleKind() const
{
    if (FBits <= 8)
        return skU8;
    if (IsFloat())
        return skFloat;
    if (FBits <= 16)
        return FPixelRepresentation ? skU16 : skS16;
    return FPixelRepresentation ? skU32 : skS32;
}

// Colour is packed with its first byte on top: 1, 2, 3 give 0x010203. Floats are truncated without
// rescaling, and padding goes through ToModality even where rescaled is false. Callers check
// beforehand that x and y lie inside and that the frame is decompressed.
int TDicomImage::PixelAt(TDicomImageData &frame, int x, int y, bool rescaled) const
{
    const TByteSpan bytes = frame.Span();
    const std::size_t index = static_cast<std::size_t>(y) * FWidth + x;
    if (IsColour())
        return bytes[3 * index] << 16 | bytes[3 * index + 1] << 8 | bytes[3 * index + 2];
    const double sample =
        WithSamples(SampleKind(), bytes, [&](auto samples) -> double { return samples[index]; });
    if (IsFloat())
        return TruncTo(sample);
    return rescaled || IsPadding(sample) ? TruncTo(ToModality(sample)) : TruncTo(sample);
}

// The two bounds may come in either order and both belong to the range. A padding value of 0 means
// there is none.
bool TDicomImage::IsPadding(double sample) const
{
    const auto [first, last] = std::minmax(FPixelPaddingValue, FPixelPaddingLimit);
    return FBits > 8 && FBits <= 16 && FPixelPaddingValue != 0 && sample >= first && sample <= last;
}

// Padding is measured from the padding value before rescaling: with value -2000, slope 1 and
// intercept -1024, a sample of -2000 becomes 0 and then -1024.
double TDicomImage::ToModality(double sample) const
{
    return (IsPadding(sample) ? FPixelPaddingValue - sample : sample) * FRescaleSlope + FRescaleIntercept;
}

// Contains is asked before Decompress, so a point outside costs no decompression. A result of 0
// can also mean outside or failed.
int TDicomImage::getPixelValue(TDicomImageData *frame, int x, int y)
{
    if (!frame)
        frame = GetImagedata(FCurrentFrame);
    return frame && Contains(x, y) && Decompress(*frame) ? PixelAt(*frame, x, y, true) : 0;
}

int TDicomImage::getPixelValue1(TDicomImageData *frame, int x, int y)
{
    if (!frame)
        throw std::runtime_error("No TDicomImageData");
    return Contains(x, y) && Decompress(*frame) ? PixelAt(*frame, x, y, false) : 0;
}

// Adding 0.5 before truncating picks the nearest pixel. Without samples the line is filled with
// zeros.
int TDicomImage::getLine(TPoint from, TPoint to, std::vector<int> &line)
{
    TDicomImageData *frame = CurrentSamples();
    return SampleLine(from, to, line, [&](double x, double y) {
        return frame ? getPixelValue(frame, TruncTo(x + 0.5), TruncTo(y + 0.5)) : 0;
    });
}

// Truncates places instead of rounding them and leaves samples other than padding unscaled. The 1
// turns steps into the number of values.
int TDicomImage::getLine1(TPoint from, TPoint to, std::vector<int> &line)
{
    TDicomImageData *frame = CurrentSamples();
    if (!frame)
        return 0;
    return 1 + SampleLine(from, to, line, [&](double x, double y) {
               return getPixelValue1(frame, TruncTo(x), TruncTo(y));
           });
}

std::string TDicomImage::GetPointValue(int x, int y)
{
    TDicomImageData *frame = CurrentSamples();
    if (!frame || !Contains(x, y))
        return "0";
    if (IsColour()) {
        const std::uint8_t *p = frame->Data() + 3 * (static_cast<std::size_t>(y) * FWidth + x);
        return "R=" + std::to_string(p[0]) + ",G=" + std::to_string(p[1]) + ",B=" + std::to_string(p[2]);
    }
    // PixelAt would cut off the decimals.
    if (IsFloat())
        return std::to_string(SamplesOf<float>(frame->Span())[static_cast<std::size_t>(y) * FWidth + x]);
    return std::to_string(PixelAt(*frame, x, y, true));
}

// Runs count from 0 in the image as it was read and must lie inside it, since the index is not
// checked here.
template <class TFunction>
void TDicomImage::ForPixels(const std::vector<TPixelRun> &runs, TFunction function)
{
    TDicomImageData *frame = CurrentSamples();
    if (!frame)
        return;
    const TCoodZoom cood = ImageCood();
    const auto indexOf = [&](int x, int y) {
        // The centre is turned, not the corner: mirrored in an image 4 wide, x 0 becomes 3.5 and
        // truncates to 3, while its corner would land on 4, past the row.
        const TPointF center = cood.Turn({static_cast<float>(x) + 0.5F, static_cast<float>(y) + 0.5F});
        return std::ptrdiff_t{TruncTo(center.Y)} * FWidth + TruncTo(center.X);
    };
    // Turning is linear, so three pixels give the step for all others. In that mirrored image
    // first is 3, column -1 and row 4.
    const std::ptrdiff_t first = indexOf(0, 0), column = indexOf(1, 0) - first, row = indexOf(0, 1) - first;
    WithSamples(SampleKind(), frame->Span(), [&](auto samples) {
        for (const TPixelRun &run : runs) {
            std::ptrdiff_t index = first + run.Y * row + run.First * column;
            for (int x = run.First; x <= run.Last; ++x, index += column)
                function(static_cast<double>(samples[static_cast<std::size_t>(index)]));
        }
    });
}

void TDicomImage::ReCalMaxMin(int x1, int y1, int x2, int y2)
{
    Modify = true;
    if (!IsMONOCHROME()) {
        FWindowWidth = 255;
        FWindowCenter = 128;
        return;
    }
    double min = HUGE_VAL, max = -HUGE_VAL;
    ForPixels(RowsOf(x1, y1, x2, y2, ImageCood()), [&](double sample) {
        min = std::min(min, sample);
        max = std::max(max, sample);
    });
    // No sample was visited, so both still hold their starting infinities; the window is kept.
    if (min > max)
        return;
    const auto modality = [this](double sample) {
        return static_cast<float>(IsFloat() ? sample : sample * FRescaleSlope + FRescaleIntercept);
    };
    // With slope 1 and intercept -1024, samples from 24 to 1424 become -1000 to 400: width 1400,
    // centre -300.
    const float low = modality(min);
    FWindowWidth = TruncTo(double{modality(max)} - low);
    FWindowCenter = TruncTo(double{low} + FWindowWidth / 2);
}

TMeanAndArea TDicomImage::CalStatistics(const std::vector<TPixelRun> &runs)
{
    double count = 0, sum = 0, squares = 0;
    ForPixels(runs, [&](double sample) {
        const double value = IsFloat() ? std::trunc(sample) : std::trunc(ToModality(sample));
        ++count;
        sum += value;
        squares += value * value;
    });
    if (count == 0)
        return {};
    const double mean = sum / count;
    // The deviation divides by the count: values 2 and 4 have mean 3 and squares 20, so |2 * 9 -
    // 20| / 2 is 1 and its root 1. The absolute value also keeps rounding from putting a negative
    // number under the root.
    return {mean, std::sqrt(std::abs(count * mean * mean - squares) / count),
            count * FPixelSpacingX * FPixelSpacingY};
}

void TDicomImage::CalAverage(int x1, int y1, int x2, int y2, double &AR, double &SD, double &AV)
{
    if (!IsMONOCHROME()) {
        // Here AR comes in as a number of pixels and leaves as an area; SD and AV stay as passed.
        AR *= FPixelSpacingX * FPixelSpacingY;
        return;
    }
    const std::vector<TPixelRun> rows = RowsOf(x1, y1, x2, y2, ImageCood());
    // RowsOf gives all rows the same First and Last, so the first row speaks for all. The results
    // keep what the caller put in.
    if (rows.empty() || rows.front().First > rows.front().Last)
        return;
    const TMeanAndArea region = CalStatistics(rows);
    AV = region.AV;
    SD = region.SD;
    AR = region.AR;
}
