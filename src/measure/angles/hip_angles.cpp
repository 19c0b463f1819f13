/*
 * Places, updates and stores the labels of tools built from pairs of a base point and a point over
 * it, and works out the angles and heights they show. Changes arrive in UpdateLabelAfterChange,
 * which finds the label concerned and either shifts it with its point or hands it to
 * UpdateLabelLink. The number of labels also decides the record's layout: one label goes with
 * three points, two labels go with four.
 */
#include "measure/angles/hip_angles.h"

#include "measure/measuring_tools/tool_records.h"
#include "platform/files/record_fields.h"
#include "platform/text/locale_text.h"

TPointOverBase::TPointOverBase(int pointCount, int labelCount) : TClickedTool(pointCount, labelCount)
{
    for (ThxMeasuringCustomLabel &label : FLabels)
        label.FramedLikeTool = true;
}

// A label the user has moved keeps its place and is only linked anew. Any other is put diagonally
// beyond its point, seen from the base. With base (100, 100), point (140, 60) and zoom 1 the point
// lies right and above, so the label's left bottom corner goes to (145, 55).
void TPointOverBase::UpdateLabelLink(int label, const TImageViewArea &area)
{
    const TPointF point = FP[LabelPoint(label)], base = FP[LabelPoint(label) - 1];
    if (FLabels[label].Moved) {
        FLabels[label].RelinkLabel({&point, 1}, area);
        return;
    }
    // Y grows downwards, so a larger Y means below. Equal coordinates count as below and right,
    // which gives a label a corner even where both points coincide.
    const bool below = point.Y >= base.Y, right = point.X >= base.X;
    const TLabelLinkAngle corner =
        below ? (right ? laLeftTop : laRightTop) : (right ? laLeftBottom : laRightBottom);
    const auto away = static_cast<float>(5 / area.Zoom);
    FLabels[label].LabelLinkAngle = corner;
    FLabels[label].LabelPos = {point.X + (right ? away : -away), point.Y + (below ? away : -away)};
}

void TPointOverBase::UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                            const TImageViewArea &area)
{
    // Here index is the number of a label; in the branch for drawing and moved points it is the
    // number of a point.
    if (change == tcLabelMoved) {
        UpdateLabelLink(index, area);
    } else if (change == tcDrawn) {
        for (int label = 0; label < static_cast<int>(FLabels.size()); ++label)
            UpdateLabelLink(label, area);
    } else if (change == tcDrawing || change == tcPointMoved) {
        // Points 0 and 1 belong to label 0, points 2 and 3 to label 1. With a single label, point
        // 2 leads to label 1, which does not exist, so nothing is updated.
        const int label = index / 2;
        if (label >= static_cast<int>(FLabels.size()))
            return;
        // A label placed by the user follows its own point by the same shift. When only the base
        // moves it stays and is linked again.
        if (FLabels[label].Moved && index == LabelPoint(label))
            FLabels[label].Convert(ShiftMapping(delta));
        else
            UpdateLabelLink(label, area);
    }
}

void TPointOverBase::ReadLabel(TByteStream &stream, int label)
{
    FLabels[label].LabelPos = ReadPoint(stream);
    FLabels[label].LabelZoom = ReadFinite(stream);
    // The byte is checked and then dropped, since LabelPoint() gives the same number from the
    // label's index; WriteLabel still writes it to keep the layout.
    if (ReadValue<std::uint8_t>(stream) > 3) // the linked point, always the same one
        RaiseDamagedTool();
    FLabels[label].LabelLinkAngle = ReadLabelCorner(stream);
    FLabels[label].Moved = ReadValue<std::uint8_t>(stream);
}

void TPointOverBase::WriteLabel(TByteStream &stream, int label) const
{
    WriteValue<TPointF>(stream, FLabels[label].LabelPos);
    WriteValue<float>(stream, FLabels[label].LabelZoom);
    WriteValue<std::uint8_t>(stream, static_cast<std::uint8_t>(LabelPoint(label)));
    WriteValue<TLabelLinkAngle>(stream, FLabels[label].LabelLinkAngle);
    WriteValue<std::uint8_t>(stream, FLabels[label].Moved);
}

