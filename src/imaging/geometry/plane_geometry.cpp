/*
 * Does vector arithmetic in two and three dimensions and builds plane intersections and
 * point-to-segment distances on it. A plane is given by a position and a normal, a segment by its
 * two ends. The intersection functions return a code and write their point through a reference,
 * which holds a result just when the code reports a line or a single crossing. The distance
 * functions project the point onto the segment and stop at its ends.
 */
#include "imaging/geometry/plane_geometry.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

namespace {

// Compared with raw products and not with angles, so its effect shifts with the length of the
// normals.
constexpr double Parallel = 1e-8;

} // namespace

TStructMatrix3D Vec3Add(const TStructMatrix3D &a, const TStructMatrix3D &b)
{
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}

TStructMatrix3D Vec3Sub(const TStructMatrix3D &a, const TStructMatrix3D &b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}

TStructMatrix3D Vec3Scale(const TStructMatrix3D &v, double s)
{
    return {v.x * s, v.y * s, v.z * s};
}

TStructMatrix3D Vec3Cross(const TStructMatrix3D &a, const TStructMatrix3D &b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

float Vec3Dot(const TStructMatrix3D &a, const TStructMatrix3D &b)
{
    // Summed in double and then rounded to float, so about seven significant digits remain.
    return static_cast<float>(a.x * b.x + a.y * b.y + a.z * b.z);
}

double Vec3Distance(const TStructMatrix3D &a, const TStructMatrix3D &b)
{
    return std::hypot(a.x - b.x, a.y - b.y, a.z - b.z);
}

std::string GetOrientationText(const TStructMatrix3D &vector, bool invert)
{
    constexpr double Negligible = 0.2;
    const double sign = invert ? -1 : 1;
    struct TAxis {
        double Magnitude;
        char Letter;
    };
    // The signs follow the DICOM patient axes: x grows to the left, y to the back and z to the
    // head.
    std::array<TAxis, 3> axes{{{std::abs(vector.x), sign * vector.x >= 0 ? 'L' : 'R'},
                               {std::abs(vector.y), sign * vector.y >= 0 ? 'P' : 'A'},
                               {std::abs(vector.z), sign * vector.z >= 0 ? 'S' : 'I'}}};
    // The strongest axis comes first, and equal ones keep the order x, y, z. For (0.1, -0.6, 0.8)
    // the text is "S A", or "I P" when inverted; a zero vector gives an empty one.
    std::ranges::stable_sort(axes, std::greater(), &TAxis::Magnitude);
    std::string text;
    for (const TAxis &axis : axes) {
        if (axis.Magnitude > Negligible)
            text += (text.empty() ? "" : " ") + std::string(1, axis.Letter);
    }
    return text;
}

int IntersectPlanes(const TStructPlane3D &plane1, const TStructPlane3D &plane2, TStructMatrix3D &point,
                    TStructMatrix3D &direction)
{
    const TStructMatrix3D &n1 = plane1.NormalVector, &n2 = plane2.NormalVector;
    // The common line lies in both planes, so it runs along the cross product of their normals.
    // Planes that coincide count as parallel too, and then neither output is written.
    const TStructMatrix3D c = Vec3Cross(n1, n2);
    const double x = std::abs(c.x), y = std::abs(c.y), z = std::abs(c.z);
    if (x + y + z < Parallel)
        return piParallel;

    // The line crosses the coordinate plane that it is steepest to.
    const double d1 = -Vec3Dot(n1, plane1.Position), d2 = -Vec3Dot(n2, plane2.Position);
    // The largest component of c becomes the divisor, which keeps it away from zero. For the
    // planes z = 5 and x = 2, with normals (0,0,1) and (1,0,0), c is (0,1,0) and the point
    // (2,0,5).
    if (x > y && x > z)
        point = {0, (d2 * n1.z - d1 * n2.z) / c.x, (d1 * n2.y - d2 * n1.y) / c.x};
    else if (y > z)
        point = {(d1 * n2.z - d2 * n1.z) / c.y, 0, (d2 * n1.x - d1 * n2.x) / c.y};
    else
        point = {(d2 * n1.y - d1 * n2.y) / c.z, (d1 * n2.x - d2 * n1.x) / c.z, 0};
    // Not scaled to unit length.
    direction = c;
    return piLine;
}

int IntersectSegmentPlane(const TStructMatrix3D &a, const TStructMatrix3D &b, const TStructPlane3D &plane,
                          TStructMatrix3D &point)
{
    const TStructMatrix3D u = Vec3Sub(b, a);
    const double slope = Vec3Dot(plane.NormalVector, u);
    const double height = -Vec3Dot(plane.NormalVector, Vec3Sub(a, plane.Position));
    // A segment parallel to the plane either lies in it, code 2, or misses it, code 0; point is
    // left alone in both cases.
    if (std::abs(slope) < Parallel)
        return height == 0 ? 2 : 0;
    // The fraction of the way from a to b: for the plane z = 1 with normal (0,0,1) and a segment
    // from z = 0 to z = 4 it is 1 / 4. Both ends count as part of the segment.
    const double t = height / slope;
    if (t < 0 || t > 1)
        return 0;
    point = Vec3Add(a, Vec3Scale(u, t));
    return 1;
}

double DistancePointToSegment3D(const TStructMatrix3D &s0, const TStructMatrix3D &s1,
                                const TStructMatrix3D &q)
{
    const TStructMatrix3D v = Vec3Sub(s1, s0);
    const double a = Vec3Dot(Vec3Sub(q, s0), v), b = Vec3Dot(v, v);
    // A segment without length gives 0 for a and b and leaves here, so the division below has no
    // zero divisor.
    if (a <= 0)
        return Vec3Distance(q, s0);
    if (a >= b)
        return Vec3Distance(q, s1);
    return Vec3Distance(q, Vec3Add(s0, Vec3Scale(v, a / b)));
}

TVec2D Vec2Add(const TVec2D &a, const TVec2D &b)
{
    return {a.x + b.x, a.y + b.y};
}

TVec2D Vec2Sub(const TVec2D &a, const TVec2D &b)
{
    return {a.x - b.x, a.y - b.y};
}

TVec2D Vec2Scale(const TVec2D &v, double s)
{
    return {v.x * s, v.y * s};
}

double Vec2Dot(const TVec2D &a, const TVec2D &b)
{
    return a.x * b.x + a.y * b.y;
}

float Vec2Length(const TVec2D &v)
{
    return static_cast<float>(std::hypot(v.x, v.y));
}

float Vec2Distance(const TVec2D &a, const TVec2D &b)
{
    return Vec2Length(Vec2Sub(a, b));
}

double DistancePointToSegment2D(const TVec2D &p, const TSegment2D &segment, TVec2D &nearest, double &t)
{
    const TVec2D d = Vec2Sub(segment.B, segment.A);
    // Here length is the square of the segment's length. From (0,0) to (10,0) with p at (3,4),
    // along is 30 and length 100, so nearest is (3,0) and the distance 4. A segment without length
    // takes the first branch.
    const double along = Vec2Dot(Vec2Sub(p, segment.A), d), length = Vec2Dot(d, d);
    if (along <= 0) {
        nearest = segment.A;
    } else if (along >= length) {
        nearest = segment.B;
    } else {
        t = along / length;
        nearest = Vec2Add(segment.A, Vec2Scale(d, t));
    }
    return Vec2Distance(p, nearest);
}

bool PointInCircle(int x, int y, int cx, int cy, double radius)
{
    // The rim belongs to the circle. Multiplying by a double first keeps the differences from
    // overflowing an int.
    return std::hypot(double{1} * x - cx, double{1} * y - cy) <= radius;
}
