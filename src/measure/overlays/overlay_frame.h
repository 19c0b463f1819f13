#pragma once

#include "image_model/geometry/view_area.h"
#include "measure/measuring_tools/pixel_mapping.h"

#include <QPointF>
#include <QSize>

#include <vector>

class TByteStream;

// The view in which an overlay was drawn or last changed: its points are canvas pixels there.
struct TOverlayFrame {
    TOverlayFrame() = default;
    TOverlayFrame(const TImageCanvasPos &pos, double zoom, QSize canvasSize = {})
        : Zoom(zoom), FragmOfs(pos.ImageSourcePos), CanvasOfs(pos.ImageDestPos), CanvasSize(canvasSize)
    {
    }

    QPointF ToImage(QPointF canvas) const;
    QPointF ToCanvas(QPointF image) const;
    bool operator==(const TOverlayFrame &) const = default;

    double Zoom = 1;
    TPointF FragmOfs, CanvasOfs; // the first visible point of the image, and where it is
    QSize CanvasSize;            // of a view on the screen
};

// Points that keep their place on the image in every view.
struct TOverlayPoints {
    TOverlayFrame Frame;
    std::vector<TPointF> Points;

    std::vector<QPointF> In(const TOverlayFrame &view) const;
    void MoveTo(const TOverlayFrame &view); // they stay on their places, in canvas pixels of the view
    void MoveBy(QPointF delta, const TOverlayFrame &view); // canvas pixels of the view
    void Convert(const TPixelMapping &mapping);
};

// Records of older versions have whole numbers for points.
TPointF ReadOverlayPoint(TByteStream &stream, bool older);
void WriteOverlayPoint(TByteStream &stream, TPointF point);
void ReadOverlayFrame(TByteStream &stream, bool older, TOverlayFrame &frame); // without its position
void WriteOverlayFrame(TByteStream &stream, const TOverlayFrame &frame);
