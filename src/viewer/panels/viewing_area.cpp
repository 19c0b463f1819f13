/*
 * Decides what each panel of the area shows from the shared image list: it fills the panels by
 * default, feeds them arriving images, reloads and clears them and steps them through the series.
 * Loading, reloading and clearing work grid by grid on SeriesPanels, which includes the panels set
 * aside, while repainting and selecting touch just FImagePanels. The list may be null, so methods
 * that read it return early then.
 */
#include "viewer/panels/viewing_area.h"

#include "measure/regions/ismer_lists.h"
#include "viewer/panels/scroll_bar.h"

#include <QApplication>
#include <QPainter>

#include <algorithm>
#include <set>

TfrmPanelImageAll::TfrmPanelImageAll(QWidget *parent, IAnalisImageForm &form, TIsobrList *list,
                                     const TPanelOptions &options)
    : QWidget(parent), FAnalisImageForm(form), FIsobrList(list), FPanelOptions(options)
{
    // Qt then doesn't erase the background, so paintEvent has to cover the whole area.
    setAttribute(Qt::WA_OpaquePaintEvent);
    if (options.ShowScrollBar)
        setFocusPolicy(Qt::TabFocus); // a press takes it later: a text editor must see that press first
    qApp->installEventFilter(this); // the gaps are narrower than what takes the mouse for them
}

TfrmPanelImageAll::~TfrmPanelImageAll()
{
    qApp->removeEventFilter(this);
    // The override cursor belongs to the application and would outlast the area.
    SetGap({});
    // Left to QWidget, the child panels would be deleted after the members of the area were gone.
    for (TPanelImage *panel : FImagePanels)
        delete panel;
    for (const TPanelGrid &grid : FPanelsAside)
        for (TPanelImage *panel : grid.Panels)
            delete panel;
}

void TfrmPanelImageAll::paintEvent(QPaintEvent *)
{
    const QColor cream(255, 251, 240);
    QPainter(this).fillRect(rect(), cream);
}

void TfrmPanelImageAll::keyPressEvent(QKeyEvent *event)
{
    if (FActivePanel)
        FActivePanel->ScrollBar().event(event);
    else
        event->ignore();
}

void TfrmPanelImageAll::SetActivePanel(TPanelImage *panel)
{
    FActivePanel = panel;
    if (panel)
        FAnalisImageForm.ImageChanged(panel, icfAll);
}

void TfrmPanelImageAll::SetIsobrList(TIsobrList *value)
{
    if (value == FIsobrList)
        return;
    HideMPR();
    ClearPanelAll();
    FIsobrList = value;
    LoadPanelsDefault();
}

void TfrmPanelImageAll::LoadPanelsDefault()
{
    SectorViewingTurnOff();
    if (!FIsobrList || FImagePanels.empty())
        return;
    // A lone panel takes the whole list without a series filter. Several get one series each in
    // list order: with four panels and three series the fourth is cleared.
    if (FImagePanels.size() == 1) {
        FImagePanels.front()->AssignImageList(*FIsobrList, {}, true);
    } else {
        int series = 0;
        for (TPanelImage *panel : FImagePanels)
            if (series < FIsobrList->SeriesList().Count())
                panel->AssignImageList(*FIsobrList,
                                       {FIsobrList->SeriesList().GetSeriesItem(series++)->SeriesID()}, false);
            else
                panel->ClearPanel(true);
    }
    FImagePanels.front()->SetActive(true);
}

// It goes to every panel that shows its series; a new series to the first free panel.
void TfrmPanelImageAll::LoadNextImage(const IIsobr &isobr)
{
    for (const auto &panels : SeriesPanels())
        LoadNextImage(isobr, panels);
}

void TfrmPanelImageAll::LoadNextImage(const IIsobr &isobr, const std::vector<TPanelImage *> &panels)
{
    const int series = isobr->SeriesID();
    // Keeps a new series from taking more than one free panel. With the filters {1}, {} and {}, an
    // image of series 2 turns the second filter into {2}, and the third panel stays free. Panels
    // that show all series don't count here.
    bool hasPanel = false;
    for (TPanelImage *panel : panels) {
        const TImageSerFilterList &filter = panel->ImageSerFilterList();
        if (panel->ShowAllSeries()) {
            panel->AddIsobrSortSetIndex(isobr);
        } else if (std::ranges::find(filter, series) != filter.end() || (filter.empty() && !hasPanel)) {
            if (filter.empty())
                panel->SetImageSerFilterList({series});
            panel->AddIsobrSortSetIndex(isobr);
            hasPanel = true;
        }
    }
}

void TfrmPanelImageAll::ReLoadPanelImageAll()
{
    if (!FIsobrList)
        return;
    for (const auto &panels : SeriesPanels())
        ReLoadPanels(panels);
    if (OnReLoad)
        OnReLoad();
}

void TfrmPanelImageAll::ReLoadPanels(const std::vector<TPanelImage *> &panels)
{
    // The first pass reloads the panels and notes the series they show; the second gives the free
    // panels the others. The position in the list is kept from panel to panel: with series 1, 2, 3
    // and the panels {2}, free, free, the second panel gets 1, and the third skips 2 and gets 3.
    std::set<int> shown;
    for (TPanelImage *panel : panels) {
        panel->ReloadImages(*FIsobrList);
        for (int i = 0; i < panel->IsobrListPanel().Count(); ++i)
            shown.insert(panel->IsobrListPanel().Items(i)->Isobr->SeriesID());
    }

    int next = 0;
    for (TPanelImage *panel : panels) {
        if (panel->ShowAllSeries() || !panel->ImageSerFilterList().empty())
            continue;
        for (; next < FIsobrList->SeriesList().Count(); ++next) {
            const int series = FIsobrList->SeriesList().GetSeriesItem(next)->SeriesID();
            if (shown.contains(series))
                continue;
            panel->AssignImageList(*FIsobrList, {series}, false);
            // Without this step the next free panel would get the same series, since shown is not
            // extended.
            ++next;
            break;
        }
    }
}

