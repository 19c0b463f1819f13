/*
 * Measures and draws ellipses and circles. Both tools rebuild a TEllipse from their points on each
 * call and leave pixels, extent and outline to it, so the points are the only geometry stored.
 * Perimeter and volume instead start from LengthMM() between the points. UpdateLabelAfterChange()
 * keeps the ellipse's axes perpendicular and halving each other, which Ellipse() relies on, and
 * then sets the label.
 */
#include "measure/areas/round_areas.h"

#include "measure/measuring_tools/tool_canvas.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double Pi = std::numbers::pi;

// In radians, growing clockwise on the screen because Y runs down. Coinciding points give 0.
double Angle(TPointF from, TPointF to)
{
    return std::atan2(double{to.Y} - from.Y, double{to.X} - from.X);
}

} // namespace

TPointF TEllipse::At(double angle) const
{
    // The point is found in the ellipse's own axes, then turned by Angle and moved to the centre.
    // An angle of 0 gives the end of the Along axis.
    const double along = Along * std::cos(angle), across = Across * std::sin(angle);
    const double c = std::cos(Angle), s = std::sin(Angle);
    return MakePointF(Center.X + along * c - across * s, Center.Y + along * s + across * c);
}

std::vector<TPointF> TEllipse::Outline() const
{
    // One point per degree, 0 to 359. The first is not repeated, so whoever draws it has to close
    // the line.
    constexpr int steps = 360;
    std::vector<TPointF> points;
    for (int i = 0; i < steps; ++i)
        points.push_back(At(i * 2 * Pi / steps));
    return points;
}

QSizeF TEllipse::Extent() const
{
    const double c = std::cos(Angle), s = std::sin(Angle);
    // Half the width of a turned ellipse is the root of (Along c)² + (Across s)². Half axes 50 and
    // 30 turned by 90 degrees give 60 wide and 100 high.
    return {2 * std::hypot(Along * c, Across * s), 2 * std::hypot(Along * s, Across * c)};
}

void TEllipse::ForEachSpan(const TRect &clip,
                           const std::function<void(const TPolygonRows::TSpan &)> &visit) const
{
    // Written as a negation so that NaN leaves here too; a zero axis would divide by zero below.
    if (!(Along > 0 && Across > 0))
        return;
    // Inside is where A x² + 2 B x y + C y² <= 1, seen from the centre.
    const double c = std::cos(Angle), s = std::sin(Angle);
    const double u = 1 / (Along * Along), v = 1 / (Across * Across);
    // C is not needed: A C - B² equals u v, which stands under the root below.
    const double a = c * c * u + s * s * v, b = c * s * (u - v);
    const double halfHeight = std::hypot(Along * s, Across * c) + GeometryEps;
    const int top = std::max(clip.Top, RoundTo(std::ceil(Center.Y - halfHeight)));
    const int bottom = std::min(clip.Bottom - 1, RoundTo(std::floor(Center.Y + halfHeight)));
    for (int y = top; y <= bottom; ++y) {
        const double dy = y - double{Center.Y};
        // Solves the quadratic for x in this row. Radius 5 and dy 3: a = 0.04, the root of 0.04 -
        // 9 * 0.0016 is 0.16, divided by a is 4, so x runs from -4 to 4. In the outermost rows the
        // term can fall just below 0, hence the max(); GeometryEps keeps pixels exactly on the
        // outline.
        const double half = std::sqrt(std::max(a - dy * dy * u * v, 0.0)) / a + GeometryEps;
        const double middle = Center.X - b * dy / a;
        const int left = std::max(clip.Left, RoundTo(std::ceil(middle - half)));
        // Right is exclusive, like clip.Right, hence the + 1.
        const int right = std::min(clip.Right, RoundTo(std::floor(middle + half)) + 1);
        if (left < right)
            visit({y, left, right});
    }
}

