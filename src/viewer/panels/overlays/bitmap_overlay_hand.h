#pragma once

#include <QPointF>

#include <cstdint>

class QMouseEvent;
class QPainter;
class TImageView;
class TkivBitmapOverlay;

// Moves a picture that lies over a view's image with the right button, and turns it with the left
// one and a modifier key.
class TBitmapOverlayHand {
public:
    explicit TBitmapOverlayHand(TImageView &view) : FView(view) {}

    // They answer whether the event was for the picture.
    bool Press(const QMouseEvent &event);
    bool Move(const QMouseEvent &event);
    bool Release();
    void Draw(QPainter &canvas) const;

private:
    enum TDrag : std::uint8_t { dgNone, dgMove, dgTurn };

    TkivBitmapOverlay *BitmapOverlay() const; // of the shown image; null: none is seen

    TImageView &FView;
    TDrag FDrag = dgNone;
    QPointF FMousePos;
};
