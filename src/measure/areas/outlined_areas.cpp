/*
 * Gives the rectangle, the polygon and the freehand outline their pixels, measures, hit tests and
 * label places. The rectangle stores two opposite corners and derives the other two, so a dragged
 * corner is first changed in a copy and then written back. The polygon fills FP to its full size
 * when drawing starts and cuts it to the placed points at the end, while the freehand form lets it
 * grow with the mouse. Freehand drawing ends through the polygon's own tcDrawn step.
 */
#include "measure/areas/outlined_areas.h"

#include "measure/measuring_tools/tool_canvas.h"
#include "measure/measuring_tools/tool_records.h"
#include "platform/files/record_fields.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cmath>

// Corners 0 and 1 are the stored ones, 2 and 3 the derived ones; flipping the lowest bit of an
// index gives the corner diagonally opposite. With FP (10, 20) and (50, 40), corner 2 is (50, 20)
// and corner 3 is (10, 40).
ThxAreaRectAngle::TCorners ThxAreaRectAngle::Corners() const
{
    return {FP[0], FP[1], TPointF{FP[1].X, FP[0].Y}, TPointF{FP[0].X, FP[1].Y}};
}

double ThxAreaRectAngle::WidthMM() const
{
    return LengthMM(FP[0], {FP[1].X, FP[0].Y});
}

double ThxAreaRectAngle::HeightMM() const
{
    return LengthMM(FP[0], {FP[0].X, FP[1].Y});
}

QSizeF ThxAreaRectAngle::Extent() const
{
    return {std::abs(double{FP[1].X} - FP[0].X), std::abs(double{FP[1].Y} - FP[0].Y)};
}

// The pixels whose middles lie inside; of those on an edge the place is not exact.
void ThxAreaRectAngle::ForEachSpan(const TRect &clip, const TSpanVisitor &visit) const
{
    // Pixel middles have whole coordinates. Edges at 2.3 and 5.0 give first 3 and last 5, so the
    // span runs from 3 up to but not including 6. The small tolerance keeps a middle on the edge
    // inside despite rounding.
    const auto first = [](float a, float b) { return RoundTo(std::ceil(std::min(a, b) - 1e-3)); };
    const auto last = [](float a, float b) { return RoundTo(std::floor(std::max(a, b) + 1e-3)); };
    const TRect inside = Intersect({first(FP[0].X, FP[1].X), first(FP[0].Y, FP[1].Y),
                                    last(FP[0].X, FP[1].X) + 1, last(FP[0].Y, FP[1].Y) + 1},
                                   clip);
    for (int y = inside.Top; y < inside.Bottom && inside.Left < inside.Right; ++y)
        visit({y, inside.Left, inside.Right});
}

double ThxAreaRectAngle::CalcPerimeter() const
{
    return 2 * (WidthMM() + HeightMM()) / 10;
}

double ThxAreaRectAngle::CalcArea(std::int64_t) const
{
    // From the exact sides, so the area changes smoothly instead of in whole pixels.
    return WidthMM() * HeightMM() / 100;
}

double ThxAreaRectAngle::Volume()
{
    // Cubic millimetres to cubic centimetres: 20 by 30 by 20 mm gives 12.
    return WidthMM() * HeightMM() * Depth() / 1000;
}

void ThxAreaRectAngle::DrawLines(const TToolCanvas &canvas, int, const TMeasuringScale &) const
{
    const TCorners c = Corners();
    // This order goes round the rectangle; 0, 1, 2, 3 would draw a diagonal.
    canvas.Polyline(TCorners{c[0], c[2], c[1], c[3]}, true);
}

std::vector<TPointF> ThxAreaRectAngle::MarkedPoints(int) const
{
    const TCorners corners = Corners();
    return {corners.begin(), corners.end()};
}

std::optional<TPointF> ThxAreaRectAngle::LabelLinkPoint(int) const
{
    return Corners()[std::clamp(FLabelLinkPointIndex, 0, 3)];
}

TPointF *ThxAreaRectAngle::GetPointForMove(int index)
{
    // The caller gets a point in this copy, because corners 2 and 3 are not stored.
    // UpdateLabelAfterChange carries the change over to FP, so this has to run before tcPointMoved
    // arrives.
    FGrabbed = Corners();
    return index >= 0 && index < static_cast<int>(FGrabbed.size()) ? &FGrabbed[index] : nullptr;
}