TEllipse TAreaEllipse::Ellipse() const
{
    // Centre and direction come from the first axis; the second gives only its length. That is
    // right only while ReplaceAxis() keeps them crossed at their middles.
    return {MiddlePointF(FP[0], FP[1]), Line2DDistance(FP[0], FP[1]) / 2, Line2DDistance(FP[2], FP[3]) / 2,
            Angle(FP[0], FP[1])};
}

void TAreaEllipse::ForEachSpan(const TRect &clip, const TSpanVisitor &visit) const
{
    Ellipse().ForEachSpan(clip, visit);
}

QSizeF TAreaEllipse::Extent() const
{
    return Ellipse().Extent();
}

double TAreaEllipse::CalcPerimeter() const
{
    const double a = LengthMM(FP[0], FP[1]) / 2, b = LengthMM(FP[2], FP[3]) / 2;
    if (a + b == 0)
        return 0;
    // Ramanujan's approximation. Equal half axes make h 0 and leave the circle's 2 Pi a; the / 10
    // turns mm into cm.
    const double h = (a - b) * (a - b) / ((a + b) * (a + b));
    return Pi * (a + b) * (1 + 3 * h / (10 + std::sqrt(4 - 3 * h))) / 10;
}

double TAreaEllipse::Volume()
{
    const double a = LengthMM(FP[0], FP[1]) / 2, b = LengthMM(FP[2], FP[3]) / 2;
    // An ellipsoid whose third full axis is Depth(), hence its / 2; the / 1000 turns mm³ into cm³.
    return a * b * (4 * Pi / 3) * Depth() / 2 / 1000;
}

void TAreaEllipse::DrawLines(const TToolCanvas &canvas, int pointCount, const TMeasuringScale &) const
{
    // Until it is finished, the second axis need not exist, so only the axes drawn so far are
    // shown.
    if (!Drawing()) {
        canvas.Polyline(Ellipse().Outline(), true);
        return;
    }
    canvas.Line(FP[0], FP[1]);
    if (pointCount > 3)
        canvas.Line(FP[2], FP[3]);
}

bool TAreaEllipse::PointInTool(TPoint point, const TImageViewArea &area) const
{
    if (TCustomArea::PointInTool(point, area))
        return true;
    if (Drawing())
        return false;
    const TEllipse e = Ellipse();
    const double major = std::max(e.Along, e.Across), minor = std::min(e.Along, e.Across);
    // The foci lie on the longer axis; if that is the second one, the direction turns by a
    // quarter.
    const double angle = e.Along >= e.Across ? e.Angle : e.Angle + Pi / 2;
    const double focus = std::sqrt(major * major - minor * minor);
    const TPointF p = CanvasToImage(point, area);
    const double distances = Line2DDistance(p, PolarPoint(e.Center, focus, -angle))
                             + Line2DDistance(p, PolarPoint(e.Center, -focus, -angle));
    // On the rim the distances to both foci add up to 2 * major. The slack applies to the sum: at
    // zoom 2 it is 2.5 image pixels, which reaches 1.25 beyond an end of the major axis.
    return distances <= 2 * major + 5 / area.Zoom;
}

void TAreaEllipse::ReplaceAxis(int first)
{
    const int other = 2 - first;
    // The second axis is the first turned by a quarter, and going back needs the opposite turn.
    // Without the -1, P0 and P1 would change places.
    const double half = Line2DDistance(FP[first], FP[first + 1]) / 2 * (first == 0 ? -1 : 1);
    const TPointF middle = MiddlePointF(FP[other], FP[other + 1]);
    FP[first] = ShiftPointPerpendicular(FP[other], FP[other + 1], middle, half);
    FP[first + 1] = ShiftPointPerpendicular(FP[other], FP[other + 1], middle, -half);
}

