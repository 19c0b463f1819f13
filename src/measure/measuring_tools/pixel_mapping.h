#pragma once

#include "image_model/image/image_types.h"

// Where the pixels of an image went when it was turned, mirrored or cropped.
struct TPixelMapping {
    int XX = 1, XY = 0, YX = 0, YY = 1;
    TPointF Offset;

    TPointF operator()(TPointF point) const;
    TLabelLinkAngle operator()(TLabelLinkAngle corner) const; // a box keeps its side of its point
};

// Width and height are those that the image has now.
TPixelMapping RotationMapping(TImageRotateMode mode, int width, int height);
TPixelMapping MirrorMapping(TImageMirrorMode mode, int width, int height);
inline TPixelMapping ShiftMapping(TPointF delta)
{
    return {1, 0, 0, 1, delta};
}