// Three points, their label, then what the second hip adds.
void TPointOverBase::LoadFromStream(TByteStream &stream)
{
    for (int i = 0; i < 3; ++i)
        FP[i] = ReadPoint(stream);
    ReadLabel(stream, 0);
    // The fourth point follows the first label, so the points can't be read in one loop.
    if (FLabels.size() > 1) {
        FP[3] = ReadPoint(stream);
        ReadLabel(stream, 1);
    }
}

void TPointOverBase::SaveToStream(TByteStream &stream) const
{
    for (int i = 0; i < 3; ++i)
        WriteValue<TPointF>(stream, FP[i]);
    WriteLabel(stream, 0);
    if (FLabels.size() > 1) {
        WriteValue<TPointF>(stream, FP[3]);
        WriteLabel(stream, 1);
    }
}

QStringList ThxMeasuringFootOLD::GetLabelText(int, const TMeasuringScale &scale)
{
    // The foot of the perpendicular from the apex FP[1] to the base FP[0] FP[2]; the pixel aspect
    // matters because a right angle in pixels is not one in millimetres when the spacing differs.
    const TPointF foot = PointProjectionOnLine(FP[0], FP[2], FP[1], PixelAspect());
    // Without a base the height is that over the point itself.
    const float height = MeasuredLength(FP[1], FP[0] == FP[2] ? FP[0] : foot, scale);
    return {FloatToStrFixed(height, 4, 0) + MeasureUnitCaption(),
            FloatToStrFixed(AngleBetweenSegments(FP[0], FP[1], FP[2], FP[1], PixelAspect()), 4, 0) + "°"};
}

std::vector<TToolLine> ThxMeasuringFootOLD::Lines(int pointCount, const TMeasuringScale &) const
{
    if (pointCount < 3)
        return {{FP[0], FP[1]}};
    return {{FP[0], FP[1]},
            {FP[1], FP[2]},
            {FP[2], FP[0]},
            {FP[1], PointProjectionOnLine(FP[0], FP[2], FP[1], PixelAspect())}};
}

bool ThxMeasuringFootOLD::SurroundsPoint(TPointF point) const
{
    // Tells by the sign of the cross product on which side of the line a b the point lies. It is
    // inside the triangle when all three sides agree, whichever way round the points were clicked.
    // For (0, 0), (10, 0), (0, 10) and the point (2, 2) the products are 20, 60 and 20.
    const auto side = [point](TPointF a, TPointF b) {
        return (double{b.X} - a.X) * (double{point.Y} - a.Y) - (double{b.Y} - a.Y) * (double{point.X} - a.X)
               > 0;
    };
    const bool first = side(FP[0], FP[1]);
    return first == side(FP[1], FP[2]) && first == side(FP[2], FP[0]);
}

QStringList TAcetabularAngle::GetLabelText(int label, const TMeasuringScale &)
{
    // The base is taken from the other hip towards this one, so its direction runs on past the
    // hip, like the extended line that Lines() draws.
    const double angle = label == 0 ? AngleBetweenSegments(FP[0], FP[1], FP[2], FP[0], PixelAspect())
                                    : AngleBetweenSegments(FP[2], FP[3], FP[0], FP[2], PixelAspect());
    return {FloatToStrFixed(angle, 4, 0) + "°"};
}

std::vector<TToolLine> TAcetabularAngle::Lines(int pointCount, const TMeasuringScale &) const
{
    std::vector<TToolLine> lines;
    if (pointCount > 1)
        lines.push_back({FP[0], FP[1]});
    if (pointCount > 2) {
        // The base line reaches beyond each hip by the length of its roof line.
        const double roof1 = Line2DDistance(FP[0], FP[1]);
        // Until the fourth point exists, the first roof line's length serves for both ends.
        const double roof2 = pointCount > 3 ? Line2DDistance(FP[2], FP[3]) : roof1;
        lines.push_back({ExtendLinePoint(FP[2], FP[0], roof1), ExtendLinePoint(FP[0], FP[2], roof2)});
    }
    if (pointCount > 3)
        lines.push_back({FP[2], FP[3]});
    return lines;
}
