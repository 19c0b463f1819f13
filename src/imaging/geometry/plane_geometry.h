#pragma once

#include <string>

// Points, vectors and planes of images in patient space: millimetres, +x towards
// the patient's left, +y posterior, +z head.
struct TStructMatrix3D {
    double x = 0, y = 0, z = 0;
    bool operator==(const TStructMatrix3D &) const = default;
};

struct TStructPlane3D {
    TStructMatrix3D Position;
    TStructMatrix3D NormalVector;
    TStructMatrix3D XNormalVector; // along a row
    TStructMatrix3D YNormalVector; // down a column
};

TStructMatrix3D Vec3Add(const TStructMatrix3D &a, const TStructMatrix3D &b);
TStructMatrix3D Vec3Sub(const TStructMatrix3D &a, const TStructMatrix3D &b);
TStructMatrix3D Vec3Scale(const TStructMatrix3D &v, double s);
TStructMatrix3D Vec3Cross(const TStructMatrix3D &a, const TStructMatrix3D &b);
float Vec3Dot(const TStructMatrix3D &a, const TStructMatrix3D &b);
double Vec3Distance(const TStructMatrix3D &a, const TStructMatrix3D &b);

// The directions that a vector in patient space points to, strongest first: "L A". Inverted
// it names the other ends.
std::string GetOrientationText(const TStructMatrix3D &vector, bool invert);

enum TPlaneIntersection : int { piNone = 0, piParallel = 1, piLine = 2 };
// piLine with a point of the line and its direction, piParallel without.
int IntersectPlanes(const TStructPlane3D &plane1, const TStructPlane3D &plane2, TStructMatrix3D &point,
                    TStructMatrix3D &direction);
// 1 with the point where the segment cuts the plane, 0 when it does not, 2 when it lies in the plane.
int IntersectSegmentPlane(const TStructMatrix3D &a, const TStructMatrix3D &b, const TStructPlane3D &plane,
                          TStructMatrix3D &point);
double DistancePointToSegment3D(const TStructMatrix3D &s0, const TStructMatrix3D &s1,
                                const TStructMatrix3D &q);

struct TVec2D {
    double x = 0, y = 0;
    bool operator==(const TVec2D &) const = default;
};

struct TSegment2D {
    TVec2D A, B;
};

TVec2D Vec2Add(const TVec2D &a, const TVec2D &b);
TVec2D Vec2Sub(const TVec2D &a, const TVec2D &b);
TVec2D Vec2Scale(const TVec2D &v, double s);
double Vec2Dot(const TVec2D &a, const TVec2D &b);
float Vec2Length(const TVec2D &v);
float Vec2Distance(const TVec2D &a, const TVec2D &b);

// Nearest is the segment's point next to p; t its place along the segment, left
// alone when that is an end.
double DistancePointToSegment2D(const TVec2D &p, const TSegment2D &segment, TVec2D &nearest, double &t);
bool PointInCircle(int x, int y, int cx, int cy, double radius);
