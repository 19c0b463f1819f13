/*
 * Turns the wheel and the keys into scrolling, zooming, slice thickness and deletions, and copies
 * a new overlay to the selected images. Wheel movement gathers in FWheelDelta until it makes whole
 * notches, which MouseWheel gives to the active view, the zoom or the scrolling. Keys without a
 * use here go on to QWidget.
 */
#include "viewer/frame/viewer_frame.h"

#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ismer_list.h"
#include "viewer/frame/buttons/button_panel.h"
#include "viewer/frame/buttons/slice_thickness_box.h"
#include "viewer/frame/menus/display_menus.h"
#include "viewer/panels/overlays/overlay_notices.h"

#include <QWheelEvent>

namespace {

// Qt counts the wheel in eighths of a degree, and a usual notch is 15 degrees: 15 * 8 = 120.
constexpr int Notch = 120;

} // namespace

// Comes from whatever lies under the mouse and does not need the wheel itself.
void TframeAnalisIsobr::wheelEvent(QWheelEvent *event)
{
    event->accept();
    // Fine wheels and touchpads send less than a notch at a time. Three events of 50 make 150: one
    // notch is used and 30 stay for the next event. The division rounds towards zero, so turning
    // back works alike.
    FWheelDelta += event->angleDelta().y();
    const int notches = FWheelDelta / Notch;
    FWheelDelta -= notches * Notch;
    if (notches != 0)
        MouseWheel(*event, notches);
}

void TframeAnalisIsobr::MouseWheel(const QWheelEvent &event, int notches)
{
    const Qt::KeyboardModifiers keys =
        event.modifiers() & (Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier);
    const Qt::MouseButtons buttons = event.buttons();
    TPanelImage *panel = FPanelIsobr->ActivePanel();
    if (!panel)
        return;
    // With a button held, the view gets the wheel for the right one alone and no keys; without
    // buttons, for Shift or Ctrl but not both.
    const bool forView = buttons ? !keys && buttons == Qt::RightButton
                                 : keys == Qt::ShiftModifier || keys == Qt::ControlModifier;
    // When the view declines, nothing else happens, as neither case below fits these keys and
    // buttons.
    if (forView && panel->ActiveImage() && panel->ActiveImage()->MouseWheel(notches))
        return;
    // The left button zooms whatever else is held. A plain turn scrolls against the sign: 2
    // notches up at position 10 lead to 8.
    if (buttons & Qt::LeftButton)
        ZoomAt(event.globalPosition().toPoint(), notches);
    else if (!keys && !buttons)
        panel->ScrollImages(panel->ScrollPos() - notches);
}

void TframeAnalisIsobr::ZoomAt(QPoint globalPos, int notches)
{
    // The view under the mouse counts, in whatever panel it lies, not the active one.
    for (TPanelImage *panel : FPanelIsobr->ImagePanels())
        for (int i = 0; i < panel->ImageViewCount(); ++i) {
            const QPoint pos = panel->ImageView(i)->mapFromGlobal(globalPos);
            if (!panel->ImageView(i)->rect().contains(pos))
                continue;
            for (int notch = 0; notch < std::abs(notches); ++notch)
                panel->ZoomImagesMouseWheel(notches, pos);
            return;
        }
}

void TframeAnalisIsobr::keyPressEvent(QKeyEvent *event)
{
    // Digits of the keypad are left out, so they do not choose a window.
    const bool isDigit =
        event->key() >= Qt::Key_0 && event->key() <= Qt::Key_9 && !(event->modifiers() & Qt::KeypadModifier);
    if (event->key() == Qt::Key_Delete)
        DeleteLastMeasurement();
    else if (FPanelIsobr->HasMPR() && (event->key() == Qt::Key_Plus || event->key() == Qt::Key_Equal))
        StepSliceThickness(1);
    else if (FPanelIsobr->HasMPR() && event->key() == Qt::Key_Minus)
        StepSliceThickness(-1);
    else if (!isDigit || !FDisplayMenus->SetWindowByKey(event->key() - Qt::Key_0))
        QWidget::keyPressEvent(event);
}

// By a millimetre, from one voxel to 50 mm.
void TframeAnalisIsobr::StepSliceThickness(int step)
{
    TSliceThicknessBox &box = frmAnalisImgButtons->SliceThickness();
    const double old = box.GetSliceThickness().value_or(FPanelIsobr->SliceMPRThickness());
    if (step > 0 && old >= 50)
        return;
    // Sets the least thickness first, to learn what it is. If that is 0.7, a step down from 3
    // gives 2, but one from 1 would give 0 and so stays at 0.7.
    FPanelIsobr->SetSliceMPRThickness(true, 0);
    if (old + step > FPanelIsobr->SliceMPRThickness())
        FPanelIsobr->SetSliceMPRThickness(false, old + step);
    box.ShowValue(FPanelIsobr->SliceMPRThickness());
}

// Whoever draws on one of the selected images draws on all.
void TframeAnalisIsobr::ImageOverlayCreated(TImageView &view,
                                            const std::shared_ptr<TkivImageOverlay> &overlay)
{
    if (view.Selected())
        view.ParentPanel()->CloneImageOverlayForSelectedView(view, *overlay);
}

void TframeAnalisIsobr::DeleteLastMeasurement()
{
    const TImageView *view = FPanelIsobr->ActiveImage();
    const IIsobr image = view ? view->IsobrView() : nullptr;
    if (!image)
        return;
    // Overlays go first; a measuring tool is removed only when the image has no overlay left.
    if (const int overlays = image->OverlayList().Count(); overlays > 0) {
        DeleteImageOverlay(image, image->OverlayList().Items(overlays - 1).get());
        return;
    }
    if (image->MeasuringToolList().Count() == 0)
        return;
    ThxMeasuringToolList &tools = image->MeasuringToolList();
    tools.Remove(&tools.GetItem(tools.Count() - 1));
    image->SetModified(true);
    FPanelIsobr->RePaintPanelImageAll();
}
