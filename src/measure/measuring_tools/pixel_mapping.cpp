/*
 * Computes where image points and label corners go when an image is turned, mirrored or shifted,
 * as a matrix of whole numbers plus an offset.
 */
#include "measure/measuring_tools/pixel_mapping.h"

TPointF TPixelMapping::operator()(TPointF point) const
{
    return {static_cast<float>(XX) * point.X + static_cast<float>(XY) * point.Y + Offset.X,
            static_cast<float>(YX) * point.X + static_cast<float>(YY) * point.Y + Offset.Y};
}

TLabelLinkAngle TPixelMapping::operator()(TLabelLinkAngle corner) const
{
    // The corner is treated as a direction, so the offset plays no part. A right turn takes
    // laRightTop, (1, -1), to (1, 1), which is laRightBottom.
    const int x = corner == laRightTop || corner == laRightBottom ? 1 : -1;
    const int y = corner == laLeftBottom || corner == laRightBottom ? 1 : -1;
    const bool right = XX * x + XY * y > 0, bottom = YX * x + YY * y > 0;
    if (right)
        return bottom ? laRightBottom : laRightTop;
    return bottom ? laLeftBottom : laLeftTop;
}

TPixelMapping RotationMapping(TImageRotateMode mode, int width, int height)
{
    // A 100 by 50 image is now 50 wide, so the old pixel (0, 0) goes to (49, 0).
    if (mode == rtmRight)
        return {0, -1, 1, 0, {static_cast<float>(width - 1), 0}};
    return {0, 1, -1, 0, {0, static_cast<float>(height - 1)}};
}

TPixelMapping MirrorMapping(TImageMirrorMode mode, int width, int height)
{
    if (mode == mrX)
        return {-1, 0, 0, 1, {static_cast<float>(width - 1), 0}};
    return {1, 0, 0, -1, {0, static_cast<float>(height - 1)}};
}
