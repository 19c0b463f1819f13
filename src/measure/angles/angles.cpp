/*
 * Measures and draws angle tools from the points in FP: an angle at a vertex, angles between two
 * separate lines, a perpendicular from a point to a line, and a triangle with its height. Lines
 * returns only what the points placed so far allow, so it also works during drawing.
 * UpdateLabelAfterChange answers each kind of change by placing the label anew, shifting it or
 * linking it again. In TDoubleAngle, the joining line that Lines returns depends on the indices
 * last set there.
 */
#include "measure/angles/angles.h"

#include "measure/measuring_tools/tool_canvas.h"
#include "platform/text/locale_text.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>

namespace {

// From 0 to a full turn.
double ArmDirection(TPointF vertex, TPointF end)
{
    // atan2 gives -pi to pi; adding a full turn to negative angles lets two directions be compared
    // by size.
    const double angle = std::atan2(double{end.Y} - vertex.Y, double{end.X} - vertex.X);
    return angle < 0 ? angle + 2 * std::numbers::pi : angle;
}

} // namespace

double TSimpleAngle::GetAngle() const
{
    // Both segments end in FP[1], the vertex.
    return AngleBetweenSegments(FP[0], FP[1], FP[2], FP[1], PixelAspect());
}

QStringList TSimpleAngle::GetLabelText(int, const TMeasuringScale &)
{
    return {FloatToStrFixed(GetAngle(), 3, 1) + "°"};
}

std::vector<TToolLine> TSimpleAngle::Lines(int pointCount, const TMeasuringScale &) const
{
    std::vector<TToolLine> lines = {{FP[0], FP[1]}};
    if (pointCount > 2)
        lines.push_back({FP[1], FP[2]});
    return lines;
}

void TSimpleAngle::PlaceLabelOutside(TPointF vertex, TPointF end1, TPointF end2, const TImageViewArea &area)
{
    // The braces matter: minmax over a list returns copies, while its two-argument form would
    // return references to temporaries that are gone after this line.
    const auto [low, high] = std::minmax({ArmDirection(vertex, end1), ArmDirection(vertex, end2)});
    double bisector = low + (high - low) / 2;
    // The mean of two directions can point into the larger of the two angles. Arms at 10 and 350
    // degrees have the mean 180; half a turn less gives 0, the middle of the 20 degrees between
    // them.
    if (high - low > std::numbers::pi)
        bisector -= std::numbers::pi;
    Label().PlaceLabel(vertex, bisector, ToolLabelDistanceCanvasDef(), area);
}

void TSimpleAngle::UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                          const TImageViewArea &area)
{
    switch (change) {
    case tcDrawn:
        FLabelLinkPointIndex = 1;
        PlaceLabelBeside(FP[1], area);
        break;
    case tcPointMoved:
        MoveLabelWithPoint(index, delta);
        if (!Label().Moved)
            PlaceLabelOutside(FP[1], FP[0], FP[2], area);
        break;
    case tcDrawing:
        PlaceLabelOutside(FP[1], FP[0], FP[2], area);
        break;
    case tcLabelMoved:
        Label().RelinkLabel({&FP[1], 1}, area);
        break;
    case tcToolMoved:
        break;
    }
}

double TDoubleAngle::GetAngle() const
{
    return AngleBetweenSegments(FP[0], FP[1], FP[2], FP[3], PixelAspect());
}

std::vector<TToolLine> TDoubleAngle::Lines(int pointCount, const TMeasuringScale &) const
{
    if (pointCount < 4)
        return {{FP[0], FP[1]}};
    // The third line joins the ends chosen by FindNearestEnds. Clamping keeps the link index
    // within the four points.
    return {{FP[0], FP[1]},
            {FP[2], FP[3]},
            {FP[std::clamp(FLabelLinkPointIndex, 0, 3)], FP[FAngleLinkPointIndex], true}};
}

