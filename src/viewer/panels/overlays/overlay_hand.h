#pragma once

#include "measure/overlays/image_overlay.h"

#include <QObject>
#include <QPoint>

class QMouseEvent;
class QPainter;
class TImageView;

// The user's hand on the overlays of a view's image: the right button moves, reshapes and offers
// to delete them; the left one draws a new one.
class TOverlayHand : public QObject {
public:
    explicit TOverlayHand(TImageView &view) : FView(view) {}

    // The new overlay follows the mouse until it is finished, and only then belongs to the image.
    void StartDrawing(std::shared_ptr<TkivImageOverlay> overlay, QPoint pos);
    // They answer whether the event was for an overlay.
    bool Press(const QMouseEvent &event);
    bool Move(const QMouseEvent &event);
    bool Release(const QMouseEvent &event);
    bool DblClick(const QMouseEvent &event);
    bool Hover(QPoint pos); // sets the cursor
    void LetGo();           // before the view turns to another image

    // All but the one that the user changes, and that one.
    void DrawOthers(QPainter &canvas) const;
    void DrawHeld(QPainter &canvas) const;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    struct TFound {
        std::shared_ptr<TkivImageOverlay> Overlay;
        TOverlayHit Hit;
    };

    TFound Find(QPoint pos) const;
    void EndDrawing(const QMouseEvent &event);
    void Finish();
    void EditLabel(const std::shared_ptr<TkivImageOverlay> &overlay, bool isNew);
    void ShowMenu(const std::shared_ptr<TkivImageOverlay> &overlay, QPoint globalPos);
    void AwaitArm(bool value);

    TImageView &FView;
    std::shared_ptr<TkivImageOverlay> FHeld, FTyped; // the second one is new and gets its text
    TOverlayHit FHit;
    QPoint FMousePos;
    bool FDrawing = false;    // FHeld is new
    bool FAwaitsArm = false;  // its next press draws another line
    bool FInDeadZone = false; // the mouse has not yet left the place of the press
    bool FMoved = false;
};
