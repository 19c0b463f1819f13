#pragma once

#include "image_model/geometry/plane_geometry.h"

#include <vector>

// Patient space in millimetres: +x to the patient's left, +y to the back, +z to the head.
struct ThxPoint3D {
    float X = 0, Y = 0, Z = 0;
    bool operator==(const ThxPoint3D &) const = default;
    static float GetDistance(const ThxPoint3D &a, const ThxPoint3D &b);
};

// Unit vectors along an image row (columns growing) and along a column (rows growing).
struct ThxDirectionCos {
    float RowX = 0, RowY = 0, RowZ = 0, ColX = 0, ColY = 0, ColZ = 0;
    bool operator==(const ThxDirectionCos &) const = default;
    bool Equival(const ThxDirectionCos &other) const;
};

using TVoxelCoordArray = std::vector<ThxPoint3D>;

// A bounded plane in space. Width and Height are in the plane's units, or in
// pixels of ScaleX by ScaleY millimetres where an operation says so.
struct ThxPlane3D {
    ThxPoint3D Origin;
    ThxDirectionCos DirCos;
    float Width = 0, Height = 0, ScaleX = 0, ScaleY = 0;

    // Where the two planes cross, in pixels of the first; all zero when they don't.
    static ThxLine2D GetLine2DCrossingRects3D(const ThxPlane3D &rect1, const ThxPlane3D &rect2);
    ThxLine2D GetLine2DCrossingPlane(const ThxPlane3D &rect) const; // in units of this plane
    float DistancePointPlane(const ThxPoint3D &point) const;
    float DistancePointPlane(const ThxPoint3D &point, const ThxPoint3D &normal) const;
    void MoveInMPRPlane(TPointF from, TPointF to);
    void Move(float dx, float dy, float dz);
    void ResizePlane(const ThxPoint3D &p0, const ThxPoint3D &p1, const ThxPoint3D &p2);
    void RotatePlane(const ThxPoint3D &p0, double alfa, const ThxPlane3D &rotatePlane);
    float GetDistanceFromCenterSystemCoordinat() const;
    float GetDistanceFromCenterSystemCoordinat(const ThxPoint3D &normal) const;
    ThxPoint3D GetCrossingPerpendicularPoint(const ThxPoint3D &point) const;
    void GetVoxelsThicknessNormal(TVoxelCoordArray &voxels, float sliceThicknessMM, float pixSpacing) const;
};

// Row x Col
ThxPoint3D GetPlaneNormal(const ThxPlane3D &plane);
ThxPoint3D PlanePointTo3D(const ThxPlane3D &plane, TPointF point);
TPointF Point3DToPlanePoint(const ThxPlane3D &plane, const ThxPoint3D &point);