bool ThxAreaRectAngle::PointInTool(TPoint point, const TImageViewArea &area) const
{
    if (TCustomArea::PointInTool(point, area))
        return true;
    // The whole inside can be grabbed, and a margin of 5 screen pixels around it: 2.5 image pixels
    // at zoom 2.
    const double reach = 5 / area.Zoom;
    const TPointF p = CanvasToImage(point, area);
    const auto between = [reach](double value, double a, double b) {
        return value >= std::min(a, b) - reach && value <= std::max(a, b) + reach;
    };
    return between(p.X, FP[0].X, FP[1].X) && between(p.Y, FP[0].Y, FP[1].Y);
}

void ThxAreaRectAngle::UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                              const TImageViewArea &area)
{
    if (change == tcLabelMoved) {
        FLabelLinkPointIndex = Label().RelinkLabel(Corners(), area);
        return;
    }
    if (change == tcPointMoved) {
        // Each corner shares its column with one stored point and its row with the other.
        const TPointF corner = FGrabbed[index];
        // Dragging corner 2 sets the X of FP[1] and the Y of FP[0]; corner 3 does the reverse.
        FP[index == 0 || index == 3 ? 0 : 1].X = corner.X;
        FP[index == 0 || index == 2 ? 0 : 1].Y = corner.Y;
        MoveLabelWithPoint(index, delta);
    }
    // A label still in its automatic place is set again from the linked corner and the one
    // diagonally opposite: 0 pairs with 1, 2 with 3.
    if (change != tcToolMoved && !Label().Moved)
        PlaceLabelOpposite(Corners()[std::clamp(FLabelLinkPointIndex, 0, 3) ^ 1], area);
}

void ThxAreaPoligon::StartDrawing(TPointF startPoint, TPoint mousePos)
{
    TCustomArea::StartDrawing(startPoint, mousePos);
    // Gives all points a valid place while drawing; those not reached are cut off at tcDrawn.
    FP.assign(MaxPoints, startPoint);
    FLabelLinkPointIndex = -1;
}

void ThxAreaPoligon::ForEachSpan(const TRect &clip, const TSpanVisitor &visit) const
{
    std::vector<QPointF> outline;
    for (const TPointF point : FP)
        outline.emplace_back(point.X, point.Y);
    std::ranges::for_each(PixelsInOutline(outline, clip), visit);
}

QSizeF ThxAreaPoligon::Extent() const
{
    // Needs at least one point, as does CalcPerimeter; Size() returns early for an empty outline.
    const auto [left, right] = std::ranges::minmax(FP, {}, &TPointF::X);
    const auto [top, bottom] = std::ranges::minmax(FP, {}, &TPointF::Y);
    return {double{right.X} - left.X, double{bottom.Y} - top.Y};
}

double ThxAreaPoligon::CalcPerimeter() const
{
    // Begins with the side that closes the outline, which the loop does not cover.
    double length = LengthMM(FP.back(), FP.front());
    for (std::size_t i = 1; i < FP.size(); ++i)
        length += LengthMM(FP[i - 1], FP[i]);
    return length / 10;
}

double ThxAreaPoligon::Volume()
{
    // Depth is in millimetres and the area in square centimetres: 20 mm times 6 cm2 gives 12 cm3.
    return Depth() * Area() / 10;
}

void ThxAreaPoligon::DrawLines(const TToolCanvas &canvas, int pointCount, const TMeasuringScale &) const
{
    canvas.Polyline({FP.data(), static_cast<std::size_t>(pointCount)}, !Drawing());
}

bool ThxAreaPoligon::PointInTool(TPoint point, const TImageViewArea &area) const
{
    if (TCustomArea::PointInTool(point, area))
        return true;
    if (Drawing())
        return false;
    std::vector<TPoint> outline;
    // Converted to the screen, because the mouse position is given there.
    for (const TPointF p : FP)
        outline.push_back(PointFToPoint(ImageToCanvasPoint(p, area, static_cast<float>(area.Zoom))));
    return PointInPolygon(outline, point)
           || std::ranges::any_of(FP, [&](TPointF p) { return PointNear(point, p, area); });
}

