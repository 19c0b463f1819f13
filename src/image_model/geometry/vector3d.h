/*
 * Small vector arithmetic in double, so that rounding to float happens once, in ToPoint3D, and not
 * at every step. The direction helpers turn the row and column cosines of an image into vectors
 * and derive its normal from them.
 */
#pragma once

#include "image_model/geometry/geometry3d.h"

// Double precision for the arithmetic between single-precision records.
struct TVector3D {
    double X = 0, Y = 0, Z = 0;

    TVector3D() = default;
    TVector3D(double x, double y, double z) : X(x), Y(y), Z(z) {}
    explicit TVector3D(const ThxPoint3D &p) : X(p.X), Y(p.Y), Z(p.Z) {}
    ThxPoint3D ToPoint3D() const
    {
        return {static_cast<float>(X), static_cast<float>(Y), static_cast<float>(Z)};
    }
};

inline TVector3D operator+(const TVector3D &a, const TVector3D &b)
{
    return {a.X + b.X, a.Y + b.Y, a.Z + b.Z};
}

inline TVector3D operator-(const TVector3D &a, const TVector3D &b)
{
    return {a.X - b.X, a.Y - b.Y, a.Z - b.Z};
}

inline TVector3D operator*(const TVector3D &a, double k)
{
    return {a.X * k, a.Y * k, a.Z * k};
}

inline double Dot(const TVector3D &a, const TVector3D &b)
{
    return a.X * b.X + a.Y * b.Y + a.Z * b.Z;
}

inline TVector3D Cross(const TVector3D &a, const TVector3D &b)
{
    return {a.Y * b.Z - a.Z * b.Y, a.Z * b.X - a.X * b.Z, a.X * b.Y - a.Y * b.X};
}

inline TVector3D RowVector(const ThxDirectionCos &d)
{
    return {d.RowX, d.RowY, d.RowZ};
}

inline TVector3D ColVector(const ThxDirectionCos &d)
{
    return {d.ColX, d.ColY, d.ColZ};
}

inline TVector3D NormalVector(const ThxDirectionCos &d)
{
    // Row (1, 0, 0) and column (0, 1, 0) give (0, 0, 1); swapping the two would flip the sign. The
    // result is not normalised: its length is 1 only when both are unit vectors at right angles.
    return Cross(RowVector(d), ColVector(d));
}
