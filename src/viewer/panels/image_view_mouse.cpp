/*
 * Turns the mouse events of one image view into work on its image. A press, move or release is
 * offered in the same order to the 3D cursor, the measuring tool that holds the mouse, the two
 * overlay hands and the window's own handlers, and the first taker ends the search. What is left
 * over becomes a drag: the press picks FMouseEventMode, the moves act by it, and the release
 * resets it and decides whether a popup menu follows. Tools and overlays that change an image also
 * report it here, so that other views of it are repainted. FMeasuringTool is a bare pointer into
 * the image's tool list and is read through MeasuringTool().
 */
#include "viewer/panels/image_view.h"

#include "foundation/window_commands.h"
#include "image_model/image/cursors.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "viewer/panels/overlays/bitmap_overlay_hand.h"
#include "viewer/panels/overlays/overlay_hand.h"
#include "viewer/panels/overlays/overlay_notices.h"
#include "viewer/panels/panel_image.h"
#include "viewer/panels/scroll_bar.h"
#include "viewer/panels/text_editor.h"

#include <QMenu>

#include <cstdlib>
#include <utility>

namespace {

constexpr int DeadZone = 5; // pixels

// Keypads and keyboard layouts have modifiers of their own.
Qt::KeyboardModifiers Modifiers(const QMouseEvent &event)
{
    return event.modifiers() & (Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier);
}

TMeasuringMouse MeasuringMouse(const QMouseEvent &event)
{
    return {ToPoint(event.pos()), event.button(), event.buttons(), Modifiers(event)};
}

// The test is a range, so it depends on the order in which the enumerators are declared: a mode
// put between these two gets a dead zone and is handled by Drag.
bool HasDeadZone(TMouseButtonEventMode mode)
{
    return mode >= bmWindowWidthCenter && mode <= bmDragImage;
}

void Popup(QMenu *menu, const QMouseEvent &event)
{
    // popup() returns at once, so the release handler finishes while the menu is open. A null menu
    // shows nothing.
    if (menu)
        menu->popup(event.globalPosition().toPoint());
}

} // namespace

// The list is searched for the address before the tool is touched, so a pointer to a deleted tool
// yields null instead of being dereferenced.
ThxCustomMeasuringTool *TImageView::MeasuringTool() const
{
    // Another window may have deleted it meanwhile.
    return FMeasuringTool && FItem && FItem->Isobr->MeasuringToolList().Contains(FMeasuringTool)
               ? FMeasuringTool
               : nullptr;
}

// A click can lead to a dialog.
bool TImageView::event(QEvent *event)
{
    const TWindowCommand command(this);
    return QWidget::event(event);
}

void TImageView::mousePressEvent(QMouseEvent *event)
{
    if (FParentPanel->ScrollBar().isVisible()) { // the keys are for that
        setFocus(Qt::MouseFocusReason);
        if (!isVisible())
            return; // the edit that lost the focus has asked for a grid without this view
    }
    if (Mouse3DCursor(*event))
        return;
    const Qt::MouseButton button = event->button();
    // When the button just pressed is the sole one down, no earlier drag can still be running and
    // a leftover mode is stale.
    if (event->buttons() == button) // the end of an earlier drag can go to a dialog
        FMouseEventMode = bmModeNone;
    FMouseWheel = false;
    // A second button is ignored once a drag is under way. Within the dead zone FFirstMouseMove is
    // still true, so the press passes and left plus right can become scrolling.
    if (!FFirstMouseMove && FMouseEventMode != bmModeNone)
        return;
    FMouseCaptured = true;
    // A tool still being drawn keeps the mouse between clicks, so its next point arrives here and
    // not as a new drag.
    if (const auto tool = MeasuringTool()) {
        tool->MouseDown(*this, MeasuringMouse(*event), FItem->IsobrPanelData.ImageViewArea);
        return;
    }
    if (!OnPaintDrawing && (FBitmapOverlayHand->Press(*event) || FOverlayHand->Press(*event))) {
        SetActive(true);
        return;
    }
    FMouseEventMode = bmModeNone;
    // An empty cell of such a panel has nothing to drag; the press just activates the panel.
    if (!FItem && FParentPanel->PanelType() == ptView) {
        FParentPanel->SetActive(true);
        return;
    }
    SetActive(true);
    if (OnMouseDown)
        OnMouseDown(*this, *event);
    else
        PressImage(*event);
}

