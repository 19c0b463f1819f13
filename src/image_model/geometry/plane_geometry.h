#pragma once

#include "platform/geometry2d.h"

// Points and segments of one plane. Tests allow a slack of 0.00001.
inline constexpr double GeometryEps = 0.00001;

struct ThxLine2D {
    float X1 = 0, Y1 = 0, X2 = 0, Y2 = 0;
    TPointF P1() const { return {X1, Y1}; }
    TPointF P2() const { return {X2, Y2}; }
    bool operator==(const ThxLine2D &) const = default;
};

// The cosine and sine of a turn.
struct TDirection2D {
    double Cos = 1, Sin = 0;
};

inline TPointF MakePointF(double x, double y)
{
    return {static_cast<float>(x), static_cast<float>(y)};
}
inline ThxLine2D MakeLine2D(TPointF p1, TPointF p2)
{
    return {p1.X, p1.Y, p2.X, p2.Y};
}
TRectF MakeRectFBySize(float left, float top, float width, float height);

// The line A x + B y + C = 0 through both ends.
float Line2DCoefA(const ThxLine2D &line);
float Line2DCoefB(const ThxLine2D &line);
float Line2DCoefC(const ThxLine2D &line);
TPointF GetLine2DCenter(const ThxLine2D &line);

ThxLine2D RectLeftLine2D(const TRectF &rect);
ThxLine2D RectRightLine2D(const TRectF &rect);
ThxLine2D RectTopLine2D(const TRectF &rect);
ThxLine2D RectBottomLine2D(const TRectF &rect);

TPointF RotateTranslatePoint(TPointF point, TPointF offset, TDirection2D direction);
TPointF RotatePointAboutPoint(TPointF point, TPointF center, TDirection2D direction);
ThxLine2D TransformLine2D(const ThxLine2D &line, TPointF center, TDirection2D direction);
TPointF AddScaledPointF(TPointF point, TPointF vector, double factor);
TPointF ProjectPointOnLine2D(const ThxLine2D &line, TPointF point);

bool ValueBetweenEps(double a, double b, double value);
bool Segments2DIntersect(const ThxLine2D &a, const ThxLine2D &b); // false for collinear ones
bool Line2DEndInRect(const ThxLine2D &line, const TRectF &rect);
bool Line2DCrossesRectEdges(const ThxLine2D &line, const TRectF &rect);
bool LineIntersectsRect(const ThxLine2D &line, const TRectF &rect);

TPointF MiddlePointF(TPointF a, TPointF b);
// The aspect is the height of a pixel by its width. With it, points are pixels of an image, and
// lengths (in pixel widths) and angles are those in the patient.
double Line2DDistance(TPointF a, TPointF b, double aspect = 1);
float DistancePointF(TPointF a, TPointF b);
// Angles in radians count upward on a canvas whose y grows downward.
TPointF PolarPoint(TPointF point, double distance, double angle);
// The point that lies distance beyond p2 on the line from p1.
TPointF ExtendLinePoint(TPointF p1, TPointF p2, double distance);
// p3 moved by distance at a right angle to the line from p1 to p2.
TPointF ShiftPointPerpendicular(TPointF p1, TPointF p2, TPointF p3, double distance, double aspect = 1);
// The foot of the perpendicular on the line p1 p2; point itself when they coincide.
TPointF PointProjectionOnLine(TPointF p1, TPointF p2, TPointF point, double aspect = 1);
// False, and (0, 0), for parallel lines.
bool LinesIntersection(TPointF p1, TPointF p2, TPointF p3, TPointF p4, TPointF &result);
// Degrees between the vectors p1 p2 and p3 p4; 0 when one has no length.
double AngleBetweenSegments(TPointF p1, TPointF p2, TPointF p3, TPointF p4, double aspect = 1);
// Within 5 pixels of the segment p1 p2.
bool PointNearSegment(TPoint point, TPointF p1, TPointF p2);
