#pragma once

#include "image_model/image/isobr.h"
#include "measure/overlays/overlay_frame.h"

#include <QImage>
#include <QPolygonF>

class QPainter;

// Another image that lies over a view's one in its true size, such as a prosthesis over a joint.
// The user moves and turns it; it belongs to the view and is not stored.
class TkivBitmapOverlay {
public:
    TkivBitmapOverlay(const IIsobr &image, TIsobr &shown, QPointF center, const TOverlayFrame &view);

    void Draw(QPainter &canvas, const TOverlayFrame &view) const;
    bool Contains(QPointF pos, const TOverlayFrame &view) const
    {
        return Corners(view).containsPoint(pos, Qt::WindingFill);
    }
    void MoveBy(QPointF delta, const TOverlayFrame &view) { FCenter += delta / view.Zoom; }
    void Turn(QPointF from, QPointF to, const TOverlayFrame &view); // with the mouse

private:
    QPolygonF Corners(const TOverlayFrame &view) const; // clockwise from the upper left one

    const IIsobr FIsobr; // below it
    QImage FBitmap;      // bright pixels are transparent
    double FScale;       // millimetres of its pixels
    QPointF FCenter;     // on the image
    double FAngle = 0;
};
