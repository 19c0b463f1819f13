#pragma once

#include "measure/overlays/overlay_frame.h"

#include <QRectF>
#include <QString>

class TOverlayCanvas;

// What of an overlay lies under the mouse.
enum TOverlayPart : std::uint8_t { opNone, opBody, opPoint, opLabel, opLabelTop, opLabelBottom };
struct TOverlayHit {
    TOverlayPart Part = opNone;
    int Point = 0;
    explicit operator bool() const { return Part != opNone; }
};

// A text on an overlay. It grows with the image. Values stand in a box; free texts have a shadow
// instead and no margins.
class TOverlayLabel {
public:
    TOverlayLabel(bool boxed = true) : FBoxed(boxed) {}
    TOverlayLabel(bool boxed, const TOverlayFrame &view, QPointF pos, double fontHeight);

    QRectF Rect(const TOverlayFrame &view) const;
    int FontHeight(const TOverlayFrame &view) const;
    void PlaceAt(QPointF topLeft, const TOverlayFrame &view);
    void MoveBy(QPointF delta, const TOverlayFrame &view) { FPos.MoveBy(delta, view); }
    void Convert(const TPixelMapping &mapping) { FPos.Convert(mapping); }
    TOverlayHit HitTest(QPointF pos, const TOverlayFrame &view) const;
    void Drag(const TOverlayHit &hit, QPointF from, QPointF to, const TOverlayFrame &view);
    void Draw(const TOverlayCanvas &canvas) const;

    void LoadFromStream(TByteStream &stream, bool older);
    void SaveToStream(TByteStream &stream) const;

    QString Text;

private:
    double Height(const TOverlayFrame &view) const { return FHeight * view.Zoom / FPos.Frame.Zoom; }

    TOverlayPoints FPos{{}, {{}}}; // the top left corner
    double FHeight = 10;
    bool FBoxed;
};