int TAreaEllipse::UpperRightEnd() const
{
    // Up is negative here. From -90 to 0 degrees P1 is the upper right end, from 90 to 180 it is
    // P0. Otherwise the second axis decides: with the first at 45 degrees, P3 is chosen if the
    // second points to -45, P2 if to 135.
    const double first = Angle(FP[0], FP[1]), second = Angle(FP[2], FP[3]);
    if (first > -Pi / 2 && first <= 0)
        return 1;
    if (first >= Pi / 2 && first < Pi)
        return 0;
    return second > -Pi / 2 && second <= 0 ? 3 : 2;
}

void TAreaEllipse::UpdateLabelAfterChange(TToolChange change, int index, TPointF delta,
                                          const TImageViewArea &area)
{
    switch (change) {
    case tcDrawn:
        // Has to come first, as UpperRightEnd() reads P2 and P3.
        ReplaceAxis(2);
        FLabelLinkPointIndex = UpperRightEnd();
        PlaceLabelBeside(FP[FLabelLinkPointIndex], area);
        break;
    case tcPointMoved:
        // The axis with the dragged point stays and the other follows it, to its new middle as
        // well.
        ReplaceAxis(index < 2 ? 2 : 0);
        MoveLabelWithPoint(index, delta);
        // The ^ 1 gives the other end of the same axis, 0 with 1 and 2 with 3, which holds only
        // for indices 0 to 3.
        if (!Label().Moved && FLabelLinkPointIndex >= 0 && FLabelLinkPointIndex < 4)
            PlaceLabelOpposite(FP[FLabelLinkPointIndex ^ 1], area);
        break;
    case tcLabelMoved:
        FLabelLinkPointIndex = Label().RelinkLabel(FP, area);
        break;
    case tcDrawing:
    case tcToolMoved:
        break;
    }
}

void ThxAreaCircle::StartDrawing(TPointF startPoint, TPoint mousePos)
{
    TCustomArea::StartDrawing(startPoint, mousePos);
    FLabelLinkPointIndex = 1;
    Label().LabelPos = startPoint;
}

TEllipse ThxAreaCircle::Circle() const
{
    const double radius = DistancePointF(FP[0], FP[1]);
    return {FP[0], radius, radius, 0};
}

void ThxAreaCircle::ForEachSpan(const TRect &clip, const TSpanVisitor &visit) const
{
    Circle().ForEachSpan(clip, visit);
}

QSizeF ThxAreaCircle::Extent() const
{
    return Circle().Extent();
}

double ThxAreaCircle::CalcPerimeter() const
{
    return 2 * Pi * LengthMM(FP[0], FP[1]) / 10;
}

double ThxAreaCircle::Volume()
{
    // A sphere of that radius, without Depth(): 10 mm give about 4.19 cm³.
    return 4 * Pi / 3 * std::pow(LengthMM(FP[0], FP[1]), 3) / 1000;
}

void ThxAreaCircle::DrawLines(const TToolCanvas &canvas, int, const TMeasuringScale &) const
{
    // Two points define a circle, so unlike the ellipse it is shown in full while being drawn.
    canvas.Polyline(Circle().Outline(), true);
}

bool ThxAreaCircle::PointInTool(TPoint point, const TImageViewArea &area) const
{
    // Not divided by the zoom, so on the screen the reach grows with it.
    constexpr float reach = 5; // image pixels
    return TCustomArea::PointInTool(point, area)
           || DistancePointF(CanvasToImage(point, area), FP[0]) < DistancePointF(FP[0], FP[1]) + reach;
}

void ThxAreaCircle::UpdateLabelAfterChange(TToolChange change, int, TPointF delta, const TImageViewArea &area)
{
    if (change == tcLabelMoved) {
        // Only the rim point is offered, so the label cannot be linked to the centre.
        Label().RelinkLabel({&FP[1], 1}, area);
    } else if (change == tcDrawing || change == tcPointMoved || change == tcDrawn) {
        // A label the user has placed moves along by the same delta; any other is placed anew
        // right after.
        if (change == tcPointMoved)
            Label().Convert(ShiftMapping(delta));
        if (!Label().Moved)
            PlaceLabelOpposite(FP[0], area);
    }
}
