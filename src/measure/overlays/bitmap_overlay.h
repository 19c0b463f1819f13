#pragma once

#include "measure/overlays/overlay_frame.h"

#include <QImage>
#include <QTransform>

class QPainter;
class TIsobr;

// Another image that lies over one in its true size, such as a prosthesis over a joint. The user
// moves and turns it; it goes with its image, and is not stored.
class TkivBitmapOverlay {
public:
    TkivBitmapOverlay(const TIsobr &image, TIsobr &shown, QPointF center, const TOverlayFrame &view);

    bool Visible = true;
    void Draw(QPainter &canvas, const TOverlayFrame &view) const;
    bool Contains(QPointF pos, const TOverlayFrame &view) const;
    void MoveBy(QPointF delta, const TOverlayFrame &view) { FCenter += delta / view.Zoom; }
    void Turn(QPointF from, QPointF to, const TOverlayFrame &view); // with the mouse
    void Convert(const TPixelMapping &mapping);                     // follows the pixels to their new places

private:
    bool HasSize() const; // not when the image has lost its calibration
    QTransform Place(const TOverlayFrame &view) const;

    const TIsobr &FIsobr; // below it, which owns it
    QImage FBitmap;       // bright pixels are transparent
    QTransform FPose;     // of its pixels around the centre, in millimetres of the image
    QPointF FCenter;      // in pixels of the image
};
