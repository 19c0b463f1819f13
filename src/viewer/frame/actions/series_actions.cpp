/*
 * Steps through series and images in the active panel and splits a series into its phases on
 * request. ActiveImageChanged() enables the actions to match the image, and the handlers rely on
 * that when they use the active panel. The split collects the images of the series from the panel,
 * leaves the work to SplitSeriesByPhases() and tells the user when there was nothing to split.
 */
#include "viewer/frame/actions/series_actions.h"

#include "foundation/application.h"
#include "foundation/message_dialog.h"
#include "viewer/frame/actions/series_phases.h"
#include "viewer/panels/scroll_bar.h"
#include "viewer/panels/viewing_area.h"

#include <QGuiApplication>
#include <QScopeGuard>

TSeriesActions::TSeriesActions(TViewerActions &actions, TfrmPanelImageAll &panels)
    : QObject(&panels), FActions(actions), FPanels(panels)
{
    const auto connect = [this](TViewerAction action, auto handler) {
        ConnectHandler(&FActions[action], &QAction::triggered, this, handler);
    };
    connect(actSerijaPrior, [this] { StepSeries(false); });
    connect(actSerijaNext, [this] { StepSeries(true); });
    connect(actImagePrior, [this] { StepImage(-1); });
    connect(actImageNext, [this] { StepImage(1); });
    connect(actSeriiPhase, [this] { SplitByPhases(); });
}

void TSeriesActions::ActiveImageChanged(const IIsobr &image)
{
    // Splitting needs a CT or MRI image that belongs to a series, while stepping needs just an
    // image. The stepping handlers dereference the active panel without a test, so their actions
    // must be off while there is none.
    FActions.SetDisabled(actSeriiPhase, drNoImage, !image || !image->Series() || !image->CT_MRI_Modality());
    for (const TViewerAction action : {actSerijaPrior, actSerijaNext, actImagePrior, actImageNext})
        FActions.SetDisabled(action, drNoImage, !image);
}

void TSeriesActions::StepSeries(bool next)
{
    FPanels.LoadNextSeriiInPanels(next ? lsNext : lsPrior,
                                  FPanels.ActivePanel()->AnalisImageForm().GetSinchroScroll());
}

void TSeriesActions::StepImage(int step)
{
    TPanelImage &panel = *FPanels.ActivePanel();
    const int position = panel.ScrollPos() + step;
    // A step past either end is dropped and does not wrap: with MaxActual() 9, a step forward from
    // 9 would give 10 and is ignored.
    if (position >= 0 && position <= panel.ScrollBar().MaxActual())
        panel.ScrollImages(position);
}

void TSeriesActions::SplitByPhases()
{
    const TPanelImage &panel = *FPanels.ActivePanel();
    const IIsobr image = panel.ActiveImage() ? panel.ActiveImage()->IsobrView() : nullptr;
    if (!image || !image->Series() || !image->CT_MRI_Modality())
        return;
    std::vector<IIsobr> series;
    // Only images in this panel's list take part, and they are matched by the series object they
    // share with the active image.
    for (int i = 0; i < panel.IsobrListPanel().Count(); ++i)
        if (const IIsobr &item = panel.IsobrListPanel().Items(i)->Isobr; item->Series() == image->Series())
            series.push_back(item);
    TPhaseSplit result = psSplit;
    {
        // The wait cursor is limited to this block, so the messages below appear under the usual
        // one. The guard restores it when an exception leaves the block, too.
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
        const auto restore = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
        try {
            result = SplitSeriesByPhases(*FPanels.GetIsobrList(), image, series);
        } catch (...) {
            FPanels.ReLoadPanelImageAll(); // a picture that arrived meanwhile has shown the copies
            throw;
        }
        // The other two results have added no image, so the panels need no reload.
        if (result == psSplit)
            FPanels.ReLoadPanelImageAll();
    }
    const int number = image->Series()->SeriesData().NumberSerii;
    if (result == psSplitBefore) // begins with a Latin "C"
        ShowMessageDlg(QString("Cерия изображений № %1 уже разделена по фазам исследования.").arg(number),
                       mtInformation, {mbOK});
    else if (result == psNoPhases)
        ShowMessageDlg(QString("В серии изображений № %1 фазы исследования отсутствуют.").arg(number),
                       mtInformation, {mbOK});
}
