#include "viewer/panels/overlays/bitmap_overlay_hand.h"

#include "viewer/panels/image_view.h"

#include <QMouseEvent>

#include <utility>

void TBitmapOverlayHand::SetBitmapOverlay(std::unique_ptr<TkivBitmapOverlay> value)
{
    FBitmapOverlay = std::move(value);
    SetVisible(true);
}

void TBitmapOverlayHand::SetVisible(bool value)
{
    FVisible = value;
    FView.update();
}

bool TBitmapOverlayHand::Press(const QMouseEvent &event)
{
    if (!FBitmapOverlay || !FVisible || !FView.IsobrView() || !FBitmapOverlay->Contains(event.pos(), FView.OverlayFrame()))
        return false;
    const bool plain = !(event.modifiers() & (Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier));
    if (event.button() == Qt::LeftButton && !plain)
        FDrag = dgTurn;
    else if (event.button() == Qt::RightButton && event.buttons() == Qt::RightButton && plain)
        FDrag = dgMove;
    FMousePos = event.pos();
    return FDrag != dgNone;
}

bool TBitmapOverlayHand::Move(const QMouseEvent &event)
{
    if (FDrag == dgNone || !FBitmapOverlay || !FView.IsobrView())
        return false;
    const QPointF from = std::exchange(FMousePos, event.pos());
    if (FDrag == dgTurn)
        FBitmapOverlay->Turn(from, FMousePos, FView.OverlayFrame());
    else
        FBitmapOverlay->MoveBy(FMousePos - from, FView.OverlayFrame());
    FView.update();
    return true;
}

bool TBitmapOverlayHand::Release()
{
    return std::exchange(FDrag, dgNone) != dgNone;
}

void TBitmapOverlayHand::Draw(QPainter &canvas) const
{
    if (FBitmapOverlay && FVisible && FView.IsobrView())
        FBitmapOverlay->Draw(canvas, FView.OverlayFrame());
}
