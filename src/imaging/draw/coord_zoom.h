#pragma once

#include "platform/geometry2d.h"

// How an image lies on the screen. Draw objects keep pixels of the image as it was read;
// since then it was mirrored left to right or not, turned, enlarged and moved.
struct TCoodZoom {
    int BitmapWidth = 0, BitmapHeight = 0; // as it was read
    bool Mirrored = false;
    int Turned = 0; // quarter turns counter-clockwise, after mirroring
    int OffX = 0, OffY = 0;
    double Zoom = 1;

    // Between the image as it was read and as its pixels lie now.
    TPointF Turn(TPointF point) const;
    TPointF TurnBack(TPointF point) const;
    TPoint Bmp2Scr(TPointF point) const;
    TPointF Scr2Bmp(TPoint point) const;
    TPointF ScrStep2Bmp(int dx, int dy) const; // a way instead of a place
};
