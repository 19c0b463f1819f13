/*
 * Computes ratios of lengths drawn on an image and finds places for their labels. The segment
 * tools pair their points into separate lines and divide one length, or a sum of lengths, by
 * another; TCardioToracIndex measures perpendiculars to a midline instead. The ratio is worked out
 * from FP whenever the text is asked for, so an edit leaves no stale number behind. Label
 * positions are stored, and UpdateLabelAfterChange has to set them.
 */
#include "measure/indices/indices.h"

#include "platform/text/locale_text.h"

#include <numbers>

std::vector<TToolLine> TSegmentsIndex::Lines(int pointCount, const TMeasuringScale &) const
{
    std::vector<TToolLine> lines;
    // A point without a partner gets no line: with 3 points only FP[0] to FP[1] is returned.
    for (int i = 1; i < pointCount; i += 2)
        lines.push_back({FP[i - 1], FP[i]});
    return lines;
}

double TSegmentsIndex::Length(int segment) const
{
    return Line2DDistance(FP[2 * segment], FP[2 * segment + 1], PixelAspect());
}

QString TCardioTimicoToracIndex::RatioText(const QString &name, double divisor) const
{
    // Two coinciding ends make the divisor 0, and the text then says that the index is undefined
    // instead of dividing.
    return divisor > 0 ? name + "=" + FloatToStrShort(Length(0) / divisor, 2) : name + " не определен";
}

void TCardioTimicoToracIndex::UpdateLabelAfterChange(TToolChange change, int index, TPointF,
                                                     const TImageViewArea &)
{
    // Index 3 is the last of the four points. The label sits in the centre of the box while that
    // point is being placed and once more at the end; later point moves leave it alone here.
    if (change != tcDrawn && (change != tcDrawing || index != 3))
        return;
    const TRectF box = PointsBox();
    Label().LabelPos = MiddlePointF({box.Left, box.Top}, {box.Right, box.Bottom});
}

QString TMetaCarpIndex::GetIndexText() const
{
    double lengths = 0, widths = 0;
    for (int bone = 0; bone < 4; ++bone) {
        // A bone takes two segments, length then width, so the order of the clicks matters. The
        // sums are divided, not the single bones: lengths 60, 62, 58, 60 and widths 8, 7, 7, 8
        // give 240 / 30 = 8.
        lengths += Length(2 * bone);
        widths += Length(2 * bone + 1);
    }
    return widths > 0 ? "МКИ=" + FloatToStrShort(lengths / widths, 1) : "МКИ не определен";
}

void TMetaCarpIndex::UpdateLabelAfterChange(TToolChange change, int, TPointF, const TImageViewArea &area)
{
    const TRectF box = PointsBox();
    if (change == tcDrawn)
        Label().PlaceAt({box.Left, box.Top}, laLeftBottom, std::numbers::pi / 4, 10, area);
}

QString TBarnettNordenIndex::GetIndexText() const
{
    const double width = Length(2);
    // Layers of 4 and 5 in a bone 18 wide give 9 / 18 = 0.5.
    return width > 0 ? "Индекс Барнетт-Норден=" + FloatToStrShort((Length(0) + Length(1)) / width, 2)
                     : "Индекс Барнетт-Норден не определен";
}

void TBarnettNordenIndex::UpdateLabelAfterChange(TToolChange change, int, TPointF, const TImageViewArea &)
{
    const TRectF box = PointsBox();
    // The label goes above the box by about 0.354 of the first length, so a length of 40 lifts it
    // by about 14.
    if (change == tcDrawn)
        Label().LabelPos = MakePointF(box.Left, box.Top - std::numbers::sqrt2 / 2 * Length(0) / 2);
}

QStringList TCardioToracIndex::GetLabelText(int, const TMeasuringScale &)
{
    const double chest = Line2DDistance(FP[4], FP[5], PixelAspect());
    // With both midline points in one place there is no direction to drop a perpendicular on, so
    // this is tested before MidlineFoot is used.
    if (!(chest > 0) || FP[0] == FP[1])
        return {"КТИ не определен"};
    // Perpendiculars of 50 and 90 with a chest of 280 give 140 / 280 = 0.5.
    const double heart = Line2DDistance(FP[2], MidlineFoot(2), PixelAspect())
                         + Line2DDistance(FP[3], MidlineFoot(3), PixelAspect());
    return {"КТИ=" + FloatToStrShort(heart / chest, 2)};
}

std::vector<TToolLine> TCardioToracIndex::Lines(int pointCount, const TMeasuringScale &scale) const
{
    std::vector<TToolLine> lines;
    if (pointCount > 1)
        lines = ExtendedLine(FP[0], FP[1], scale);
    // The perpendiculars need the midline, which is there by now because its two points come
    // first.
    for (const int heart : {2, 3})
        if (pointCount > heart)
            lines.push_back({FP[heart], MidlineFoot(heart)});
    if (pointCount > 5)
        lines.push_back({FP[4], FP[5]});
    return lines;
}

std::vector<TToolLine> TCardioToracIndex::HitLines() const
{
    // The midline counts here only between its two points, without the extension that Lines draws.
    return {{FP[0], FP[1]}, {FP[2], MidlineFoot(2)}, {FP[3], MidlineFoot(3)}, {FP[4], FP[5]}};
}

TPointF *TCardioToracIndex::GetPointForMove(int index)
{
    // Has to be saved before the caller changes the point; afterwards the old foot can no longer
    // be worked out.
    FFootBefore = MidlineFoot(2);
    return TClickedTool::GetPointForMove(index);
}

void TCardioToracIndex::UpdateLabelAfterChange(TToolChange change, int index, TPointF, const TImageViewArea &)
{
    const TPointF foot = MidlineFoot(2);
    if (change == tcDrawing && index == 5) {
        // A fifth of the first perpendicular, to the right and up: with P3 50 pixels from its foot
        // the label stands 10 pixels off on both axes.
        const float away = DistancePointF(FP[2], foot) / 5;
        Label().LabelPos = {foot.X + away, foot.Y - away};
    } else if (change == tcPointMoved && index <= 2) {
        // Only P1, P2 and P3 can shift this foot. The label moves by the same amount and so keeps
        // the offset the user may have given it.
        Label().Convert(ShiftMapping({foot.X - FFootBefore.X, foot.Y - FFootBefore.Y}));
    }
}
