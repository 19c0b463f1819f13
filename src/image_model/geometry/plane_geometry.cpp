/*
 * Does the plane arithmetic for points and segments: line equations, turns, projections,
 * intersections, distances and hit tests. The functions keep no state and build on one another:
 * the rectangle tests go through Segments2DIntersect, which solves the equations given by the
 * Line2DCoef functions, and PointNearSegment hands a polygon to PointInPolygon. Where an aspect is
 * taken, y differences are multiplied by it before a length or an angle is formed, and resulting
 * points are in pixels again.
 */
#include "image_model/geometry/plane_geometry.h"

#include "image_model/geometry/polygon.h"
#include "platform/rounding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace {

// The unit vector from p1 to p2; (1, 0) when they coincide.
TDirection2D Direction(TPointF p1, TPointF p2, double aspect = 1)
{
    const double angle = std::atan2((double{p2.Y} - p1.Y) * aspect, double{p2.X} - p1.X);
    return {std::cos(angle), std::sin(angle)};
}

} // namespace

TRectF MakeRectFBySize(float left, float top, float width, float height)
{
    return {left, top, left + width, top + height};
}

float Line2DCoefA(const ThxLine2D &line)
{
    // For the line from (1, 0) to (3, 4) the three coefficients are -4, 2 and 4, and -4x + 2y + 4
    // is 0 at both ends.
    return line.Y1 - line.Y2;
}

float Line2DCoefB(const ThxLine2D &line)
{
    return line.X2 - line.X1;
}

float Line2DCoefC(const ThxLine2D &line)
{
    // The products are formed in double, since they can nearly cancel out and float would lose the
    // digits that remain.
    return static_cast<float>(double{line.X1} * line.Y2 - double{line.X2} * line.Y1);
}

TPointF GetLine2DCenter(const ThxLine2D &line)
{
    return MiddlePointF(line.P1(), line.P2());
}

ThxLine2D RectLeftLine2D(const TRectF &rect)
{
    return {rect.Left, rect.Top, rect.Left, rect.Bottom};
}

ThxLine2D RectRightLine2D(const TRectF &rect)
{
    return {rect.Right, rect.Top, rect.Right, rect.Bottom};
}

ThxLine2D RectTopLine2D(const TRectF &rect)
{
    return {rect.Left, rect.Top, rect.Right, rect.Top};
}

ThxLine2D RectBottomLine2D(const TRectF &rect)
{
    return {rect.Left, rect.Bottom, rect.Right, rect.Bottom};
}

TPointF RotateTranslatePoint(TPointF point, TPointF offset, TDirection2D direction)
{
    // The turn is about the origin and comes before the shift. A positive Sin leads from the x
    // axis to the y axis: with Cos 0 and Sin 1, (1, 0) becomes (0, 1).
    return MakePointF(point.X * direction.Cos - point.Y * direction.Sin + offset.X,
                      point.X * direction.Sin + point.Y * direction.Cos + offset.Y);
}

TPointF RotatePointAboutPoint(TPointF point, TPointF center, TDirection2D direction)
{
    return RotateTranslatePoint({point.X - center.X, point.Y - center.Y}, center, direction);
}

ThxLine2D TransformLine2D(const ThxLine2D &line, TPointF center, TDirection2D direction)
{
    return MakeLine2D(RotatePointAboutPoint(line.P1(), center, direction),
                      RotatePointAboutPoint(line.P2(), center, direction));
}

TPointF AddScaledPointF(TPointF point, TPointF vector, double factor)
{
    return MakePointF(point.X + vector.X * factor, point.Y + vector.Y * factor);
}

TPointF ProjectPointOnLine2D(const ThxLine2D &line, TPointF point)
{
    // A vertical line keeps its exact X. Coinciding ends also come here and give (X1, point.Y),
    // unlike PointProjectionOnLine, which returns the point itself.
    if (line.X1 == line.X2)
        return {line.X1, point.Y};
    return PointProjectionOnLine(line.P1(), line.P2(), point);
}

bool ValueBetweenEps(double a, double b, double value)
{
    return std::min(a, b) - GeometryEps <= value && value <= std::max(a, b) + GeometryEps;
}

bool Segments2DIntersect(const ThxLine2D &a, const ThxLine2D &b)
{
    const double a1 = Line2DCoefA(a), b1 = Line2DCoefB(a), c1 = Line2DCoefC(a);
    const double a2 = Line2DCoefA(b), b2 = Line2DCoefB(b), c2 = Line2DCoefC(b);
    const double det = b2 * a1 - b1 * a2;
    // The determinant is also 0 when a segment has no length, because both of its coefficients are
    // then 0.
    if (det == 0)
        return false;
    // Cramer's rule on the two equations. For (0, 1)-(4, 1) and (2, 0)-(2, 3) det is 12, x is 24 /
    // 12 = 2 and y is 12 / 12 = 1.
    const double x = (c2 * b1 - c1 * b2) / det, y = (a2 * c1 - a1 * c2) / det;
    // Both axes are needed: on a vertical segment x fits at any height, and on a horizontal one y
    // fits at any distance.
    return ValueBetweenEps(a.X1, a.X2, x) && ValueBetweenEps(a.Y1, a.Y2, y) && ValueBetweenEps(b.X1, b.X2, x)
           && ValueBetweenEps(b.Y1, b.Y2, y);
}

bool Line2DEndInRect(const ThxLine2D &line, const TRectF &rect)
{
    const auto inside = [&](TPointF p) {
        // The borders count as inside, without slack. Left must not exceed Right, nor Top Bottom,
        // or no point is inside.
        return p.X >= rect.Left && p.X <= rect.Right && p.Y >= rect.Top && p.Y <= rect.Bottom;
    };
    return inside(line.P1()) || inside(line.P2());
}

