/*
 * Turns the checked state of three viewer actions into small windows and carries out what those
 * windows ask for. Checking an action opens its window and unchecking it closes it, so the
 * action's state and the window have to stay in step in both directions. The marker has no lasting
 * window: it is asked for once and then written to the active images.
 */
#include "viewer/windows/window_actions.h"

#include "foundation/application.h"
#include "foundation/window_placement.h"
#include "image_model/study/study_item.h"
#include "viewer/panels/viewing_area.h"
#include "viewer/windows/marker_dialog.h"

#include <QStyle>

#include <utility>

TWindowActions::TWindowActions(const TViewerActions &actions, TfrmPanelImageAll &panels, TLexemImages &lexems)
    : QObject(&panels), FActions(actions), FPanels(panels), FLexems(lexems), FMagnifier(panels)
{
    ConnectHandler(&actions[actLupa], &QAction::toggled, this, [this](bool on) {
        // A magnifier that cannot be shown unchecks its action, which emits toggled again and runs
        // this handler a second time, now ending in Hide().
        if (!on)
            FMagnifier.Hide();
        else if (!FMagnifier.Show())
            FActions[actLupa].setChecked(false);
    });
    ConnectHandler(&actions[actFiltr], &QAction::toggled, this, [this](bool on) {
        if (on)
            OpenFilters();
        else
            delete FiltrForm;
    });
    // What forbids filters while the window is open forbids the window.
    ConnectHandler(&actions[actFiltr], &QAction::enabledChanged, this, [this](bool enabled) {
        // Unchecking goes through the toggled handler, which deletes the window; if the action is
        // not checked, nothing is emitted.
        if (!enabled)
            FActions[actFiltr].setChecked(false);
    });
    ConnectHandler(&actions[actSetMarker], &QAction::triggered, this, &TWindowActions::SetMarker);
}

// Beside the viewer. Where there is no room, over the last view: names stand at its top right.
void TWindowActions::OpenFilters()
{
    const QWidget &viewer = *FPanels.window();
    FiltrForm = new TfrmFiltr(FPanels.window(), *this);
    FiltrForm->adjustSize();
    const QSize size =
        FiltrForm->size() + QSize(0, FiltrForm->style()->pixelMetric(QStyle::PM_TitleBarHeight));
    QPoint pos = viewer.mapToGlobal(QPoint(viewer.width(), 0));
    if (KeepPosInWorkArea(pos, size) != pos) {
        const TPanelImage &panel = *FPanels.ImagePanels().back();
        const TImageView &view = *panel.ImageView(panel.ImageViewCount() - 1);
        // In a view 800 high, a window below 600 goes to the bottom right, under the name; a
        // taller one goes to the left edge.
        const bool isBelowName = size.height() < view.height() * 3 / 4;
        pos = view.mapToGlobal(
            QPoint(isBelowName ? view.width() - size.width() : 0, view.height() - size.height()));
    }
    FiltrForm->move(KeepPosInWorkArea(pos, size));
    FiltrForm->show();
}

void TWindowActions::FilterFormClosed()
{
    // Cleared before the action is unchecked, because the toggled handler then deletes this
    // pointer, and deleting null does nothing.
    FiltrForm = nullptr;
    FActions[actFiltr].setChecked(false);
}

std::unique_ptr<TIsobrItemList> TWindowActions::GetListActiveImages()
{
    return FPanels.GetListActiveImages();
}

void TWindowActions::SetMarker()
{
    const TImageView *const view = FPanels.ActiveImage();
    const IIsobr image = view ? view->IsobrView() : nullptr;
    if (!image || image->Empty())
        return;
    const std::vector<IIsobrPanelItem> items = FPanels.ActivePanel()->GetActiveItemList();
    const IProtocolItem study = image->Protocol();
    QString marker = image->DataID().Marker;
    // An image without a study is offered markers for department 0.
    if (!SelectMarker(FLexems, study ? study->ProtocolData().StudyOtdelID : 0, marker))
        return;
    for (const IIsobrPanelItem &item : items) {
        item->Isobr->SetMarker(marker.trimmed().left(MaxMarkerLength));
        ImagesPanelList().RepaintImage(item->Isobr);
    }
}
