#pragma once

#include "measure/overlays/bitmap_overlay.h"

class QMouseEvent;
class TImageView;

// Moves a picture that lies over a view's image with the right button, and turns it with the left
// one and a modifier key.
class TBitmapOverlayHand {
public:
    explicit TBitmapOverlayHand(TImageView &view) : FView(view) {}

    void SetBitmapOverlay(std::unique_ptr<TkivBitmapOverlay> value);
    void SetVisible(bool value);
    // They answer whether the event was for the picture.
    bool Press(const QMouseEvent &event);
    bool Move(const QMouseEvent &event);
    bool Release();
    void Draw(QPainter &canvas) const;

private:
    enum TDrag : std::uint8_t { dgNone, dgMove, dgTurn };

    TImageView &FView;
    std::unique_ptr<TkivBitmapOverlay> FBitmapOverlay;
    bool FVisible = true;
    TDrag FDrag = dgNone;
    QPointF FMousePos;
};