bool Line2DCrossesRectEdges(const ThxLine2D &line, const TRectF &rect)
{
    return Segments2DIntersect(line, RectLeftLine2D(rect)) || Segments2DIntersect(line, RectRightLine2D(rect))
           || Segments2DIntersect(line, RectTopLine2D(rect))
           || Segments2DIntersect(line, RectBottomLine2D(rect));
}

bool LineIntersectsRect(const ThxLine2D &line, const TRectF &rect)
{
    // A segment wholly inside crosses no edge, and one that passes right through has no end
    // inside, so neither test can be left out.
    return Line2DEndInRect(line, rect) || Line2DCrossesRectEdges(line, rect);
}

TPointF MiddlePointF(TPointF a, TPointF b)
{
    return {(a.X + b.X) / 2, (a.Y + b.Y) / 2};
}

double Line2DDistance(TPointF a, TPointF b, double aspect)
{
    // With an aspect of 2, the way from (0, 0) to (3, 2) is as long as hypot(3, 4) = 5 pixel
    // widths.
    return std::hypot(double{b.X} - a.X, (double{b.Y} - a.Y) * aspect);
}

float DistancePointF(TPointF a, TPointF b)
{
    return static_cast<float>(Line2DDistance(a, b));
}

TPointF PolarPoint(TPointF point, double distance, double angle)
{
    return MakePointF(point.X + distance * std::cos(angle), point.Y - distance * std::sin(angle));
}

TPointF ExtendLinePoint(TPointF p1, TPointF p2, double distance)
{
    const TDirection2D d = Direction(p1, p2);
    // When the points coincide the direction is (1, 0), so the result lies to the right of p2.
    return MakePointF(p2.X + distance * d.Cos, p2.Y + distance * d.Sin);
}

TPointF ShiftPointPerpendicular(TPointF p1, TPointF p2, TPointF p3, double distance, double aspect)
{
    const TDirection2D d = Direction(p1, p2, aspect);
    // The shift is (-Sin, Cos) in pixel widths, so its y part is divided by the aspect, which must
    // not be 0. For a line to the right, distance 4 and aspect 2 lead 2 rows down; a negative
    // distance goes to the other side.
    return MakePointF(p3.X - distance * d.Sin, p3.Y + distance * d.Cos / aspect);
}

TPointF PointProjectionOnLine(TPointF p1, TPointF p2, TPointF point, double aspect)
{
    const double dx = double{p2.X} - p1.X, dy = double{p2.Y} - p1.Y;
    // The aspect is squared because it scales both factors of each y product; n is the squared
    // length of the segment.
    const double across = dy * aspect * aspect, n = dx * dx + dy * across;
    if (n <= 0)
        return point;
    // The share of the way from p1 to p2, deliberately unlimited: on (0, 0)-(10, 0) the point (15,
    // 3) gives 1.5 and the foot (15, 0), beyond p2.
    const double along = (dx * (double{point.X} - p1.X) + across * (double{point.Y} - p1.Y)) / n;
    return MakePointF(p1.X + dx * along, p1.Y + dy * along);
}

bool LinesIntersection(TPointF p1, TPointF p2, TPointF p3, TPointF p4, TPointF &result)
{
    const double dx12 = double{p1.X} - p2.X, dy12 = double{p1.Y} - p2.Y;
    const double dx34 = double{p3.X} - p4.X, dy34 = double{p3.Y} - p4.Y;
    const double det = dx12 * dy34 - dy12 * dx34;
    result = {};
    // The determinant grows with the lengths of both segments, so very short ones can count as
    // parallel at a clear angle.
    if (std::abs(det) <= GeometryEps)
        return false;
    const double cross12 = double{p1.X} * p2.Y - double{p1.Y} * p2.X;
    const double cross34 = double{p3.X} * p4.Y - double{p3.Y} * p4.X;
    // The lines are taken as endless, so the point may lie outside both segments.
    result = MakePointF((cross12 * dx34 - dx12 * cross34) / det, (cross12 * dy34 - dy12 * cross34) / det);
    return true;
}

double AngleBetweenSegments(TPointF p1, TPointF p2, TPointF p3, TPointF p4, double aspect)
{
    const double lengths = Line2DDistance(p1, p2, aspect) * Line2DDistance(p3, p4, aspect);
    if (lengths <= GeometryEps)
        return 0;
    const double dot = (double{p2.X} - p1.X) * (double{p4.X} - p3.X)
                       + (double{p2.Y} - p1.Y) * aspect * ((double{p4.Y} - p3.Y) * aspect);
    // Rounding can put the cosine of parallel segments just outside its range.
    return std::acos(std::clamp(dot / lengths, -1.0, 1.0)) * 180 / std::numbers::pi;
}

bool PointNearSegment(TPoint point, TPointF p1, TPointF p2)
{
    constexpr double reach = 5;
    const TDirection2D d = Direction(p1, p2);
    const double c = reach * d.Cos, s = reach * d.Sin;
    const auto corner = [](double x, double y) { return TPoint{RoundTo<int>(x), RoundTo<int>(y)}; };
    // A rectangle that reaches 5 pixels past each end and to each side: (0, 0)-(10, 0) gives
    // corners from (-5, -5) to (15, 5). Coinciding ends give a square around the point.
    const std::array band = {corner(p1.X - c + s, p1.Y - s - c), corner(p1.X - c - s, p1.Y - s + c),
                             corner(p2.X + c - s, p2.Y + s + c), corner(p2.X + c + s, p2.Y + s - c)};
    return PointInPolygon(band, point);
}
