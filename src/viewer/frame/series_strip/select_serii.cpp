/*
 * Fills a scroll area with one panel per study, each holding a panel per series, and keeps them in
 * step with the image list and the viewer. ReloadPanels rebuilds everything from the list, while
 * LoadNextImage adds one image and creates only the panels it lacks; both end in the layout of
 * ArrangePanels where that is needed. Clicks and drops go out through TellViewer, which blocks
 * ChangeActiveImage meanwhile. The thumbnails have this strip as their owner and report their
 * active panel to it.
 */
#include "viewer/frame/series_strip/select_serii.h"

#include <QScopeGuard>
#include <QScrollArea>
#include <QScrollBar>
#include <QWheelEvent>

#include <utility>

namespace {

constexpr int Margin = 2, StudyGap = 12;

} // namespace

TfrmSelectSeriiNew::TfrmSelectSeriiNew(QWidget *parent, TIsobrList &images, IAnalisImageForm &form)
    : QWidget(parent), FIsobrList(images), FAnalisImageForm(form), scbSeries(new QScrollArea(this))
{
    scbSeries->setFrameShape(QFrame::NoFrame);
    scbSeries->setFocusPolicy(Qt::NoFocus);
    // The scroll area owns this widget. It is the parent of the study panels, and ArrangePanels
    // sets its size by hand.
    scbSeries->setWidget(new QWidget);
    SetPanelOrientation(spoVert);
}

// The thumbnails call their owner to the end.
TfrmSelectSeriiNew::~TfrmSelectSeriiNew()
{
    // Left to the base class, the children would be deleted only after the members of this object
    // were gone.
    delete scbSeries;
}

void TfrmSelectSeriiNew::SetPanelOrientation(TSeriesPanelOrientation value)
{
    FPanelOrientation = value;
    // A bar that comes and goes would change the size of the thumbnails, and so itself.
    scbSeries->setVerticalScrollBarPolicy(value == spoVert ? Qt::ScrollBarAlwaysOn : Qt::ScrollBarAlwaysOff);
    scbSeries->setHorizontalScrollBarPolicy(value == spoVert ? Qt::ScrollBarAlwaysOff
                                                             : Qt::ScrollBarAlwaysOn);
    ArrangePanels();
}

void TfrmSelectSeriiNew::SetGlyphGrayed(bool value)
{
    FGlyphGrayed = value;
    for (TStudyPanel *study : FStudyPanels)
        study->SetGlyphGrayed(value);
}

void TfrmSelectSeriiNew::resizeEvent(QResizeEvent *)
{
    scbSeries->setGeometry(rect());
    ArrangePanels();
}

// At the end of the strip the images must not begin to turn.
void TfrmSelectSeriiNew::wheelEvent(QWheelEvent *event)
{
    event->accept();
}

TStudyPanel *TfrmSelectSeriiNew::AddStudyPanel(const IProtocolItem &study)
{
    // The panel keeps a reference to FPanelOrientation, so a later change reaches it without a
    // call.
    auto *const panel = new TStudyPanel(scbSeries->widget(), study, FPanelOrientation);
    panel->SetGlyphGrayed(FGlyphGrayed);
    panel->OnSizeChange = [this] { ArrangePanels(); };
    panel->OnLoadStudy = [this, study] { TellViewer([&] { OnLoadStudy(study); }); };
    FStudyPanels.push_back(panel);
    return panel;
}

TSeriesPanel *TfrmSelectSeriiNew::AddSeriesPanel(TStudyPanel &study, const ISeriesItem &series)
{
    auto *const panel = new TSeriesPanel(&study, series, *this, FAnalisImageForm);
    panel->OnClick = [this, series] { TellViewer([&] { OnLoadSeries(series->SeriesID()); }); };
    panel->OnDrop = [this, series](QPoint pos) {
        TellViewer([&] { OnLoadSeriesDrag(series->SeriesID(), pos); });
    };
    study.AddSeries(panel);
    return panel;
}

void TfrmSelectSeriiNew::TellViewer(const std::function<void()> &event)
{
    // The guard lowers the flag even if the event throws; otherwise the strip would stop following
    // the viewer.
    const auto restore = qScopeGuard([this] { FChangeActiveImageDisabled = false; });
    FChangeActiveImageDisabled = true;
    event();
}

void TfrmSelectSeriiNew::ClearPanelAll()
{
    DropPanels();
    ArrangePanels();
}

void TfrmSelectSeriiNew::DropPanels()
{
    // The active thumbnail may belong to a panel that is about to go.
    FActivePanel = nullptr;
    for (TStudyPanel *study : std::exchange(FStudyPanels, {})) {
        // Deletion waits for the event loop, so the panel must be taken out of sight at once.
        study->hide();
        study->deleteLater(); // a click on it may have led here
    }
}

