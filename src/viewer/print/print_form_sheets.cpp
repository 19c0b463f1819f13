/*
 * Carries out what the user does in the print window: adds, fills and clears sheets, changes the
 * grids of panels and cells, and turns mouse actions into marks, zooming or dragging. Most of it
 * works on the sheet of the current tab, which is null while that tab has no image area, so the
 * methods test for it. FActivePanel is the shared state: presses, tab changes and image events set
 * it through SetActivePanel, and the spin boxes, the wheel and LayOutImages act on it.
 * FDragImagePrintMode joins the press and the release of a drag.
 */
#include "viewer/print/print_form.h"

#include "foundation/message_dialog.h"
#include "image_model/image/cursors.h"
#include "image_model/image/image_routines.h"
#include "measure/overlays/line_overlays.h"
#include "viewer/panels/scroll_bar.h"
#include "viewer/print/paper_printing.h"
#include "viewer/print/sheet_export.h"
#include "viewer/print/sheet_filling.h"

#include <QActionGroup>
#include <QSpinBox>
#include <QWheelEvent>

#include <algorithm>

// What the user does with the sheets and the images on them.

namespace {

// Qt reports the turn in eighths of a degree, so this is the 15 degrees of one usual wheel step.
constexpr int Notch = 120;

} // namespace

std::unique_ptr<TfrmPanelImageAllPrint> TfrmPrintIsobr::NewPage(TShowInfoMode mode)
{
    // The page is not in FSheets yet: the caller owns it until it is moved there.
    return std::make_unique<TfrmPanelImageAllPrint>(&FSheets->PageParent(), *this, &FIsobrList, mode,
                                                    FPrintNew);
}

// In the window of one study the next sheet goes on where this one ends.
void TfrmPrintIsobr::AddPage()
{
    const TfrmPanelImageAllPrint *const current = FSheets->PanelImagePrintCurr();
    const TImagesColRowCount &layout = Settings().ImagesColRowCount;
    // With no sheet to follow, the mode comes from the last stored panel layout; the fixed mode
    // covers an empty list, on which back() must not be called.
    TShowInfoMode mode = layout.empty() ? imText | imIsmerVisible : layout.back().ShowInfoMode;
    int next = -1;
    if (current && !FPrintNew) {
        // The new sheet continues the last panel, so it takes over that panel's mode. The index
        // remains -1 when the last image shown there ends the list.
        mode = current->ImagePanels().back()->ShowInfoMode();
        next = current->GetIndexIsobrForNextPage();
    }
    auto page = NewPage(mode);
    // The panels have to exist before images can be linked to them. Linking returns at once for
    // -1, which leaves the sheet empty.
    page->SetColRowCount(FPanelCols->value(), FPanelRows->value(), FImageCols->value(), FImageRows->value(),
                         aldNone);
    page->LinkPanelsImagesFromPrevPanel(next);
    for (TPanelImage *panel : page->ImagePanels())
        panel->SetBackGroundColor(FSheets->Target().DICOMPrinter);
    // This also places the page, selects its tab and runs the tab change handler, so the page is
    // complete before it is handed over.
    FSheets->AddPage(std::move(page));
}

void TfrmPrintIsobr::AddImages(TPanelImage &source, const TPrintCopies &copies)
{
    TfrmPanelImageAllPrint *const page = FSheets->PanelImagePrintCurr();
    if (!page)
        return;
    // Automatic sheets leave the distribution to TSheetFilling, which gets AddPage as its way to
    // make another sheet. Otherwise the images go to the current sheet, from its active cell on.
    if (actADDPageAuto->isChecked())
        TSheetFilling(*FSheets, [this] { AddPage(); }).AddImages(source, copies, FInsertMode->isChecked());
    else
        page->LoadImagesFromPanel(source, FInsertMode->isChecked(), &copies);
}

void TfrmPrintIsobr::MoveToSheet()
{
    // One command has two meanings: the collecting window exports its sheets, while a study's
    // window puts the chosen images on the current sheet. No copies are passed there, so the
    // sheet's items share the image objects of the study panel.
    if (FPrintNew)
        ExportSheets(*FSheets);
    else if (TfrmPanelImageAllPrint *const page = FSheets->PanelImagePrintCurr())
        page->LoadImagesFromPanel(*FPanelImage, FInsertMode->isChecked());
}

void TfrmPrintIsobr::DeleteImages()
{
    const TfrmPanelImageAllPrint *const page = FSheets->PanelImagePrintCurr();
    if (!page || !page->ActivePanel())
        return;
    if (actADDPageAuto->isChecked())
        TSheetFilling(*FSheets, [this] { AddPage(); }).DeleteImages();
    else
        page->ActivePanel()->DeleteViews();
}

