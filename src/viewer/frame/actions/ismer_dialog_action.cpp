/*
 * Binds the checkable measurement action to the life of its dialog, and answers the dialog's
 * questions about the viewer. Checking the action opens the dialog and unchecking deletes it,
 * while a dialog that closes by itself unchecks the action through IsmerFormClosed. The active
 * image normally comes from the viewer's own panels. After a press in a panel of another window it
 * comes from there, until the user clicks, scrolls or types in the frame again.
 */
#include "viewer/frame/actions/ismer_dialog_action.h"

#include "foundation/application.h"
#include "foundation/window_placement.h"
#include "measure/regions/ismer_list.h"
#include "measure/regions/oblastj.h"
#include "viewer/panels/viewing_area.h"

#include <QActionGroup>
#include <QApplication>
#include <QStyle>

#include <algorithm>

TIsmerDialogAction::TIsmerDialogAction(QWidget &frame, TfrmPanelImageAll &panels, QAction &open,
                                       QActionGroup &mouseTools, const TdtmAnalisIMG &dataModule)
    : QObject(&frame),
      FFrame(frame),
      FPanels(panels),
      FOpen(open),
      FMouseTools(mouseTools),
      FDataModule(dataModule)
{
    // The handler also runs when IsmerFormClosed unchecks the action. The pointer is null by then,
    // and deleting null does nothing.
    ConnectHandler(&open, &QAction::toggled, this, [this](bool on) {
        if (on)
            Open();
        else
            delete FIsmerForm;
    });
    // The mouse can do one thing at a time.
    const auto tools = mouseTools.actions();
    for (const QAction *tool : tools)
        ConnectHandler(tool, &QAction::toggled, this, [this](bool on) {
            // The other direction of UncheckViewerTools: a viewer tool that is switched on ends
            // what the dialog was doing with the mouse.
            if (on && FIsmerForm)
                FIsmerForm->CancelIsmer();
        });
    // Installed on the application, because mouse and key events go to the child widgets and not
    // to the frame itself.
    qApp->installEventFilter(this);
}

TIsmerDialogAction::~TIsmerDialogAction()
{
    // The dialog was given this object as its owner, so it has to go first.
    delete FIsmerForm;
}

void TIsmerDialogAction::Open()
{
    FIsmerForm = new TfrmIsmerDLG(&FFrame, FDataModule, *this);
    // The width is needed for the position below, before the dialog has ever been shown.
    FIsmerForm->adjustSize();
    // With a frame 1200 wide and a dialog 300 wide the corner is at 900, inside the right edge, or
    // at 1200 if it opens beside.
    const QPoint corner =
        FFrame.mapToGlobal(QPoint(FFrame.width() - (OpensBeside ? 0 : FIsmerForm->width()), 0));
    // The size of a widget leaves out its title bar, which could hide a name just as well.
    const int title = FIsmerForm->style()->pixelMetric(QStyle::PM_TitleBarHeight);
    FIsmerForm->move(FreePlace(corner, FIsmerForm->size() + QSize(0, title)));
    FIsmerForm->show();
}

// There, or as far below and then to the left as it takes to hide no patient's name.
QPoint TIsmerDialogAction::FreePlace(QPoint pos, QSize size) const
{
    // Names stand at the top right of each view, in letters of up to 8 mm.
    const TMonitorMetrics monitor = GetMonitorMetrics(FPanels);
    // With 1080 pixels on 270 mm this is 3 * 8 * 1080 / 270 = 96 pixels.
    const int threeLines = 3 * 8 * monitor.VertRes / monitor.VertSizeMM;
    QRegion names;
    for (const TPanelImage *panel : FPanels.ImagePanels())
        for (int i = 0; i < panel->ImageViewCount(); ++i)
            if (const TImageView &view = *panel->ImageView(i); view.IsobrView())
                names += QRect(view.mapToGlobal(QPoint(view.width() / 2, 0)),
                               QSize(view.width() / 2, std::min(view.height() / 4, threeLines)));
    constexpr int step = 8;
    // The search ends at the left edge of the image panels.
    const QPoint start = KeepPosInWorkArea(pos, size), end = FPanels.mapToGlobal(QPoint());
    // Each column is searched downwards until the work area would push the dialog back, then the
    // next one starts 8 pixels further left at the same height.
    for (int x = start.x(); x >= end.x(); x -= step)
        for (QPoint place(x, start.y()); KeepPosInWorkArea(place, size) == place; place.ry() += step)
            if (!names.intersects(QRect(place, size)))
                return place;
    // No place is free, so the preferred one is used although it covers a name.
    return start;
}