void TDoubleAngle::FindNearestEnds()
{
    // Each pair takes one end from each line; on a tie the earlier pair wins.
    constexpr std::array<std::pair<int, int>, 4> pairs = {{{0, 2}, {0, 3}, {1, 2}, {1, 3}}};
    auto [link, facing] = *std::ranges::min_element(
        pairs, {}, [this](const auto &pair) { return DistancePointF(FP[pair.first], FP[pair.second]); });
    // Of the two ends, the label is linked to the one with the smaller Y.
    if (FP[link].Y > FP[facing].Y)
        std::swap(link, facing);
    FLabelLinkPointIndex = link;
    FAngleLinkPointIndex = facing;
}

void TDoubleAngle::PlaceLabel(const TImageViewArea &area)
{
    FindNearestEnds();
    const int link = FLabelLinkPointIndex;
    // link ^ 1 is the other end of the same line: 0 and 1 swap, as do 2 and 3. The arms thus run
    // along that line and across to the facing end.
    PlaceLabelOutside(FP[link], FP[link ^ 1], FP[FAngleLinkPointIndex], area);
}

void TDoubleAngle::UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                          const TImageViewArea &area)
{
    if (change == tcDrawing && FMeasuringStage == 3) {
        PlaceLabel(area);
    } else if (change == tcPointMoved && !Label().Moved) {
        PlaceLabel(area);
    } else if (change == tcPointMoved) {
        // FindNearestEnds overwrites the index, so the old link is read first. If the link jumps
        // from a point at (10, 10) to one at (40, 15), the label shifts by (30, 5); if it stays,
        // the label follows the moved point.
        const int before = FLabelLinkPointIndex;
        const TPointF old = FP[std::clamp(before, 0, 3)];
        FindNearestEnds();
        const TPointF link = FP[FLabelLinkPointIndex];
        if (FLabelLinkPointIndex != before)
            Label().Convert(ShiftMapping({link.X - old.X, link.Y - old.Y}));
        else
            MoveLabelWithPoint(index, delta);
    } else if (change == tcLabelMoved) {
        const std::array ends = {FP[std::clamp(FLabelLinkPointIndex, 0, 3)], FP[FAngleLinkPointIndex]};
        // Result 1 means the second of the ends, the facing one, so the two indices change roles.
        if (Label().RelinkLabel(ends, area) == 1)
            std::swap(FLabelLinkPointIndex, FAngleLinkPointIndex);
    }
}

double TCobAngle::GetAngle() const
{
    const double angle = TDoubleAngle::GetAngle();
    // The order in which a line's ends were set must not matter, so 130 degrees counts as 50.
    return angle <= 90 ? angle : 180 - angle;
}

TCobAngle::TConstruction TCobAngle::Construction() const
{
    TConstruction c;
    // Each step needs the points found before it, so the order is fixed. For the lines (0, 0)-(10,
    // 0) and (0, 10)-(10, 20) with square pixels, PC11 is (5, 0), PC12 is (5, 15), Center is (5,
    // 7.5) and PC21 is (1.25, 11.25).
    c.PC11 = MiddlePointF(FP[0], FP[1]);
    const TPointF beside = ShiftPointPerpendicular(FP[0], FP[1], c.PC11, 50, PixelAspect());
    // Without an intersection the perpendicular shrinks to a point, so the later steps still have
    // coordinates to work with.
    if (!LinesIntersection(c.PC11, beside, FP[2], FP[3], c.PC12))
        c.PC12 = c.PC11;
    c.Center = MiddlePointF(c.PC11, c.PC12);
    c.PC21 = PointProjectionOnLine(FP[2], FP[3], c.Center, PixelAspect());
    if (!LinesIntersection(FP[0], FP[1], c.PC21, c.Center, c.PC22))
        c.PC22 = c.PC21;
    return c;
}

std::vector<TToolLine> TCobAngle::Lines(int pointCount, const TMeasuringScale &) const
{
    if (pointCount < 4)
        return {{FP[0], FP[1]}};
    const TConstruction c = Construction();
    return {{FP[0], FP[1]}, {FP[2], FP[3]}, {c.PC11, c.PC12}, {c.PC21, c.PC22}};
}

void TCobAngle::DrawPoints(const TToolCanvas &canvas, int pointCount) const
{
    TDoubleAngle::DrawPoints(canvas, pointCount);
    if (pointCount < 4)
        return;
    const TConstruction c = Construction();
    canvas.SquareMark(c.PC11);
    canvas.SquareMark(c.PC21);
    canvas.Mark(c.Center);
}