void TfrmSelectSeriiNew::ReloadPanels()
{
    // Nothing is painted between dropping the old panels and arranging the new ones.
    scbSeries->setUpdatesEnabled(false);
    const auto restore = qScopeGuard([this] { scbSeries->setUpdatesEnabled(true); });
    DropPanels();
    for (int i = 0; i < FIsobrList.ProtocolCount(); ++i) {
        const IProtocolItem study = FIsobrList.GetProtocolItem(i);
        TStudyPanel *const studyPanel = AddStudyPanel(study);
        // The list of series covers all studies, so it is gone through once per study and
        // filtered.
        for (int k = 0; k < FIsobrList.SeriesList().Count(); ++k) {
            const ISeriesItem series = FIsobrList.SeriesList().GetSeriesItem(k);
            if (!series || series->Protocol() != study)
                continue;
            TSeriesPanel *const panel = AddSeriesPanel(*studyPanel, series);
            panel->ImagePanel().AssignImageList(FIsobrList, {series->SeriesID()}, false, true);
            // Comes after the images are assigned, because the text shows their number.
            panel->UpdatePanel();
        }
    }
    ArrangePanels();
}

void TfrmSelectSeriiNew::LoadNextImage(const IIsobr &image)
{
    const IProtocolItem study = image->Protocol();
    const ISeriesItem series = image->Series();
    if (!study || !series)
        return; // it has left the list meanwhile
    // Both searches end in either the panel found or a new one. A new study has no series yet, so
    // its series is always new too.
    const auto foundStudy = std::ranges::find(FStudyPanels, study, &TStudyPanel::Protocol);
    const bool newStudy = foundStudy == FStudyPanels.end();
    TStudyPanel *const studyPanel = newStudy ? AddStudyPanel(study) : *foundStudy;
    const auto foundSeries =
        std::ranges::find(studyPanel->Series(), series->SeriesID(), &TSeriesPanel::SeriesID);
    const bool newSeries = foundSeries == studyPanel->Series().end();
    TSeriesPanel *const panel = newSeries ? AddSeriesPanel(*studyPanel, series) : *foundSeries;
    panel->ImagePanel().AddIsobrSortSetIndex(image);
    // The count in the texts has grown, also for a series that was here before.
    panel->UpdatePanel();
    // Another image in a known series needs no new layout, which spares the work for each image of
    // a long series.
    if (newSeries)
        ArrangePanels();
}

// A film can have come here while it was shown as a difference, with the window of that.
void TfrmSelectSeriiNew::RepaintImage(const IIsobr &image)
{
    for (const TStudyPanel *study : FStudyPanels)
        for (const TSeriesPanel *series : study->Series()) {
            TPanelImage &panel = series->ImagePanel();
            // Items take over the look of the image before the repaint below, so that it already
            // shows the new one.
            for (int i = 0; i < panel.IsobrListPanel().Count(); ++i)
                if (const IIsobrPanelItem &item = panel.IsobrListPanel().Items(i); item->Isobr == image)
                    item->TakeLook();
            panel.RepaintAllPanelWithImage(image);
        }
}

void TfrmSelectSeriiNew::ChangeActiveImage(const IIsobr &image)
{
    // With the flag up, the viewer is only answering a click or drop in this strip, and scrolling
    // would move the strip under the mouse.
    if (FChangeActiveImageDisabled || !image || !image->Series())
        return;
    for (TStudyPanel *study : FStudyPanels)
        for (TSeriesPanel *series : study->Series()) {
            if (series->SeriesID() != image->SeriesID())
                continue;
            // Paging within the same series does not scroll the strip back to it.
            if (series->ImagePanel().Active())
                return;
            series->ImagePanel().SetActive(true);
            ScrollTo(*study, *series);
            return;
        }
}

// The first series comes with the patient's name above it. What is too large shows its beginning.
void TfrmSelectSeriiNew::ScrollTo(const TStudyPanel &study, const TSeriesPanel &series)
{
    // Geometry is relative to the parent: a study at 200 with a series at 60 inside it puts that
    // series at 260 in the scrolled widget. If the series are hidden, the study itself is the
    // target.
    QRect place = study.geometry();
    if (!series.isHidden()) {
        const QRect seriesPlace = series.geometry().translated(place.topLeft());
        place = &series == study.Series().front() ? QRect(place.topLeft(), seriesPlace.bottomRight())
                                                  : seriesPlace;
    }
    // The end is brought into view first and the beginning last, so the beginning wins. With a
    // view 300 high and a place from 200 to 699, the first call scrolls to about 400 and the
    // second back to 200.
    scbSeries->ensureVisible(place.right(), place.bottom(), 0, 0);
    scbSeries->ensureVisible(place.left(), place.top(), 0, 0);
}

void TfrmSelectSeriiNew::ArrangePanels()
{
    // The viewport leaves out the scroll bar, whose policy is fixed, so this size does not depend
    // on the layout made from it.
    const QSize room = scbSeries->viewport()->size();
    const bool vertical = FPanelOrientation == spoVert;
    int pos = 0;
    for (TStudyPanel *study : FStudyPanels) {
        if (vertical) {
            // Across the strip a study fills the room less the margins, and along it takes what it
            // asks for. In a room 204 wide it gets 200; if it is 150 high, the next one starts at
            // 162.
            const int width = std::max(room.width() - 2 * Margin, 0), height = study->GetNewHeight(width);
            study->setGeometry(Margin, pos, width, height);
            pos += height + StudyGap;
        } else {
            const int width = study->GetNewWidth(room.height());
            study->setGeometry(pos, 0, width, room.height());
            pos += width + StudyGap;
        }
        study->Arrange(); // a new series can leave the size as it was
        // A child added to a parent that is already visible stays hidden until it is shown.
        study->show();
    }
    scbSeries->widget()->resize(vertical ? QSize(room.width(), pos) : QSize(pos, room.height()));
}