void TfrmPrintIsobr::ClearAll()
{
    // The remaining page is emptied rather than replaced. front() relies on FSheets holding at
    // least one page, which DeletePage guarantees by refusing to remove the last.
    FSheets->KeepFirstPage();
    for (TPanelImage *panel : FSheets->Pages().front()->ImagePanels())
        panel->ClearPanel(true);
    if (OnClearAll)
        OnClearAll();
}

void TfrmPrintIsobr::ShowProtocol(bool value)
{
    FSheets->SetProtocolVisible(value);
    // The action shows the state that the sheets report after the call, while the setting keeps
    // the value asked for.
    Action(paProtocol).setChecked(FSheets->ProtocolVisible());
    Settings().ProtocolVisible = value;
}

void TfrmPrintIsobr::SetActivePanel(TPanelImage *panel)
{
    FActivePanel = panel;
    ShowLayout();
}

void TfrmPrintIsobr::TabChanged()
{
    if (TfrmPanelImageAllPrint *const page = FSheets->PanelImagePrintCurr()) {
        // A sheet without an active panel gets its first one, so that the spin boxes and the wheel
        // have something to act on.
        TPanelImage *const panel = page->ActivePanel() ? page->ActivePanel() : page->ImagePanels().front();
        panel->SetActive(true);
        SetActivePanel(panel);
        // The scroll bar is shared by all sheets, so it has to be given the values of the panel
        // now in front.
        ScrollBarChanged(panel, panel->ScrollBar().MaxActual(), panel->ImageViewCount(), panel->ScrollPos());
    } else {
        // This tab has no image area; the study panel takes over and the scroll bar gets an empty
        // range.
        SetActivePanel(FPanelImage);
        ScrollBar2->SetRange(0, 1);
    }
}

void TfrmPrintIsobr::ShowLayout()
{
    const auto show = [](QSpinBox &edit, int value) {
        // setValue emits valueChanged for a new number. Blocking it keeps a mere display of the
        // counts from being taken for the user's input and laying out the panel again.
        const QSignalBlocker blocker(edit);
        edit.setValue(value);
    };
    if (FActivePanel) {
        show(*FImageCols, FActivePanel->ColCount());
        show(*FImageRows, FActivePanel->RowCount());
    }
    if (const TfrmPanelImageAllPrint *const page = FSheets->PanelImagePrintCurr()) {
        show(*FPanelCols, page->ColCount());
        show(*FPanelRows, page->RowCount());
    }
}

void TfrmPrintIsobr::LayOutImages()
{
    if (!FActivePanel)
        return;
    FActivePanel->SetColRowCount(FImageCols->value(), FImageRows->value());
    // The study panel's grid has settings of its own; a panel on a sheet is stored as part of the
    // layout of the whole sheet.
    if (FActivePanel == FPanelImage) {
        Settings().ImagesColCountSel = FImageCols->value();
        Settings().ImagesRowCountSel = FImageRows->value();
    } else {
        StorePageLayout();
    }
}

void TfrmPrintIsobr::LayOutPanels()
{
    TfrmPanelImageAllPrint *const page = FSheets->PanelImagePrintCurr();
    if (!page)
        return;
    const int cols = FPanelCols->value(), rows = FPanelRows->value();
    // Panels that are added get the cell grid of the last one. Its counts are read as arguments,
    // before the call changes the panels, so the reference should not be used afterwards.
    const TPanelImage &last = *page->ImagePanels().back();
    page->SetColRowCount(cols, rows, last.ColCount(), last.RowCount(), FPrintNew ? aldNone : aldPrint);
    for (TPanelImage *panel : page->ImagePanels())
        panel->SetBackGroundColor(FSheets->Target().DICOMPrinter);
    // The new grid may have a different active panel, so it is asked for again instead of keeping
    // the old pointer.
    SetActivePanel(page->ActivePanel());
    Settings().PanelColCount = cols;
    Settings().PanelRowCount = rows;
    StorePageLayout();
}

void TfrmPrintIsobr::StorePageLayout()
{
    if (const TfrmPanelImageAllPrint *const page = FSheets->PanelImagePrintCurr())
        Settings().ImagesColRowCount = page->PanelsLayout(Settings().ImagesColRowCount);
}

void TfrmPrintIsobr::ImageChanged(TPanelImage *panel, std::uint8_t)
{
    // Events can come before the spin boxes exist, and from panels of sheets that are not in
    // front; neither may change the active panel.
    if (FImageCols && (panel == FPanelImage || panel->PanelImageOwner() == FSheets->PanelImagePrintCurr()))
        SetActivePanel(panel);
}

void TfrmPrintIsobr::ScrollBarChanged(TPanelImage *panel, int maxActual, int pageSize, int position)
{
    if (!ScrollBar2 || panel == FPanelImage)
        return;
    ScrollBar2->SetRange(maxActual, pageSize);
    ScrollBar2->SetPosition(position);
}