void TfrmPanelImageAll::DeleteAllImagesProtocol(int numberKartImg, int numberIsslImg)
{
    if (!FIsobrList)
        return;
    std::vector<IIsobr> images = FIsobrList->Images();
    // The copy is cut down to the images to delete: both numbers must match, and images without a
    // protocol stay in the list.
    std::erase_if(images, [=](const IIsobr &image) {
        const IProtocolItem study = image->Protocol();
        return !study || study->ProtocolData().NumberKartImg != numberKartImg
               || study->ProtocolData().NumberIsslImg != numberIsslImg;
    });
    FIsobrList->DeleteImages(images);
    ReLoadPanelImageAll();
}

void TfrmPanelImageAll::ClearPanelAll()
{
    // Sector viewing has to end first, as SeriesPanels leaves out the panels on the screen while
    // it is on.
    SectorViewingTurnOff();
    for (const auto &panels : SeriesPanels())
        for (TPanelImage *panel : panels)
            panel->ClearPanel(true);
}

void TfrmPanelImageAll::RePaintPanelImageAll()
{
    for (TPanelImage *panel : FImagePanels)
        panel->RepaintPanel();
}

void TfrmPanelImageAll::ShowBitmapOverlay(bool value)
{
    if (!FIsobrList)
        return;
    // The flag belongs to the image, not to a panel; panels set aside are repainted when
    // TakePanelsBack shows them.
    for (const IIsobr &image : FIsobrList->Images())
        if (const auto &overlay = image->IsmerLists().BitmapOverlay)
            overlay->Visible = value;
    RePaintPanelImageAll();
}

std::unique_ptr<TIsobrItemList> TfrmPanelImageAll::GetListActiveImages() const
{
    return FActivePanel ? FActivePanel->GetListActiveImages() : std::make_unique<TIsobrItemList>();
}

void TfrmPanelImageAll::RepaintActiveImages()
{
    TImageView *const active = ActiveImage();
    if (!active)
        return;
    if (!active->Selected())
        active->RepaintImage();
    else
        for (TPanelImage *panel : FImagePanels)
            panel->RepaintSelectedImage();
}

void TfrmPanelImageAll::SelectAllImages(bool select)
{
    for (TPanelImage *panel : FImagePanels)
        panel->SelectAllImages(select);
}

void TfrmPanelImageAll::SelectVisibleImages()
{
    for (TPanelImage *panel : FImagePanels)
        panel->SelectVisibleImages();
}

// A panel whose series has no neighbour keeps it and counts the steps that the others
// went on, so that they keep their distance on the way back.
void TfrmPanelImageAll::LoadNextSeriiInPanels(TLoadSeriiMode mode, bool allPanels)
{
    if (!FIsobrList)
        return;
    const int step = mode == lsNext ? 1 : -1;
    if (!allPanels) {
        const IIsobr image = ActiveImage() ? ActiveImage()->IsobrView() : nullptr;
        if (image && !image->Empty())
            ShowNeighbourSerii(*FActivePanel, *image, step);
        else if (const auto images = FIsobrList->Images(); FActivePanel && !images.empty())
            FActivePanel->SetVisibleSerii(*FIsobrList, images.front()->SeriesID());
        return;
    }
    bool moved = false;
    std::vector<TPanelImage *> counted;
    for (TPanelImage *panel : FImagePanels) {
        // A count other than 0 means that the panel stayed behind at an end of the list. With
        // three series and panels at 2 and 3, a step forward gives 3 and 3, the latter with count
        // 1; the step back gives 2 and 3 with count 0.
        if (panel->SeriiScrollOverCount == 0) {
            const TImageView *view = panel->ActiveImage() ? panel->ActiveImage() : panel->ImageView(0);
            const IIsobr image = view->IsobrView();
            if (!image || image->Empty())
                continue;
            if (ShowNeighbourSerii(*panel, *image, step)) {
                moved = true;
                continue;
            }
        }
        panel->SeriiScrollOverCount += step;
        counted.push_back(panel);
    }
    // When no panel could move, the counts are taken back, else repeated steps at the end of the
    // list would have to be undone one by one.
    if (!moved)
        for (TPanelImage *panel : counted)
            panel->SeriiScrollOverCount -= step;
}

// False at the end of the list.
bool TfrmPanelImageAll::ShowNeighbourSerii(TPanelImage &panel, const TIsobr &image, int step)
{
    int index = -1;
    // False as well before the first series and for one that the list doesn't have. With three
    // series, index 2 and step 1 give 3, which is past the last.
    if (!FIsobrList->FindSerijID(image.SeriesID(), index) || index + step < 0
        || index + step >= FIsobrList->SeriesList().Count())
        return false;
    panel.SetVisibleSerii(*FIsobrList, FIsobrList->SeriesList().GetSeriesItem(index + step)->SeriesID());
    return true;
}
