#pragma once

#include "image_model/derived/mpr_volume.h"

// A plane that the user moves through a volume. Scroll positions count slabs of the volume's
// thickness from the corner that the plane's normal points at to the farthest one.
class TSliceMPR {
public:
    TSliceMPR(std::shared_ptr<const ThxMPRVolume> volume, const ThxPoint3D &origin,
              const ThxDirectionCos &dirCos, float width, float height);

    const ThxPlane3D &SlicePlane() const { return FSlicePlane; }
    int MaxPosition() const { return FMaxPosition; }
    int Position() const;
    void SetPosition(int value);
    void CalculateScrollDistance(); // after the volume's thickness has changed

    void Move(const ThxPoint3D &way);
    // The edge or corner at `from`, seen from the centre, goes to `to`. False, and the plane
    // stays, when less than a voxel would be left.
    bool ResizePlane(const ThxPoint3D &center, const ThxPoint3D &from, const ThxPoint3D &to);
    void RotatePlane(const ThxPoint3D &center, double angle, const ThxPlane3D &rotatePlane);

private:
    double DistanceAlongNormal(const ThxPoint3D &from, const ThxPoint3D &to) const;

    const std::shared_ptr<const ThxMPRVolume> FVolume;
    ThxPlane3D FSlicePlane;
    ThxPoint3D FDepth1; // the corner of the volume at position 0
    int FMaxPosition = 0;
};