bool TCobAngle::PointInTool(TPoint point, const TImageViewArea &area) const
{
    return TDoubleAngle::PointInTool(point, area) || PointNear(point, Construction().Center, area);
}

TPointF *TCobAngle::GetPointForMove(int index)
{
    // Keeps the centre from before the move, for UpdateLabelAfterChange to measure from. The
    // centre is computed and not one of FP, so the caller gets this copy, and changing it moves no
    // point by itself.
    FGrabbedCenter = Construction().Center;
    return index == CenterIndex ? &FGrabbedCenter : TDoubleAngle::GetPointForMove(index);
}

void TCobAngle::PlaceLabelAtCenter(const TImageViewArea &area)
{
    FLabelLinkPointIndex = CenterIndex;
    PlaceLabelBeside(Construction().Center, area);
}

void TCobAngle::UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                       const TImageViewArea &area)
{
    // Tested first, because dragging the centre moves all points by delta instead of reshaping the
    // tool.
    if (change == tcPointMoved && index == CenterIndex) {
        MovePoints(delta);
    } else if (change == tcPointMoved && Label().Moved) {
        // The label follows the centre, not the dragged point. GetPointForMove must have run
        // before the move, or the shift is measured from an outdated centre.
        const TPointF center = Construction().Center;
        Label().Convert(ShiftMapping({center.X - FGrabbedCenter.X, center.Y - FGrabbedCenter.Y}));
    } else if (change == tcPointMoved || (change == tcDrawing && FMeasuringStage == 3)) {
        PlaceLabelAtCenter(area);
    } else if (change == tcLabelMoved) {
        const TPointF center = Construction().Center;
        Label().RelinkLabel({&center, 1}, area);
    }
}

std::vector<TToolLine> ThxAngle90::Lines(int pointCount, const TMeasuringScale &) const
{
    std::vector<TToolLine> lines = {{FP[0], FP[1]}};
    // Runs from the foot of the perpendicular on the first line to FP[2].
    if (pointCount > 2)
        lines.push_back({PointProjectionOnLine(FP[0], FP[1], FP[2], PixelAspect()), FP[2]});
    return lines;
}

void ThxAngle90::DrawPoints(const TToolCanvas &canvas, int pointCount) const
{
    ThxCustomMeasuringMultiLine::DrawPoints(canvas, pointCount);
    if (pointCount > 2)
        canvas.SquareMark(PointProjectionOnLine(FP[0], FP[1], FP[2], PixelAspect()));
}

QStringList ThxMeasuringFoot::GetLabelText(int, const TMeasuringScale &scale)
{
    const TPointF foot = PointProjectionOnLine(FP[0], FP[1], FP[2], PixelAspect());
    // The angle is the one at FP[2], between the lines to FP[0] and FP[1]; the length is the
    // distance from FP[2] to the line through those two.
    return {FloatToStrFixed(AngleBetweenSegments(FP[0], FP[2], FP[1], FP[2], PixelAspect()), 4, 0) + "°",
            FloatToStrFixed(MeasuredLength(FP[2], foot, scale), 4, 0) + MeasureUnitCaption()};
}

std::vector<TToolLine> ThxMeasuringFoot::Lines(int pointCount, const TMeasuringScale &) const
{
    if (pointCount < 3)
        return {{FP[0], FP[1]}};
    return {{FP[0], FP[1]},
            {FP[0], FP[2]},
            {FP[1], FP[2]},
            {FP[2], PointProjectionOnLine(FP[0], FP[1], FP[2], PixelAspect())}};
}

void ThxMeasuringFoot::UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                              const TImageViewArea &area)
{
    switch (change) {
    case tcDrawn:
    case tcDrawing:
        // The label is placed beside FP[2] during drawing and at its end; a later point move goes
        // through MoveLabelWithPoint and does not place it anew.
        FLabelLinkPointIndex = 2;
        PlaceLabelBeside(FP[2], area);
        break;
    case tcPointMoved:
        MoveLabelWithPoint(index, delta);
        break;
    case tcLabelMoved:
        Label().RelinkLabel({&FP[2], 1}, area);
        break;
    case tcToolMoved:
        break;
    }
}
