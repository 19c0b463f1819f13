/*
 * Moves, resizes and turns a plane inside a volume and translates its place along its normal into
 * a whole scroll position and back. CalculateScrollDistance projects the corners of the volume on
 * the normal to find the starting corner and the number of steps; Position and SetPosition measure
 * from that corner. It must therefore run again whenever the normal or the slab thickness changes,
 * as the constructor and RotatePlane see to.
 */
#include "image_model/derived/slice_mpr.h"

#include "image_model/geometry/vector3d.h"
#include "platform/rounding.h"

#include <algorithm>
#include <array>
#include <cmath>

TSliceMPR::TSliceMPR(std::shared_ptr<const ThxMPRVolume> volume, const ThxPoint3D &origin,
                     const ThxDirectionCos &dirCos, float width, float height)
    : FVolume(std::move(volume)), FSlicePlane{origin, dirCos, width, height, 1, 1}
{
    CalculateScrollDistance();
}

double TSliceMPR::DistanceAlongNormal(const ThxPoint3D &from, const ThxPoint3D &to) const
{
    // Positive when `to` lies behind `from`, against the normal.
    return Dot(TVector3D(from) - TVector3D(to), NormalVector(FSlicePlane.DirCos));
}

void TSliceMPR::CalculateScrollDistance()
{
    const auto [w, h, d] = FVolume->LastSample(); // no picture lies behind it
    const std::array<ThxPoint3D, 8> corners = {
        {{0, 0, 0}, {w, 0, 0}, {w, h, 0}, {w, 0, d}, {w, h, d}, {0, h, 0}, {0, 0, d}, {0, h, d}}};
    const auto depth = [this](const ThxPoint3D &corner) { return DistanceAlongNormal({}, corner); };
    // The smallest distance against the normal belongs to the corner lying farthest along it.
    FDepth1 = *std::ranges::min_element(corners, {}, depth);
    const double extent = DistanceAlongNormal(FDepth1, *std::ranges::max_element(corners, {}, depth));
    // Turned planes have rounded cosines, which must not cost the last position.
    FMaxPosition = TruncTo(extent / FVolume->GetSliceThicknessVoxels() + GeometryEps);
}

int TSliceMPR::Position() const
{
    return RoundTo(std::abs(DistanceAlongNormal(FDepth1, FSlicePlane.Origin))
                   / FVolume->GetSliceThicknessVoxels());
}

void TSliceMPR::SetPosition(int value)
{
    // Depths are whole voxels: with slabs of 2.5, position 3 is 7.5, rounded to 8. A plane now at
    // 10 moves 2 along the normal, and Position gives 8 / 2.5 = 3.2, so 3 again.
    const double depth = RoundEven(double{FVolume->GetSliceThicknessVoxels()} * value);
    const TVector3D way =
        NormalVector(FSlicePlane.DirCos) * (DistanceAlongNormal(FDepth1, FSlicePlane.Origin) - depth);
    Move(way.ToPoint3D());
}

void TSliceMPR::Move(const ThxPoint3D &way)
{
    FSlicePlane.Move(way.X, way.Y, way.Z);
}

bool TSliceMPR::ResizePlane(const ThxPoint3D &center, const ThxPoint3D &from, const ThxPoint3D &to)
{
    ThxPlane3D plane = FSlicePlane;
    plane.ResizePlane(center, from, to);
    // Written as a negation so that sizes that are not numbers are refused too.
    if (!(plane.Width >= 1 && plane.Height >= 1))
        return false;
    FSlicePlane = plane;
    return true;
}

void TSliceMPR::RotatePlane(const ThxPoint3D &center, double angle, const ThxPlane3D &rotatePlane)
{
    FSlicePlane.RotatePlane(center, angle, rotatePlane);
    CalculateScrollDistance();
}
