/*
 * Turns mouse events into changes of the overlays on a view's image. FHeld is the overlay in hand:
 * Press takes an existing one and StartDrawing a new one, Move drags it, and Release or LetGo
 * gives it up. A new overlay joins the image only through AddOverlay, after EndDrawing accepts it
 * and, for some, after its text is typed. A two-armed overlay waits between its arms with
 * FAwaitsArm set, while an application-wide event filter watches for clicks elsewhere.
 */
#include "viewer/panels/overlays/overlay_hand.h"

#include "foundation/application.h"
#include "image_model/image/cursors.h"
#include "measure/overlays/overlay_canvas.h"
#include "measure/regions/ismer_list.h"
#include "viewer/panels/overlays/overlay_notices.h"
#include "viewer/panels/panel_image.h"

#include <QApplication>
#include <QMenu>

#include <cstdlib>
#include <utility>

namespace {

constexpr int DeadZone = 5; // pixels

bool OnlyPressed(const QMouseEvent &event, Qt::MouseButton button)
{
    // At a press, buttons() already includes the new button, so equality means that no other one
    // was down.
    return event.button() == button && event.buttons() == Qt::MouseButtons(button)
           && !(event.modifiers() & (Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier));
}

} // namespace

// The result is empty alike for no image, hidden measurements and no hit, so callers need one
// check.
TOverlayHand::TFound TOverlayHand::Find(QPoint pos) const
{
    const IIsobr image = FView.IsobrView();
    if (!image || !(FView.ParentPanel()->ShowInfoMode() & imIsmerVisible))
        return {};
    const TOverlayFrame frame = FView.OverlayFrame();
    const TOverlayList &overlays = image->OverlayList();
    for (int i = overlays.Count() - 1; i >= 0; --i) // the topmost first
        if (const TOverlayHit hit = overlays.Items(i)->HitTest(pos, frame))
            return {overlays.Items(i), hit};
    return {};
}

void TOverlayHand::StartDrawing(std::shared_ptr<TkivImageOverlay> overlay, QPoint pos)
{
    // Ends whatever was in hand: a change is kept, a half-drawn overlay is dropped.
    LetGo();
    if (!FView.IsobrView())
        return;
    overlay->AssignIsobr(FView.IsobrView().get()); // for its value
    FHeld = std::move(overlay);
    FHit = {opPoint, 1};
    FMousePos = pos;
    FDrawing = true;
    // A new overlay follows from the first pixel; the dead zone only protects existing ones from a
    // shaky click.
    FInDeadZone = false;
    FView.update();
}

bool TOverlayHand::Press(const QMouseEvent &event)
{
    if (FAwaitsArm) {
        if (event.button() != Qt::LeftButton) {
            LetGo();
            return true;
        }
        // The wait must end first, as Move ignores the mouse while it lasts. FDrawing stays true,
        // so the next release comes to EndDrawing again.
        AwaitArm(false);
        FHeld->StartNextArm(event.pos(), FView.OverlayFrame());
        FHit = {opPoint, 3};
        FMousePos = event.pos();
        return true;
    }
    if (FHeld)
        return true; // another button during a drag
    if (!OnlyPressed(event, Qt::RightButton))
        return false;
    const auto [overlay, hit] = Find(event.pos());
    if (!overlay)
        return false;
    FHeld = overlay;
    FHit = hit;
    FMousePos = event.pos();
    FInDeadZone = true;
    FMoved = false;
    if (hit.Part == opBody || hit.Part == opLabel)
        FView.SetMeasuringCursor(Qt::DragMoveCursor);
    // DrawOthers now leaves the held overlay out, so the image has to be drawn again without it.
    FView.RepaintImage();
    return true;
}

bool TOverlayHand::Move(const QMouseEvent &event)
{
    if (!FHeld)
        return false;
    const QPoint delta = event.pos() - FMousePos;
    // A shift of (4, 4) is ignored and (5, 0) starts the drag. FMousePos stays at the press until
    // then, so the first Drag covers the whole way.
    if (FAwaitsArm || (FInDeadZone && std::abs(delta.x()) < DeadZone && std::abs(delta.y()) < DeadZone))
        return true;
    FInDeadZone = false;
    FMoved = FMoved || !delta.isNull();
    FHeld->Drag(FHit, FMousePos, event.pos(), FView.OverlayFrame());
    FMousePos = event.pos();
    FView.update();
    return true;
}

bool TOverlayHand::Release(const QMouseEvent &event)
{
    if (!FHeld)
        return false;
    if (FDrawing) {
        if (event.button() == Qt::LeftButton && !FAwaitsArm)
            EndDrawing(event);
        return true;
    }
    if (event.button() != Qt::RightButton)
        return true;
    // Finish clears both members, so they are copied first; the copy also keeps the overlay alive
    // for the menu.
    const auto overlay = FHeld;
    const bool moved = FMoved;
    Finish();
    // A right click without movement opens the menu, provided that the overlay is still in the
    // image after Finish has told the view.
    if (!moved && FView.IsobrView()->OverlayList().IndexOf(overlay.get()) >= 0)
        ShowMenu(overlay, event.globalPosition().toPoint());
    return true;
}

// The end of a change: the image has it already.
void TOverlayHand::Finish()
{
    // The image comes from the view, so the view must still show the one that the held overlay
    // belongs to.
    const IIsobr image = FView.IsobrView();
    if (FMoved)
        image->SetModified(true);
    FHeld.reset();
    FMoved = false;
    FView.SetMeasuringCursor(QCursor());
    FView.OverlaysEdited();
}

