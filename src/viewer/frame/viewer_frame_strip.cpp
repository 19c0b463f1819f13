/*
 * Builds the strip of series beside the image panels and keeps it in step with them. Clicks and
 * drops on the strip go through ppmSelect into a panel, and a reload of the panels comes back as a
 * queued refresh of the strip. Whether the strip is visible follows one checkable action.
 * CreateSeriesStrip has to run before CreateSeriesStripMenus, which uses the band and the strip
 * made there.
 */
#include "viewer/frame/viewer_frame.h"

#include "foundation/application.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/frame/menus/series_menu.h"
#include "viewer/frame/menus/setup_menu.h"
#include "viewer/frame/series_strip/select_serii.h"
#include "viewer/frame/side_band.h"

void TframeAnalisIsobr::CreateSeriesStrip()
{
    frmSelectSerii = std::make_unique<TfrmSelectSeriiNew>(this, FIsobrList, *this);
    const auto load = [this](TPanelImage &panel, int seriesID) {
        ppmSelect->LoadSeries(panel, seriesID);
        panel.SetActive(true);
        FPanelIsobr->setFocus(); // the strip has taken it
    };
    frmSelectSerii->OnLoadSeries = [this, load](int seriesID) {
        // The active panel is looked up at each call, since it can change after the strip is made.
        load(*FPanelIsobr->ActivePanel(), seriesID);
    };
    frmSelectSerii->OnLoadSeriesDrag = [this, load](int seriesID, QPoint screenPos) {
        // The drop point is in screen coordinates and is mapped into each panel in turn. The first
        // panel that contains it takes the series; a drop outside them loads nothing.
        for (TPanelImage *panel : FPanelIsobr->ImagePanels())
            if (panel->rect().contains(panel->mapFromGlobal(screenPos)))
                return load(*panel, seriesID);
    };
    frmSelectSerii->OnLoadStudy = [this](const IProtocolItem &study) { ppmSelect->LoadStudy(study); };
    FPanelIsobr->OnReLoad = [this] { UpdateSeriesStrip(); };

    TFrameSettings &settings = FrameSettings();
    frmSelectSerii->SetGlyphGrayed(settings.GrayGlyphButton);
    FSeriesBand = new TSideBand(
        *frmSelectSerii, *FPanelIsobr, settings.SeriesPanelAlign, settings.SeriesPanelSize,
        [this](bool atSide) { frmSelectSerii->SetPanelOrientation(atSide ? spoVert : spoHorz); }, this);
    ConnectHandler(&FActions[actSelectSerii], &QAction::toggled, frmSelectSerii.get(),
                   [this](bool on) { frmSelectSerii->setVisible(on); });
    // Set directly as well as through the action: an action starts unchecked, so setChecked(false)
    // emits no toggled and the strip would keep its default visibility.
    frmSelectSerii->setVisible(settings.SeriesPanelVisible);
    FActions[actSelectSerii].setChecked(settings.SeriesPanelVisible);
    FActions[actSelectSerii].setMenu(new TSeriesMenu(*FPanelIsobr));
}

void TframeAnalisIsobr::CreateSeriesStripMenus()
{
    ppmSetup->addMenu("Панель серий изображений")->addActions(FSeriesBand->PositionActions());
    auto *const position = new QMenu("Положение панели", frmSelectSerii.get());
    position->addActions(FSeriesBand->PositionActions());
    auto *const hide = new QAction("Скрыть панель", frmSelectSerii.get());
    // Unchecks the action instead of hiding the strip, so that the action's check mark stays
    // right.
    ConnectHandler(hide, &QAction::triggered, this, [this] { FActions[actSelectSerii].setChecked(false); });
    frmSelectSerii->setContextMenuPolicy(Qt::ActionsContextMenu);
    frmSelectSerii->addActions({position->menuAction(), hide});
}

// Not at once: the last calls of a loader come while the window is being deleted.
void TframeAnalisIsobr::UpdateSeriesStrip()
{
    const auto update = [this] {
        frmSelectSerii->ReloadPanels();
        const TImageView *const view = FPanelIsobr->ActiveImage();
        if (!FPanelIsobr->HasMPR())
            frmSelectSerii->ChangeActiveImage(view ? view->IsobrView() : nullptr);
    };
    // With this frame as the context, Qt drops the call if the frame is destroyed before it runs.
    QMetaObject::invokeMethod(this, update, Qt::QueuedConnection);
}