void TIsmerDialogAction::IsmerFormClosed()
{
    // Cleared before the action is unchecked, or the toggled handler would delete a dialog that is
    // already closing.
    FIsmerForm = nullptr;
    FOtherPanel = nullptr;
    FOpen.setChecked(false);
}

void TIsmerDialogAction::PanelPressed(TPanelImage &panel)
{
    // Null stands for the viewer's own panels, whose active one can be asked for at any time.
    FOtherPanel = panel.PanelImageOwner() == &FPanels ? nullptr : &panel;
    ShowChanges();
}

// The user is back in the viewer. Its panels can't tell: one that is active already says nothing
// when it is chosen, and images that arrive move them, too.
bool TIsmerDialogAction::eventFilter(QObject *watched, QEvent *event)
{
    const QEvent::Type type = event->type();
    // The remembered panel is tested first, so that events cost next to nothing in the usual case.
    // An object that is no widget becomes null, and the frame is no ancestor of that.
    if (FOtherPanel && (type == QEvent::MouseButtonPress || type == QEvent::Wheel || type == QEvent::KeyPress)
        && FFrame.isAncestorOf(qobject_cast<QWidget *>(watched))) {
        // Has to be cleared before ShowChanges, which asks for the active panel and would get the
        // other one again.
        FOtherPanel = nullptr;
        ShowChanges();
    }
    return false;
}

void TIsmerDialogAction::ShowChanges()
{
    if (FIsmerForm)
        FIsmerForm->ChangeActiveIsobr(GetActiveIsobr());
}

IIsobr TIsmerDialogAction::GetActiveIsobr()
{
    const TPanelImage *const panel = GetActivePanelImage();
    const TImageView *const view = panel ? panel->ActiveImage() : nullptr;
    return view ? view->IsobrView() : nullptr;
}

std::unique_ptr<TIsobrItemList> TIsmerDialogAction::GetListActiveImages()
{
    TPanelImage *const panel = GetActivePanelImage();
    return panel ? panel->GetListActiveImages() : std::make_unique<TIsobrItemList>();
}

IIsobrPanelItem TIsmerDialogAction::GetViewPanelItem(const TImageView &view)
{
    const IIsobrPanelItem item = view.IsobrPanelItem();
    if (!item || item->Isobr->Empty() || !view.ParentPanel()->CanMeasure())
        return nullptr;
    const TDicomImageDataType type = item->Isobr->DicomImageDataType();
    return type == ditImage || type == ditStructuredReportWithImage ? item : nullptr;
}

std::vector<std::shared_ptr<TOblastj>> TIsmerDialogAction::GetOblastjListAllImages()
{
    std::vector<std::shared_ptr<TOblastj>> regions;
    for (const IIsobr &image : FPanels.GetIsobrList()->Images())
        regions.insert(regions.end(), image->OblastjList().begin(), image->OblastjList().end());
    return regions;
}

void TIsmerDialogAction::UncheckViewerTools()
{
    if (QAction *const tool = FMouseTools.checkedAction())
        tool->setChecked(false);
}

void TIsmerDialogAction::AddImageToStudy(const IIsobr &image)
{
    if (OnNewImage)
        OnNewImage(image);
}

TPanelImage *TIsmerDialogAction::GetActivePanelImage()
{
    // The other window may have been hidden or lost its image since the press. Then the viewer's
    // active panel counts again; a deleted panel has already turned the QPointer null.
    const bool isOther = FOtherPanel && FOtherPanel->isVisible() && FOtherPanel->ActiveImage()
                         && FOtherPanel->ActiveImage()->IsobrView();
    return isOther ? FOtherPanel.data() : FPanels.ActivePanel();
}
