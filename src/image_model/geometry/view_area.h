#pragma once

#include "platform/geometry2d.h"

#include <cstdint>

enum TZoomMode : std::uint8_t {
    zmMax,     // the whole image fits
    zmMin,     // the image covers the view
    zmPrevSet, // as the user left it
};

// Where an image lies in its view: canvas = image x Zoom + ImageViewPos.
struct TImageViewArea {
    TPointF ImageViewPos;
    double Zoom = 1;
    TZoomMode ZoomMode = zmMax;
};

// The same mapping seen from the first visible point:
// canvas = (image - ImageSourcePos) x zoom + ImageDestPos.
struct TImageCanvasPos {
    TPointF ImageSourcePos, ImageDestPos;
};

TPointF ImageToCanvasPoint(TPointF point, const TImageViewArea &area, float zoom);
TPointF CanvasToImagePoint(TPointF point, const TImageViewArea &area, float zoom);
TPointF ImageToPrintPoint(TPointF point, const TImageViewArea &area, float zoom, float ofsX, float ofsY,
                          float mxprn, float myprn);
TPointF CanvasToImagePosF(TPointF point, const TImageCanvasPos &pos, double zoom);
