/*
 * Works out, before a row is drawn, where the output pixels read. The constructor clips the
 * destination to the target, notes a source position for each drawn column and cuts the columns
 * into runs that fit one line buffer. Row does the same sum for a single row on request. FillRuns
 * measures by the column table, so the table has to be complete first.
 */
#include "image_model/geometry/resampling.h"

#include "platform/rounding.h"

namespace {

// Positions outside the source read its edge.
TSourcePosition SplitPosition(double position, int size)
{
    // With size 10, position 10.7 gives pixel 9 and fraction 1.7 x 127, cut to 127; position -0.5
    // gives pixel 0 and fraction 0.
    const int pixel = std::clamp(TruncTo<int>(position), 0, size - 1);
    return {pixel, std::clamp(RoundTo<int>((position - pixel) * WeightSteps), 0, WeightSteps)};
}

double SourcePerDest(double source, double dest)
{
    return dest == 0 ? 1.0 : source / dest;
}

} // namespace

TResampling::TResampling(const TPixelSource &source, std::ptrdiff_t rowBytes, int samplesPerPixel,
                         const TWeightTable &weights, const TRectF &sourceRect, const TPixelTarget &target,
                         const TRect &destRect)
    : FSource(source),
      FRowBytes(rowBytes),
      FWeights(weights),
      FDrawn(Intersect(destRect, {0, 0, target.Width, target.Height})),
      FDestTop(destRect.Top),
      FSourceTop(sourceRect.Top),
      FMy(SourcePerDest(double{sourceRect.Bottom} - sourceRect.Top, double(destRect.Bottom) - destRect.Top))
{
    if (FDrawn.Empty() || source.Width <= 0 || source.Height <= 0 || !source.Bits) {
        // Runs and columns stay empty too, so the drawing loops have nothing to do.
        FDrawn = {};
        return;
    }
    const double mx =
        SourcePerDest(double{sourceRect.Right} - sourceRect.Left, double(destRect.Right) - destRect.Left);
    FColumns.reserve(FDrawn.Width());
    // Counted from destRect.Left, not from the clipped edge, or clipping would shift the picture.
    for (int x = FDrawn.Left; x < FDrawn.Right; ++x)
        FColumns.push_back(SplitPosition((double(x) - destRect.Left) * mx + sourceRect.Left, source.Width));
    FillRuns(samplesPerPixel);
}

void TResampling::FillRuns(int samplesPerPixel)
{
    const int widest = MaxLineSamples / samplesPerPixel;
    for (int x = FDrawn.Left; x < FDrawn.Right;) {
        TRun run{x, x, 0, 0};
        int low = Column(x).Pixel, high = low;
        for (; run.End < FDrawn.Right; ++run.End) {
            const int pixel = Column(run.End).Pixel;
            // The weights reach one pixel before and two after, hence the 4. With three samples
            // widest is 682; a first column needs just 4, so each run advances x.
            if (std::max(high, pixel) - std::min(low, pixel) + 4 > widest)
                break;
            low = std::min(low, pixel);
            high = std::max(high, pixel);
        }
        run.SourceLeft = low - 1;
        run.SourceWidth = high - low + 4;
        FRuns.push_back(run);
        x = run.End;
    }
}

TSourcePosition TResampling::Row(int y) const
{
    const double position = (y - FDestTop) * FMy + FSourceTop;
    // In bottom-up storage, position 0 of 100 rows is row 99.
    return SplitPosition(FSource.Format == hpfYUY2 ? position : FSource.Height - 1 - position,
                         FSource.Height);
}