// Decides what a press on the picture means: drawing goes first, then both buttons together, then
// selecting with the left one, then a measuring tool, and at last a plain drag.
void TImageView::PressImage(QMouseEvent &event)
{
    constexpr auto bothButtons = Qt::LeftButton | Qt::RightButton;
    const bool isLeft = event.button() == Qt::LeftButton;
    if (OnPaintDrawing)
        return StartDrag(event);
    // buttons() already includes the new button: with left held, pressing right gives button()
    // right and buttons() left and right, which starts scrolling.
    if (event.button() & bothButtons && (event.buttons() & bothButtons) == bothButtons) {
        SaveMousePos = event.pos();
        FMouseEventMode = bmScrollImages;
    } else if (isLeft && IsSelecting(event)) {
        SetSelected(!Selected());
    } else if (!CaptureMeasuringTool(event)) {
        StartDrag(event);
    }
}

bool TImageView::IsSelecting(const QMouseEvent &event) const
{
    return OverSelectMark(event.pos()) || event.modifiers() & Qt::ControlModifier;
}

// Just the mark's top left corner is compared, so everything to the right of it and below it in
// the view counts as the mark.
bool TImageView::OverSelectMark(QPoint pos) const
{
    const QPoint mark = GetSelectMarkRect().topLeft();
    return pos.x() >= mark.x() && pos.y() >= mark.y();
}

// Tools that the panel does not show stay where they are.
bool TImageView::ShowsMeasuringTools() const
{
    return FItem && FParentPanel->ShowInfoMode() & imIsmerVisible;
}

// True when a tool, old or new, has taken the mouse; false lets the caller start a drag. The tool
// ID is fetched before the visibility check because fetching it can switch the tools on.
bool TImageView::CaptureMeasuringTool(const QMouseEvent &event)
{
    if (!FItem || !FParentPanel->CanMeasure())
        return false;
    const int toolID = FParentPanel->AnalisImageForm().GetMeasuringToolID(this, event); // may show them
    if (!ShowsMeasuringTools())
        return false;
    FMeasuringTool = FItem->Isobr->MeasuringToolList().MouseCaptured(*this, MeasuringMouse(event),
                                                                     static_cast<std::uint16_t>(toolID),
                                                                     FItem->IsobrPanelData.ImageViewArea);
    if (FMeasuringTool)
        RepaintImage();
    return FMeasuringTool;
}

void TImageView::StartDrag(QMouseEvent &event)
{
    TMouseButtonEventMode leftMode = bmModeNone, rightMode = bmModeNone;
    TViewMouseEvent handler;
    FParentPanel->AnalisImageForm().GetMouseDownEvent(FParentPanel, leftMode, rightMode, handler);
    // SaveMousePos follows the mouse during the drag, while FSavePoint0 keeps the point of the
    // press for zooming.
    SaveMousePos = FSavePoint0 = event.pos();
    // The middle button returns with this still false, so its window change starts at the first
    // move, without a dead zone.
    FFirstMouseMove = false;
    if (event.button() == Qt::MiddleButton) {
        FMouseEventMode = bmWindowWidthCenter;
        return;
    }
    FMouseEventMode = event.button() == Qt::RightButton ? rightMode : leftMode;
    FFirstMouseMove = HasDeadZone(FMouseEventMode);
    if (handler && (FMouseEventMode == bmIsmer || FMouseEventMode == bmDragImagePrint))
        handler(*this, event);
}

void TImageView::mouseMoveEvent(QMouseEvent *event)
{
    // The branch is empty instead of a return because the pixel value below is to be shown in this
    // case too.
    if (Mouse3DCursor(*event)) {
    } else if (const auto tool = MeasuringTool()) {
        tool->MouseMove(*this, MeasuringMouse(*event), FItem->IsobrPanelData.ImageViewArea);
        // What is being drawn lies over the ready picture, so a repaint is enough and the picture
        // is not rendered anew.
        update();
    } else if (FBitmapOverlayHand->Move(*event) || FOverlayHand->Move(*event)) {
        ; // below the pixel's value follows
    } else if (OnMouseMove) {
        OnMouseMove(*this, *event);
    } else {
        MoveMouse(*event);
    }
    // Last: a drag moves the image below the mouse.
    FParentPanel->AnalisImageForm().ShowPixelValue(event->pos().x(), event->pos().y(), this);
}