void ThxAreaPoligon::PlaceLabelAtTop(const TImageViewArea &area)
{
    // The smallest Y wins, and of equal ones the largest X: from (10, 5), (30, 5) and (20, 9) it
    // takes (30, 5).
    const auto top =
        std::ranges::min_element(FP, [](TPointF a, TPointF b) { return a.Y != b.Y ? a.Y < b.Y : a.X > b.X; });
    FLabelLinkPointIndex = static_cast<int>(top - FP.begin());
    PlaceLabelBeside(*top, area);
}

void ThxAreaPoligon::UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                            const TImageViewArea &area)
{
    switch (change) {
    case tcDrawn:
        // The index is that of the last placed point, so index 4 keeps five points. The minimum
        // keeps the outline from growing.
        FP.resize(std::min<std::size_t>(index + 1, FP.size()));
        PlaceLabelAtTop(area);
        break;
    case tcPointMoved:
        MoveLabelWithPoint(index, delta);
        // Moving a corner can make another one the highest, so the place is looked for anew.
        if (!Label().Moved)
            PlaceLabelAtTop(area);
        break;
    case tcLabelMoved:
        FLabelLinkPointIndex = Label().RelinkLabel(FP, area);
        break;
    case tcDrawing:
    case tcToolMoved:
        break;
    }
}

void ThxAreaPoligon::LoadFromStream(TByteStream &stream)
{
    // FP must have its size before the base class loads the rest; SaveToStream writes the count
    // first for that reason.
    FP.resize(ReadItemCount(stream, sizeof(TPointF)));
    TCustomArea::LoadFromStream(stream);
}

void ThxAreaPoligon::SaveToStream(TByteStream &stream) const
{
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(FP.size()));
    TCustomArea::SaveToStream(stream);
}

void ThxAreaFreeForm::StartDrawing(TPointF startPoint, TPoint mousePos)
{
    ThxAreaPoligon::StartDrawing(startPoint, mousePos);
    // Replaces the polygon's full set of points by the first one, as MouseMove appends the others.
    // The stage is the index of the last point from here on.
    FP.assign(1, startPoint);
    FMeasuringStage = 0;
}

void ThxAreaFreeForm::MouseMove(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                                const TImageViewArea &area)
{
    if (!Drawing()) {
        ThxAreaPoligon::MouseMove(sender, mouse, area);
        return;
    }
    const TPointF point = CanvasToImage(mouse.Pos, area);
    // Movement that stays on the same image point adds nothing.
    if (point == FP.back())
        return;
    FP.push_back(point);
    ++FMeasuringStage;
}

void ThxAreaFreeForm::MouseUp(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                              const TImageViewArea &area, TMouseUpResult &result)
{
    if (!Drawing()) {
        ThxAreaPoligon::MouseUp(sender, mouse, area, result);
        return;
    }
    constexpr std::size_t fewestPoints = 4;
    result = FP.size() < fewestPoints ? murNewToolRemove : murNewToolEndProcMSReset;
    // The stage is the last index, so the cut at tcDrawn keeps all points: after 100 of them it is
    // 99.
    UpdateLabelAfterChange(tcDrawn, FMeasuringStage, {}, area);
    EndDrawing();
}

std::vector<TPointF> ThxAreaFreeForm::MarkedPoints(int pointCount) const
{
    // Marks only the point the label is linked to, and none while the index is -1 or beyond the
    // drawn points.
    const bool linked = FLabelLinkPointIndex >= 0 && FLabelLinkPointIndex < pointCount;
    return linked ? std::vector{FP[FLabelLinkPointIndex]} : std::vector<TPointF>();
}

void TOldFreeForm::LoadFromStream(TByteStream &stream)
{
    // This record has the label first and the link index last, so the loading of the newer forms
    // can't be used.
    Label().LoadFromStream(stream);
    ReadValue<std::uint8_t>(stream); // belonged to a volume, which is not stored
    FP.resize(ReadItemCount(stream, sizeof(TPointF)));
    for (TPointF &point : FP)
        point = ReadPoint(stream);
    FLabelLinkPointIndex = ReadValue<std::int32_t>(stream);
}
