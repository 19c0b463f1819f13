/*
 * Runs the drawing of tools that take one click a point, and supplies their hit test, their record
 * format and the extended line. StartDrawing puts all points on the first position; each release
 * then fixes the point at FMeasuringStage and moves on to the next. After the last one the tool
 * leaves the drawing mode, and later releases go to TPointsTool. Subclasses take part through
 * UpdateLabelAfterChange, EndResult and LeastClickDistance.
 */
#include "measure/measuring_tools/clicked_tool.h"

#include "measure/measuring_tools/tool_records.h"
#include "platform/files/record_fields.h"

#include <algorithm>
#include <cmath>

void TClickedTool::StartDrawing(TPointF startPoint, TPoint mousePos)
{
    ThxCustomMeasuringTool::StartDrawing(startPoint, mousePos);
    FMouseProcessingProc = mmNewTool;
    FMeasuringStage = 0;
    // Gives the points that are not yet clicked a sensible place, so that PointsBox is not
    // stretched to unrelated coordinates during drawing.
    std::ranges::fill(FP, startPoint);
    for (ThxMeasuringCustomLabel &label : FLabels) {
        label.LabelPos = startPoint;
        label.LabelLinkAngle = laLeftBottom;
    }
}

void TClickedTool::MouseUp(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                           const TImageViewArea &area, TMouseUpResult &result)
{
    if (!Drawing()) {
        TPointsTool::MouseUp(sender, mouse, area, result);
        return;
    }
    const float distance = DistancePointF(PointToPointF(FSaveMousePos), PointToPointF(mouse.Pos));
    // The first release has no earlier click to be compared with. With the default least distance
    // of 0 this is never true, and points may coincide.
    if (FMeasuringStage > 0 && distance < LeastClickDistance()) {
        result = murNewToolRemove;
        return;
    }
    // Only now, since the distance above is measured from the previous click.
    FSaveMousePos = mouse.Pos;
    const TPointF point = CanvasToImage(mouse.Pos, area);
    FP[FMeasuringStage++] = point;
    if (FMeasuringStage < static_cast<int>(FP.size())) {
        // The next point starts where this one was put. In a four-point tool the third release
        // sets FP[2], copies it to FP[3] and reports index 3 to the label.
        FP[FMeasuringStage] = point;
        UpdateLabelAfterChange(tcDrawing, FMeasuringStage, {}, area);
        result = murNewToolInProcessing;
        return;
    }
    // The index is -1 because the change concerns the whole tool and not one point.
    UpdateLabelAfterChange(tcDrawn, -1, {}, area);
    FMeasuringStage = -1;
    FMouseProcessingProc = mmNone;
    MouseCaptured = false;
    result = EndResult();
}

TRectF TClickedTool::PointsBox() const
{
    // FP must not be empty, as minmax needs at least one element. Top is the smallest Y, since Y
    // grows downwards.
    const auto [left, right] = std::ranges::minmax(FP, {}, &TPointF::X);
    const auto [top, bottom] = std::ranges::minmax(FP, {}, &TPointF::Y);
    return {left.X, top.Y, right.X, bottom.Y};
}

bool TClickedTool::SurroundsPoint(TPointF point) const
{
    const TRectF box = PointsBox();
    return point.X >= box.Left && point.X <= box.Right && point.Y >= box.Top && point.Y <= box.Bottom;
}

bool TClickedTool::PointInTool(TPoint point, const TImageViewArea &area) const
{
    // The mouse is in canvas pixels and FP in image pixels, so the point is converted for the box
    // test.
    return TPointsTool::PointInTool(point, area)
           || std::ranges::any_of(FP, [&](TPointF p) { return PointNear(point, p, area); })
           || SurroundsPoint(CanvasToImage(point, area));
}

void TClickedTool::LoadFromStream(TByteStream &stream)
{
    // No count is stored: the tool's own number of points says how much to read, and changing it
    // would make existing records unreadable.
    Label().LoadFromStream(stream);
    for (TPointF &point : FP)
        point = ReadPoint(stream);
}

void TClickedTool::SaveToStream(TByteStream &stream) const
{
    FLabels.front().SaveToStream(stream);
    for (const TPointF point : FP)
        WriteValue<TPointF>(stream, point);
}

std::vector<TToolLine> ExtendedLine(TPointF a, TPointF b, const TMeasuringScale &scale)
{
    constexpr double extension = 20; // mm
    if (a == b)
        return {};
    // The Y difference is weighted by the pixel shape to get the direction in the patient, where
    // the 20 mm are measured.
    const double angle = std::atan2((double{b.Y} - a.Y) * (double{scale.My} / scale.Mx), double{b.X} - a.X);
    // Back to pixels on each axis, which keeps the ends on the line through a and b. At 0.2 mm a
    // pixel, a level line from X 100 to 300 becomes one from 0 to 400.
    const double x = extension * std::cos(angle) / scale.Mx, y = extension * std::sin(angle) / scale.My;
    return {{MakePointF(a.X - x, a.Y - y), MakePointF(b.X + x, b.Y + y)}};
}