void TOverlayHand::EndDrawing(const QMouseEvent &event)
{
    // The place of the release counts as the last step of the drag.
    Move(event);
    // Where the overlay is handed on, FHeld is emptied before the call, so a LetGo from within
    // finds nothing to drop.
    switch (FHeld->EndDrawing(FView.OverlayFrame())) {
    case odTooSmall:
        LetGo();
        break;
    case odNextArm:
        AwaitArm(true);
        break;
    case odTypeText:
        EditLabel(std::exchange(FHeld, nullptr), true);
        break;
    case odFinished:
        FView.AddOverlay(std::exchange(FHeld, nullptr));
        break;
    }
    // Still true only when the overlay waits for its next arm.
    FDrawing = FHeld != nullptr;
    FMoved = false;
}

// The overlay must have an edited label. The handler holds its own references to the overlay and
// the image, so both outlast a change of the view's image while the editor is open.
void TOverlayHand::EditLabel(const std::shared_ptr<TkivImageOverlay> &overlay, bool isNew)
{
    const TOverlayFrame frame = FView.OverlayFrame();
    const TOverlayLabel &label = *overlay->EditedLabel();
    const QPointF pos = label.Rect(frame).topLeft();
    const IIsobr image = FView.IsobrView();
    TMeasuringText text;
    text.Pos = {static_cast<int>(pos.x()), static_cast<int>(pos.y())};
    text.FontHeight = label.FontHeight(frame);
    text.Text = label.Text;
    // DrawHeld shows the new overlay through FTyped while its text is typed, as it is not in the
    // image yet.
    if (isNew)
        FTyped = overlay;
    FView.OpenTextEditor(text, [=, this](const QString &typed, bool accepted) {
        FTyped.reset();
        // A refused new overlay is never added; an existing one keeps its old text.
        if (!accepted)
            return FView.update();
        TOverlayLabel &edited = *overlay->EditedLabel();
        const bool changed = std::exchange(edited.Text, typed) != typed;
        overlay->TextEdited(frame);
        if (isNew) {
            FView.AddOverlay(overlay);
        } else if (changed && image->OverlayList().IndexOf(overlay.get()) >= 0) {
            // Reached only when the text really changed and the overlay was not deleted in the
            // meantime.
            image->SetModified(true);
            FView.OverlaysEdited();
        }
    });
}

bool TOverlayHand::DblClick(const QMouseEvent &event)
{
    if (FHeld)
        return true;
    const auto [overlay, hit] = Find(event.pos());
    // Relies on the order of the part enum: values from opLabel on count as the label.
    if (!overlay || !overlay->EditedLabel() || hit.Part < opLabel)
        return false;
    EditLabel(overlay, false);
    return true;
}

bool TOverlayHand::Hover(QPoint pos)
{
    switch (Find(pos).Hit.Part) {
    case opNone:
        return false;
    case opPoint:
        FView.SetMeasuringCursor(ImageCursor(crPencil));
        break;
    case opLabelTop:
    case opLabelBottom:
        FView.SetMeasuringCursor(Qt::SizeVerCursor);
        break;
    default:
        FView.SetMeasuringCursor(QCursor());
    }
    return true;
}

void TOverlayHand::LetGo()
{
    // Comes before the check of FHeld so that the event filter never stays installed.
    AwaitArm(false);
    if (!FHeld)
        return;
    if (std::exchange(FDrawing, false)) {
        FHeld.reset();
        FView.SetMeasuringCursor(QCursor());
        FView.update();
    } else {
        Finish();
    }
}

void TOverlayHand::ShowMenu(const std::shared_ptr<TkivImageOverlay> &overlay, QPoint globalPos)
{
    const IIsobr image = FView.IsobrView();
    // The list is taken when the menu opens, so a later change of selection does not alter what is
    // deleted.
    const std::vector<IIsobr> images = FView.ParentPanel()->GetListActiveImages()->Images();
    auto *menu = new QMenu(&FView);
    // popup() returns at once, so the menu has to delete itself.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    ConnectHandler(menu->addAction(QStringLiteral("Удалить")), &QAction::triggered, &FView, [=, this] {
        DeleteImageOverlay(image, overlay.get());
        FView.RepaintImage();
    });
    ConnectHandler(menu->addAction(QStringLiteral("Удалить все")), &QAction::triggered, &FView, [=, this] {
        DeleteMeasurements(images);
        FView.RepaintImage();
    });
    menu->popup(globalPos);
}

void TOverlayHand::AwaitArm(bool value)
{
    if (FAwaitsArm == value)
        return;
    FAwaitsArm = value;
    if (value)
        qApp->installEventFilter(this);
    else
        qApp->removeEventFilter(this);
}

// A click elsewhere gives up the angle, and does nothing else.
bool TOverlayHand::eventFilter(QObject *watched, QEvent *event)
{
    // Qt offers a press to the window object before the widget; that one passes, and so does a
    // press on the view itself, which Press handles.
    if (event->type() != QEvent::MouseButtonPress || !watched->isWidgetType() || watched == &FView)
        return false;
    LetGo();
    return true;
}

void TOverlayHand::DrawOthers(QPainter &canvas) const
{
    const TOverlayCanvas target(canvas, FView.OverlayFrame());
    // The view must have an image when this is called.
    for (const auto &overlay : FView.IsobrView()->OverlayList())
        if (overlay != FHeld)
            overlay->Draw(target);
}

void TOverlayHand::DrawHeld(QPainter &canvas) const
{
    for (const auto &overlay : {FHeld, FTyped})
        if (overlay)
            overlay->Draw(TOverlayCanvas(canvas, FView.OverlayFrame()));
}
