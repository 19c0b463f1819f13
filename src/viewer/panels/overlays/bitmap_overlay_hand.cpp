/*
 * Lets the mouse move or turn the bitmap overlay on a view's image. Press picks the kind of drag,
 * Move applies each step and Release ends it and tells the view. The overlay is fetched anew for
 * each press, move and drawing, so no pointer is kept that could outlive a change of image.
 */
#include "viewer/panels/overlays/bitmap_overlay_hand.h"

#include "measure/regions/ismer_lists.h"
#include "viewer/panels/panel_image.h"

#include <QMouseEvent>

#include <utility>

TkivBitmapOverlay *TBitmapOverlayHand::BitmapOverlay() const
{
    const IIsobr image = FView.IsobrView();
    return image && FView.ParentPanel()->ShowInfoMode() & imIsmerVisible
               ? image->IsmerLists().BitmapOverlay.get()
               : nullptr;
}

bool TBitmapOverlayHand::Press(const QMouseEvent &event)
{
    const TkivBitmapOverlay *const overlay = BitmapOverlay();
    if (!overlay || !overlay->Contains(event.pos(), FView.OverlayFrame()))
        return false;
    const bool plain = !(event.modifiers() & (Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier));
    if (event.button() == Qt::LeftButton && !plain)
        FDrag = dgTurn;
    else if (event.button() == Qt::RightButton && event.buttons() == Qt::RightButton && plain)
        FDrag = dgMove;
    FMousePos = event.pos();
    // FDrag keeps its value when neither case fits, so another button pressed over the picture
    // during a drag is still claimed.
    return FDrag != dgNone;
}

bool TBitmapOverlayHand::Move(const QMouseEvent &event)
{
    TkivBitmapOverlay *const overlay = FDrag == dgNone ? nullptr : BitmapOverlay();
    if (!overlay)
        return false;
    // Taking the old position while storing the new one makes each call apply only the step since
    // the last event.
    const QPointF from = std::exchange(FMousePos, event.pos());
    if (FDrag == dgTurn)
        overlay->Turn(from, FMousePos, FView.OverlayFrame());
    else
        overlay->MoveBy(FMousePos - from, FView.OverlayFrame());
    FView.update();
    return true;
}

bool TBitmapOverlayHand::Release()
{
    if (std::exchange(FDrag, dgNone) == dgNone)
        return false;
    FView.OverlaysEdited(); // other views can show the image too
    return true;
}

void TBitmapOverlayHand::Draw(QPainter &canvas) const
{
    if (const TkivBitmapOverlay *const overlay = BitmapOverlay())
        overlay->Draw(canvas, FView.OverlayFrame());
}
