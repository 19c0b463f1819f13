/*
 * Finds the segment that two rectangles in space share and gives it in the 2D frame of the first.
 * The planes become TRect3D values, the edges of each are cut with the other, and the first two
 * distinct points become the ends. Parallel planes, or fewer than two points, give an all-zero
 * line. GetLine2DCrossingPlane takes Width and Height as they stand, while
 * GetLine2DCrossingRects3D works with the scaled size and then goes back to pixels.
 */
#include "image_model/geometry/vector3d.h"

#include <array>
#include <cmath>
#include <vector>

namespace {

// A rectangle in space, measured along its own axes.
struct TRect3D {
    TRect3D(const ThxPlane3D &plane, double width, double height)
        : Origin(plane.Origin),
          Row(RowVector(plane.DirCos)),
          Col(ColVector(plane.DirCos)),
          Normal(Cross(Row, Col)),
          Width(width),
          Height(height)
    {
    }

    std::array<TVector3D, 4> Corners() const
    {
        const TVector3D right = Origin + Row * Width;
        return {Origin, right, right + Col * Height, Origin + Col * Height};
    }
    double SignedDistance(const TVector3D &p) const { return Dot(p - Origin, Normal); }
    double X(const TVector3D &p) const { return Dot(p - Origin, Row); }
    double Y(const TVector3D &p) const { return Dot(p - Origin, Col); }
    bool Covers(const TVector3D &p) const
    {
        return ValueBetweenEps(0, Width, X(p)) && ValueBetweenEps(0, Height, Y(p));
    }

    TVector3D Origin, Row, Col, Normal;
    double Width, Height;
};

bool SamePoint(const TVector3D &a, const TVector3D &b)
{
    const TVector3D d = a - b;
    return std::abs(d.X) <= GeometryEps && std::abs(d.Y) <= GeometryEps && std::abs(d.Z) <= GeometryEps;
}

// Adds the points where the edges of one rectangle pass through the other. A
// corner belongs to two edges and counts once.
void AddEdgePoints(const TRect3D &edges, const TRect3D &other, std::vector<TVector3D> &points)
{
    const auto corners = edges.Corners();
    for (int i = 0; i < 4; ++i) {
        const TVector3D &a = corners[i], &b = corners[(i + 1) % 4];
        const double fromA = other.SignedDistance(a), fromB = other.SignedDistance(b);
        if (std::abs(fromA - fromB) < GeometryEps)
            continue; // the edge runs along the other plane
        const TVector3D edge = b - a;
        // The distance changes sign across the plane: 3 at a and -1 at b give 3 / 4, so the point
        // lies three quarters of the way to b.
        const double part = fromA / (fromA - fromB);
        // GeometryEps is a length but part is a fraction of the edge, hence the division. The edge
        // has a length here, as its ends differ in their distance from the plane.
        const double slack = GeometryEps / std::sqrt(Dot(edge, edge));
        const TVector3D point = a + edge * part;
        if (part < -slack || part > 1 + slack || !other.Covers(point))
            continue;
        // Comparing with the front alone is enough: CrossingLine reads just the first two points,
        // and these are then distinct.
        if (points.empty() || !SamePoint(points.front(), point))
            points.push_back(point);
    }
}

// The segment that both rectangles share, in the frame of the first.
ThxLine2D CrossingLine(const TRect3D &first, const TRect3D &second)
{
    // Coplanar rectangles end here too, even where they overlap.
    if (SamePoint(Cross(first.Normal, second.Normal), {}))
        return {};
    std::vector<TVector3D> points;
    AddEdgePoints(first, second, points);
    AddEdgePoints(second, first, points);
    if (points.size() < 2)
        return {};
    return MakeLine2D(MakePointF(first.X(points[0]), first.Y(points[0])),
                      MakePointF(first.X(points[1]), first.Y(points[1])));
}

TRect3D RectOfPixels(const ThxPlane3D &plane)
{
    return {plane, double{plane.Width} * plane.ScaleX, double{plane.Height} * plane.ScaleY};
}

} // namespace

ThxLine2D ThxPlane3D::GetLine2DCrossingPlane(const ThxPlane3D &rect) const
{
    return CrossingLine({*this, Width, Height}, {rect, rect.Width, rect.Height});
}

ThxLine2D ThxPlane3D::GetLine2DCrossingRects3D(const ThxPlane3D &rect1, const ThxPlane3D &rect2)
{
    if (rect1.ScaleX == 0)
        return {};
    ThxLine2D line = CrossingLine(RectOfPixels(rect1), RectOfPixels(rect2));
    line.X1 /= rect1.ScaleX;
    line.X2 /= rect1.ScaleX;
    // A zero ScaleY flattens the line to Y = 0 instead of dividing by zero; a zero ScaleX has
    // already returned an empty line.
    line.Y1 = rect1.ScaleY == 0 ? 0 : line.Y1 / rect1.ScaleY;
    line.Y2 = rect1.ScaleY == 0 ? 0 : line.Y2 / rect1.ScaleY;
    return line;
}