void TImageView::MoveMouse(QMouseEvent &event)
{
    // Without a button down the release went elsewhere, and the mode must not act on mere
    // hovering.
    if (!event.buttons())
        FMouseEventMode = bmModeNone;
    const QPoint delta = event.pos() - SaveMousePos;
    if (HasDeadZone(FMouseEventMode)) {
        // SaveMousePos stays put inside the dead zone, so no movement is lost: after a press at x
        // = 100 a move to 104 does nothing, one to 106 drags by 6, and one to 109 by 3 more.
        if (FFirstMouseMove && std::abs(delta.x()) < DeadZone && std::abs(delta.y()) < DeadZone)
            return;
        FFirstMouseMove = false;
        SaveMousePos = event.pos();
        Drag(delta);
    } else if (FMouseEventMode == bmScrollImages) {
        SaveMousePos = event.pos();
        ScrollByMouse(delta.y(), event.modifiers());
    } else {
        Hover(event);
    }
}

void TImageView::Drag(QPoint delta)
{
    switch (FMouseEventMode) {
    case bmWindowWidthCenter:
        SetScreenCursor(ImageCursor(crJarkKontr));
        FParentPanel->ChangeWindowWidthCenter(delta.x(), delta.y());
        break;
    case bmZoom:
        SetScreenCursor(ImageCursor(crZoom));
        FParentPanel->ZoomImages(delta.y(), true, FSavePoint0);
        break;
    case bmMoveImage:
        SetScreenCursor(Qt::SizeAllCursor);
        FParentPanel->MoveImages(delta.x(), delta.y());
        break;
    // Here only the cursor changes; the panel is not told of the movement.
    case mbSizeImages:
        SetScreenCursor(Qt::SizeAllCursor);
        break;
    default:
        SetScreenCursor(Qt::DragMoveCursor);
    }
}

// With Ctrl or Shift the vertical movement turns the frames of a cine image, one per pixel: from
// frame 10 a delta of 3 leads to 13. Without a visible frame bar the keys make no difference and
// the panel scrolls.
void TImageView::ScrollByMouse(int delta, Qt::KeyboardModifiers modifiers)
{
    if (FScrollBar && FScrollBar->isVisible() && modifiers & (Qt::ControlModifier | Qt::ShiftModifier))
        FScrollBar->setValue(FScrollBar->Position() + delta);
    else if (delta != 0)
        FParentPanel->ScrollImages(FParentPanel->ScrollPos() + delta);
}

void TImageView::Hover(QMouseEvent &event)
{
    QCursor cursor;
    TViewMouseEvent handler;
    FParentPanel->AnalisImageForm().GetMouseMoveEvent(cursor, handler);
    if (FMouseEventMode == bmModeNone) {
        FCursor = OverSelectMark(event.pos()) ? QCursor(Qt::PointingHandCursor) : cursor;
        // Handing over the current cursor again makes SetScreenCursor choose anew, now with the
        // changed FCursor.
        SetScreenCursor(FScreenCursor);
    }
    if (handler)
        handler(*this, event);
    if (FMouseEventMode == bmDragImagePrint)
        SetScreenCursor(Qt::DragMoveCursor);
    else if (FMouseEventMode == bmModeNone && ShowsMeasuringTools() && !FOverlayHand->Hover(event.pos()))
        FItem->Isobr->MeasuringToolList().MouseMoveUnCaptured(*this, MeasuringMouse(event),
                                                              FItem->IsobrPanelData.ImageViewArea);
}

void TImageView::mouseReleaseEvent(QMouseEvent *event)
{
    if (Mouse3DCursor(*event))
        return;
    if (const auto tool = MeasuringTool()) {
        ReleaseMeasuringTool(*tool, *event);
        return;
    }
    if (FBitmapOverlayHand->Release() || FOverlayHand->Release(*event)) {
        FMouseEventMode = bmModeNone;
        FMouseCaptured = FFirstMouseMove = false;
        return;
    }
    if (OnMouseUp)
        OnMouseUp(*this, *event);
    // EndDrag stands first because it must reset the mode even when the wheel was turned. Turning
    // it with the button held means the release was no click, so no menu opens.
    const bool popup = EndDrag(*event) && !FMouseWheel;
    // These are cleared after EndDrag, which reads both.
    FMouseCaptured = FFirstMouseMove = false;
    SetScreenCursor(QCursor());
    if (popup)
        Popup(FParentPanel->AnalisImageForm().GetSelectPopupMenu(FParentPanel), *event);
}

