/*
 * Works out which source pixels each output column and row covers, and with what weights. The
 * constructor prepares all column spans once, while Rows computes a row's span on demand; both
 * rely on CoveredSpan, which needs a size of at least 1.
 */
#include "image_model/geometry/area_averaging.h"

#include "platform/rounding.h"

#include <cmath>

namespace {

// Rectangles are rounded to whole output pixels. A picture at half size must not change its
// looks for that while it is moved.
bool IsBelowHalfSize(double source, double dest)
{
    // For 100 output pixels the limit is 201 source pixels, for 400 it is 802.
    return dest > 0 && source > 2 * dest + std::min(2.0, dest / 100);
}

// Positions outside the source cover its edge.
TCoveredSpan CoveredSpan(double begin, double end, int size)
{
    begin = std::clamp(begin, 0.0, size - 1.0);
    end = std::clamp(end, begin, static_cast<double>(size));
    TCoveredSpan span;
    span.First = TruncTo<int>(begin);
    span.Last = std::max(TruncTo<int>(std::ceil(end)) - 1, span.First);
    // The default weights count a single pixel in full; this also keeps a zero length out of the
    // divisions below.
    if (span.Last == span.First)
        return span;
    // From 1.5 to 4.25 the length is 2.75: pixel 1 weighs 0.5 / 2.75, pixels 2 and 3 weigh 1 /
    // 2.75 each, and pixel 4 weighs 0.25 / 2.75.
    const double length = end - begin;
    span.FirstWeight = static_cast<float>((span.First + 1 - begin) / length);
    span.Weight = static_cast<float>(1 / length);
    span.LastWeight = static_cast<float>((end - span.Last) / length);
    return span;
}

} // namespace

bool NeedsAreaAverage(const TRectF &sourceRect, const TRect &destRect)
{
    return IsBelowHalfSize(sourceRect.Width(), destRect.Width())
           || IsBelowHalfSize(sourceRect.Height(), destRect.Height());
}

TAreaAveraging::TAreaAveraging(const TPixelSource &source, std::ptrdiff_t rowBytes, const TRectF &sourceRect,
                               const TPixelTarget &target, const TRect &destRect)
    : FSource(source),
      FRowBytes(rowBytes),
      FDrawn(Intersect(destRect, {0, 0, target.Width, target.Height})),
      FDestTop(destRect.Top),
      FSourceTop(sourceRect.Top),
      FMy(double{sourceRect.Height()} / destRect.Height())
{
    // Leaves Columns() empty too, so Drawn() must be checked before a TAreaSampler is made, which
    // reads the first column.
    if (FDrawn.Empty() || source.Width <= 0 || source.Height <= 0 || !source.Bits) {
        FDrawn = {};
        return;
    }
    const double mx = double{sourceRect.Width()} / destRect.Width();
    FColumns.reserve(static_cast<std::size_t>(FDrawn.Width()));
    for (int x = FDrawn.Left; x < FDrawn.Right; ++x) {
        // Counted from the unclipped edge: with Left at -20 and mx 10, column 0 begins 200 source
        // pixels in.
        const double left = (double(x) - destRect.Left) * mx + sourceRect.Left;
        FColumns.push_back(CoveredSpan(left, left + mx, source.Width));
    }
}

TCoveredSpan TAreaAveraging::Rows(int y) const
{
    // Turns a distance from the top into bottom-up rows: with Height 100, FMy 4 and both tops 0,
    // output row 0 covers rows 96 to 99.
    const double bottom = FSource.Height - ((y - FDestTop) * FMy + FSourceTop);
    return CoveredSpan(bottom - FMy, bottom, FSource.Height);
}
