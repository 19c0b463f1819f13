/*
 * Measures, moves, resizes and turns planes in patient space. A plane is held by its Origin and
 * two direction vectors; PlanePointTo3D and Point3DToPlanePoint carry points between it and space,
 * and the in-plane operations are built on them. The changing methods alter the plane in place,
 * and distances are true millimetres only while the direction vectors are perpendicular and of
 * unit length.
 */
#include "image_model/geometry/geometry3d.h"

#include "image_model/geometry/vector3d.h"

#include <cmath>

namespace {

// Turns a vector about a unit axis, counterclockwise seen from its tip.
TVector3D Turned(const TVector3D &v, const TVector3D &axis, double sine, double cosine)
{
    // Rodrigues' formula; x turned about z with sine 1 and cosine 0 gives y. An axis of another
    // length would distort the result, so RotatePlane scales it first.
    return v * cosine + Cross(axis, v) * sine + axis * (Dot(axis, v) * (1 - cosine));
}

} // namespace

float ThxPoint3D::GetDistance(const ThxPoint3D &a, const ThxPoint3D &b)
{
    const TVector3D d = TVector3D(a) - TVector3D(b);
    return static_cast<float>(std::sqrt(Dot(d, d)));
}

bool ThxDirectionCos::Equival(const ThxDirectionCos &other) const
{
    // Each component is compared on its own, with a tolerance that operator== does not have.
    const auto same = [](float a, float b) { return std::abs(double{a} - b) <= GeometryEps; };
    return same(RowX, other.RowX) && same(RowY, other.RowY) && same(RowZ, other.RowZ)
           && same(ColX, other.ColX) && same(ColY, other.ColY) && same(ColZ, other.ColZ);
}

float ThxPlane3D::DistancePointPlane(const ThxPoint3D &point) const
{
    return DistancePointPlane(point, GetPlaneNormal(*this));
}

float ThxPlane3D::DistancePointPlane(const ThxPoint3D &point, const ThxPoint3D &normal) const
{
    // The sign is kept: with the normal along +z, Origin at z 10 and the point at z 4, the result
    // is 6, so points on the side the normal points to give negative values.
    return static_cast<float>(Dot(TVector3D(Origin) - TVector3D(point), TVector3D(normal)));
}

void ThxPlane3D::MoveInMPRPlane(TPointF from, TPointF to)
{
    // Origin cancels out in the difference, which leaves a shift within the plane.
    const TVector3D shift = TVector3D(PlanePointTo3D(*this, to)) - TVector3D(PlanePointTo3D(*this, from));
    Origin = (TVector3D(Origin) + shift).ToPoint3D();
}

void ThxPlane3D::Move(float dx, float dy, float dz)
{
    Origin = {Origin.X + dx, Origin.Y + dy, Origin.Z + dz};
}

// p1 moves to p2; the corner that lies on p1's side of p0 goes with it and the
// opposite one stays.
void ThxPlane3D::ResizePlane(const ThxPoint3D &p0, const ThxPoint3D &p1, const ThxPoint3D &p2)
{
    // All three points are converted before Origin changes, because the conversion depends on it.
    const TPointF center = Point3DToPlanePoint(*this, p0);
    const TPointF from = Point3DToPlanePoint(*this, p1), to = Point3DToPlanePoint(*this, p2);
    const float dx = to.X - from.X, dy = to.Y - from.Y;
    const bool left = from.X <= center.X, top = from.Y <= center.Y;
    // With Width 100 and the centre at 50, dragging from 10 to 15 makes Width 95 and moves Origin
    // by 5, so the far edge stays at 100. A point level with the centre counts as left or top.
    Width += left ? -dx : dx;
    Height += top ? -dy : dy;
    Origin = PlanePointTo3D(*this, {left ? dx : 0, top ? dy : 0});
}

void ThxPlane3D::RotatePlane(const ThxPoint3D &p0, double alfa, const ThxPlane3D &rotatePlane)
{
    // The axis is taken before anything changes, so rotatePlane may be this very plane. Without a
    // usable normal the plane stays as it is.
    TVector3D axis = NormalVector(rotatePlane.DirCos);
    const double length = std::sqrt(Dot(axis, axis));
    if (length <= GeometryEps)
        return;
    axis = axis * (1 / length);
    const auto turned = [&](const TVector3D &v) {
        return Turned(v, axis, std::sin(alfa), std::cos(alfa)).ToPoint3D();
    };
    const TVector3D center(p0);
    // Origin is a place and turns about p0; the directions below are turned without regard to p0.
    // The angle is in radians.
    Origin = (center + TVector3D(turned(TVector3D(Origin) - center))).ToPoint3D();
    const ThxPoint3D row = turned(RowVector(DirCos)), col = turned(ColVector(DirCos));
    DirCos = {row.X, row.Y, row.Z, col.X, col.Y, col.Z};
}

float ThxPlane3D::GetDistanceFromCenterSystemCoordinat() const
{
    return GetDistanceFromCenterSystemCoordinat(GetPlaneNormal(*this));
}

float ThxPlane3D::GetDistanceFromCenterSystemCoordinat(const ThxPoint3D &normal) const
{
    // Equals DistancePointPlane for the point (0, 0, 0), sign included.
    return static_cast<float>(Dot(TVector3D(Origin), TVector3D(normal)));
}

ThxPoint3D ThxPlane3D::GetCrossingPerpendicularPoint(const ThxPoint3D &point) const
{
    const TVector3D normal = NormalVector(DirCos), from(point);
    const double squared = Dot(normal, normal);
    if (squared == 0)
        return point;
    // Dividing by the squared length allows a normal that is not of unit length: with normal (0,
    // 0, 2), Origin at z 10 and the point at z 4, the factor is 12 / 4 = 3 and the result lies at
    // z 10.
    return (from + normal * (Dot(TVector3D(Origin) - from, normal) / squared)).ToPoint3D();
}

void ThxPlane3D::GetVoxelsThicknessNormal(TVoxelCoordArray &voxels, float sliceThicknessMM,
                                          float pixSpacing) const
{
    const TVector3D normal = NormalVector(DirCos);
    const double half = sliceThicknessMM / 2.0;
    voxels.assign(1, {});
    // Catches NaN as well; a spacing of zero would keep the loop below from ending. The zero
    // offset alone remains.
    if (!(pixSpacing > 0))
        return;
    // The offsets count steps of pixSpacing, not millimetres: thickness 2 and spacing 0.5 give 0,
    // 1, 2, -1 and -2 times the normal.
    for (const int step : {1, -1})
        for (int k = 1; k * double{pixSpacing} <= half; ++k)
            voxels.push_back((normal * (k * step)).ToPoint3D());
}

ThxPoint3D GetPlaneNormal(const ThxPlane3D &plane)
{
    return NormalVector(plane.DirCos).ToPoint3D();
}

ThxPoint3D PlanePointTo3D(const ThxPlane3D &plane, TPointF point)
{
    return (TVector3D(plane.Origin) + RowVector(plane.DirCos) * point.X + ColVector(plane.DirCos) * point.Y)
        .ToPoint3D();
}

TPointF Point3DToPlanePoint(const ThxPlane3D &plane, const ThxPoint3D &point)
{
    // The part of d along the normal is dropped, so a point off the plane gives the coordinates of
    // its perpendicular projection.
    const TVector3D d = TVector3D(point) - TVector3D(plane.Origin);
    return MakePointF(Dot(d, RowVector(plane.DirCos)), Dot(d, ColVector(plane.DirCos)));
}