// Tells a right click from a drag by the mode that the press had set.
bool TImageView::EndDrag(QMouseEvent &event)
{
    // The mode is reset before the handler runs, so whatever the handler opens finds no drag in
    // progress.
    const TMouseButtonEventMode mode = std::exchange(FMouseEventMode, bmModeNone);
    const bool rightButton = event.button() == Qt::RightButton;
    if (mode == bmIsmer || mode == bmDragImagePrint) {
        bool answer = false;
        TViewMouseEvent handler;
        FParentPanel->AnalisImageForm().GetMouseUpEvent(answer, handler);
        if (handler)
            handler(*this, event);
        // The window's answer means opposite things: when measuring it suppresses the menu, when
        // dragging to print it asks for it, whatever the button.
        return mode == bmIsmer ? rightButton && !answer : answer;
    }
    // FFirstMouseMove still being true means the dead zone was never left: a right press at (100,
    // 100) released at (103, 102) opens the menu, but not after a detour to (110, 100).
    if (HasDeadZone(mode))
        return rightButton && FFirstMouseMove;
    // After scrolling with both buttons, the first release is refused by its mode and clears
    // FMouseCaptured, which in turn refuses the second.
    return rightButton && FMouseCaptured && mode != bmScrollImages;
}

void TImageView::ReleaseMeasuringTool(ThxCustomMeasuringTool &tool, const QMouseEvent &event)
{
    // A handle of its own, since the edit must be booked to this image even if FItem changes
    // during MouseUp.
    const IIsobr image = FItem->Isobr;
    TMouseUpResult result = murToolNotChanged;
    tool.MouseUp(*this, MeasuringMouse(event), FItem->IsobrPanelData.ImageViewArea, result);
    // The tool needs more points and keeps the mouse, so FMeasuringTool must stay set.
    if (result == murNewToolInProcessing)
        return;
    // Cleared before MeasuringToolEdited, which may remove the tool from the list.
    FMeasuringTool = FSaveMeasuringTool = nullptr;
    FMouseCaptured = false;
    SetScreenCursor(QCursor());
    MeasuringToolEdited(image, tool, result);
    // An unchanged tool was merely clicked. It is remembered so that its menu can delete it
    // through DeleteMeasuringTool.
    if (result == murToolNotChanged) {
        FSaveMeasuringTool = &tool;
        Popup(FParentPanel->AnalisImageForm().GetMeasuringToolsPopupMenu(tool), event);
    }
}

// Books the outcome of an edit: the tool is removed or the image marked as modified, then the
// panels are repainted. After a removal the tool must not be touched again; the last branch is for
// a different result.
void TImageView::MeasuringToolEdited(const IIsobr &image, ThxCustomMeasuringTool &tool, TMouseUpResult result)
{
    RepaintImage();
    if (result == murToolNotChanged)
        return;
    if (result == murNewToolRemove)
        image->MeasuringToolList().Remove(&tool);
    else
        image->SetModified(true);
    if (FDestroying)
        return; // the other panels may be gone
    // Others can show the image too, and labels of other slices a volume that has changed.
    if (IPanelImageOwner *const owner = FParentPanel->PanelImageOwner())
        for (TPanelImage *panel : owner->ImagePanels())
            panel->RepaintPanel();
    if (result == murNewToolEndProcMSReset)
        FParentPanel->AnalisImageForm().MeasuringToolCreated(&tool);
}

void TImageView::LetGoOfMeasuringTool()
{
    // The text is accepted while the view still shows its image, before the tools are let go.
    if (FTextEditor)
        FTextEditor->Finish(true);
    FOverlayHand->LetGo();
    FBitmapOverlayHand->Release();
    if (const auto tool = MeasuringTool()) {
        TIsobr &image = *FItem->Isobr;
        // Read before the removal below, after which the tool must not be used.
        if (tool->Changed)
            image.SetModified(true);
        tool->MouseCaptured = false;
        if (tool->Drawing())
            image.MeasuringToolList().Remove(tool);
    }
    FMeasuringTool = FSaveMeasuringTool = nullptr;
}

// A finished tool that merely has the mouse is left alone; only one still being drawn is removed.
void TImageView::DropHalfDrawnTool()
{
    const auto tool = MeasuringTool();
    if (!tool || !tool->Drawing())
        return;
    FItem->Isobr->MeasuringToolList().Remove(tool);
    FMeasuringTool = nullptr;
    FMouseCaptured = false;
    SetScreenCursor(QCursor());
    RepaintImage();
}