void TfrmPrintIsobr::wheelEvent(QWheelEvent *event)
{
    event->accept();
    FWheelDelta += event->angleDelta().y();
    // Division truncates toward zero and the rest is kept with its sign. Two turns of 80 give 0
    // and then 160 / 120 = 1 step, leaving 40; a turn of -80 waits in the same way.
    const int notches = FWheelDelta / Notch;
    FWheelDelta -= notches * Notch;
    // A positive turn moves back towards the first image, hence the minus. With automatic sheets
    // the wheel does not scroll, but the delta is still used up.
    if (FActivePanel && notches != 0 && !actADDPageAuto->isChecked())
        FActivePanel->ScrollImages(FActivePanel->ScrollPos() - notches);
}

void TfrmPrintIsobr::GetMouseDownEvent(TPanelImage *panel, TMouseButtonEventMode &left,
                                       TMouseButtonEventMode &right, TViewMouseEvent &event)
{
    SetActivePanel(panel);
    // Each press starts without a drag, so a flag left by an earlier press cannot cause a drop.
    FDragImagePrintMode = false;
    right = bmMoveImage;
    const QAction *const tool = FMouseTools->checkedAction();
    if (tool == FActions[paJarkKontr]) {
        left = bmWindowWidthCenter;
    } else if (tool == FActions[paZoom]) {
        // What is left after zoom and window width are the marking tools; the move tool and no
        // tool at all go on to the next test. There the study panel starts a drag, and a sheet's
        // panel keeps the left mode it was called with.
        left = bmZoom;
    } else if (tool && tool != FActions[paMoveImage]) {
        left = bmIsmer;
        event = [this](TImageView &view, const QMouseEvent &press) { DrawMark(view, press); };
    } else if (panel == FPanelImage) {
        left = bmDragImagePrint;
        FDragImagePrintMode = true;
    }
}

void TfrmPrintIsobr::DrawMark(TImageView &view, const QMouseEvent &event)
{
    const IIsobr image = view.IsobrView();
    if (event.button() != Qt::LeftButton || event.modifiers() != Qt::NoModifier || !image || image->Empty())
        return;
    // The text follows the size of the cell. A size of 12 gives 12 * 4 / 3 = 16 for a label and 12
    // * 0.65 = 7.8 for the other marks.
    const double size = GetOverlayFontSize(view.width(), view.height(), 8, 30);
    constexpr double smaller = 0.65;
    const QPointF pos = event.pos();
    const TOverlayFrame frame = view.OverlayFrame();
    std::shared_ptr<TkivImageOverlay> overlay;
    if (Action(paSetLabel).isChecked()) {
        overlay = std::make_shared<TkivImageLabel>(pos, frame, size * 4 / 3);
        // The label tool switches itself off after one label; the other tools stay chosen for the
        // next mark.
        Action(paSetLabel).setChecked(false);
    } else if (Action(paSetMetka).isChecked()) {
        overlay = std::make_shared<TkivInfoLabel>(pos, frame, size * smaller);
    } else if (Action(paIsmerLine).isChecked()) {
        overlay = std::make_shared<TkivIsmerLine>(pos, frame, size * smaller);
    } else {
        overlay = std::make_shared<TkivIsmerUgol>(pos, frame, size * smaller);
    }
    view.DrawOverlay(overlay, event.pos());
}

void TfrmPrintIsobr::GetMouseMoveEvent(QCursor &cursor, TViewMouseEvent &)
{
    for (const TPrintAction tool : {paSetLabel, paSetMetka, paIsmerLine, paIsmerUgol})
        if (Action(tool).isChecked())
            cursor = ImageCursor(crPencil);
}

void TfrmPrintIsobr::GetMouseUpEvent(bool &, TViewMouseEvent &event)
{
    // exchange reads the flag and clears it in one step, so one drag leads to at most one drop.
    if (std::exchange(FDragImagePrintMode, false))
        event = [this](TImageView &view, const QMouseEvent &release) { DropImages(view, release); };
}

void TfrmPrintIsobr::DropImages(TImageView &, const QMouseEvent &event)
{
    TfrmPanelImageAllPrint *const page = FSheets->PanelImagePrintCurr();
    if (!page)
        return;
    // The cells belong to other widgets than the one where the drag began, so the position is
    // compared in screen coordinates.
    const QPoint pos = event.globalPosition().toPoint();
    const auto isUnder = [pos](const QWidget &widget) {
        return widget.rect().contains(widget.mapFromGlobal(pos));
    };
    for (const TPanelImage *panel : page->ImagePanels())
        for (int i = 0; i < panel->ImageViewCount(); ++i)
            if (isUnder(*page) && isUnder(*panel->ImageView(i))) {
                // Loading starts at the active cell, so the cell under the mouse has to become
                // active first.
                panel->ImageView(i)->SetActive(true);
                page->LoadImagesFromPanel(*FPanelImage, FInsertMode->isChecked());
                return;
            }
}

void TfrmPrintIsobr::ImageDblClick(TImageView *view)
{
    if (FPanelImage && view->ParentPanel() == FPanelImage)
        MoveToSheet();
}
