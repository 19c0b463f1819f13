#pragma once

#include "image_model/geometry/plane_geometry.h"

#include <array>
#include <cstdint>
#include <span>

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

// A canvas point in the frame of the whole zoomed image.
TPoint ShiftZoomPointPos(TPoint point, const TImageCanvasPos &pos, double zoom);
TPoint ShiftZoomPoint(TPoint point, TPointF origin, TPointF offset, double zoom);
TPointF ZoomPointInRect(TPointF origin, TPointF point, const TRectF &rect, double zoom);
TPointF RescalePoint(TPoint point, TPointF offset1, TPointF offset2, double scale, double zoom);
TPointF ScalePointFromOrigin(TPointF point, TPointF offset, TPointF origin, double scale);
TPointF UnscalePointFromOrigin(TPointF point, TPointF origin, TPointF offset, double scale);
ThxLine2D ScaleLineFromOrigin(const ThxLine2D &line, TPointF offset, TPointF origin, double scale);
ThxLine2D UnscaleLineFromOrigin(const ThxLine2D &line, TPointF origin, TPointF offset, double scale);
TPointF PointToPointF(TPoint point);
TPoint PointFToPoint(TPointF point);
TRect RectFToRect(const TRectF &rect);
TPointF OffsetPointF(TPoint point, TPointF delta);

// The corner of a value label from which its link line leaves.
enum TLabelLinkAngle : std::uint8_t { laLeftTop, laLeftBottom, laRightTop, laRightBottom };

struct TLabelCorner {
    TPoint Pos;
    TLabelLinkAngle Angle;
};
// Clockwise from the top left: of equally near corners the first one counts.
std::array<TLabelCorner, 4> LabelCorners(const TRect &label);

// The label corner and the image point that lie nearest to each other on the
// canvas; without points laLeftBottom, and pointIndex stays.
TLabelLinkAngle FindLabelLinkCorner(std::span<const TPointF> points, const TRect &label, int &pointIndex,
                                    const TImageViewArea &area);

// The step of a mouse drag on a window value: it grows with the value's thousands.
int ScaleByThousands(int value, int delta);