void TImageView::OpenTextEditor(const TMeasuringText &text,
                                const std::function<void(const QString &text, bool accepted)> &finished)
{
    // A view has one editor at a time; opening another accepts the text typed so far.
    if (FTextEditor)
        FTextEditor->Finish(true);
    FTextEditor = new TViewTextEditor(this, text, GetMeasuringFontName(), finished);
}

void TImageView::DrawOverlay(const std::shared_ptr<TkivImageOverlay> &overlay, QPoint pos)
{
    // The press handler runs while StartDrag's mode is set. Dropping that mode leaves the rest of
    // the drag to the overlay hand.
    FMouseEventMode = bmModeNone;
    FOverlayHand->StartDrawing(overlay, pos);
}

void TImageView::OverlaysEdited()
{
    RepaintImage();
    if (!FDestroying) // the other windows may be gone
        OverlayChanged(IsobrView());
}

void TImageView::AddOverlay(const std::shared_ptr<TkivImageOverlay> &overlay)
{
    const IIsobr image = IsobrView();
    if (!image)
        return;
    image->ADDOverlay(overlay);
    OverlaysEdited();
    if (!FDestroying)
        FParentPanel->AnalisImageForm().ImageOverlayCreated(*this, overlay);
}

void TImageView::EditText(ThxCustomMeasuringTool &tool, TMeasuringText text)
{
    if (FMeasuringTool == &tool) {
        // The tool gives up the mouse before the editor opens, or the next clicks on the view
        // would still go to it.
        FMeasuringTool = nullptr;
        tool.MouseCaptured = FMouseCaptured = false;
        SetScreenCursor(QCursor());
    }
    // The image is captured as a handle of its own, but the tool by reference, and it can be
    // deleted while the user types. So the list is asked first, and a text for a vanished tool is
    // dropped.
    OpenTextEditor(
        text, [this, image = FItem->Isobr, &tool, edited = text.Edited](const QString &typed, bool accepted) {
            if (image->MeasuringToolList().Contains(&tool))
                MeasuringToolEdited(image, tool, edited(typed, accepted));
        });
    RepaintImage();
}

bool TImageView::ShowAddParams(ThxCustomMeasuringTool &tool)
{
    return FParentPanel->AnalisImageForm().ShowMeasuringParams(tool);
}

// The second press of a double click does nothing else.
void TImageView::mouseDoubleClickEvent(QMouseEvent *event)
{
    FMouseWheel = false;
    if (OnPaintDrawing) // quick clicks draw too
        return mousePressEvent(event);
    if (event->button() != Qt::LeftButton || MeasuringTool() || OverSelectMark(event->pos()))
        return; // the release still places a point of the tool
    if (FOverlayHand->DblClick(*event))
        return;
    if (ShowsMeasuringTools()
        && FItem->Isobr->MeasuringToolList().DblClick(*this, ToPoint(event->pos()),
                                                      FItem->IsobrPanelData.ImageViewArea))
        return;
    // A double click with Ctrl counts as selecting and is not reported to the window.
    if (!IsSelecting(*event))
        FParentPanel->AnalisImageForm().ImageDblClick(this);
}

bool TImageView::MouseWheel(int notches)
{
    if (!FScrollBar || !FScrollBar->isVisible())
        return false;
    FMouseWheel = true;
    // One event moves one frame, however many notches it brings: at frame 7, -3 leads to 8 and 2
    // leads to 6.
    FScrollBar->setValue(FScrollBar->Position() + (notches < 0 ? 1 : -1));
    return true;
}

void TImageView::DeleteMeasuringTool(bool all)
{
    if (!FItem)
        return;
    ThxMeasuringToolList &tools = FItem->Isobr->MeasuringToolList();
    if (all)
        tools.Clear();
    else if (const auto tool = std::exchange(FSaveMeasuringTool, nullptr))
        tools.Remove(tool);
    else
        return;
    FItem->Isobr->SetModified(true);
    RepaintImage();
}

void TImageView::SetMeasuringCursor(const QCursor &cursor)
{
    SetScreenCursor(cursor);
}

void TImageView::SetScreenCursor(const QCursor &cursor)
{
    FScreenCursor = cursor;
    // A default QCursor has the arrow shape, so SetScreenCursor(QCursor()) returns to the cursor
    // that Hover chose.
    const QCursor &shown = cursor.shape() == Qt::ArrowCursor ? FCursor : cursor;
    if (shown != this->cursor())
        setCursor(shown);
}
