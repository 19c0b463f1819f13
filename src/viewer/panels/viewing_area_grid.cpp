/*
 * Builds the grid of panels, swaps it for another and turns its shares into pixels. FImagePanels,
 * FCells, the row and column shares and the active panel describe one grid and have to change
 * together. SetPanelsAside moves them as a whole onto FPanelsAside; TakePanelsBack drops what is
 * on the screen and restores the grid put there last. ArrangePanels places the panels after a
 * change of the grid, of the gap or of the area's size.
 */
#include "viewer/panels/viewing_area.h"

#include "platform/rounding.h"
#include "viewer/panels/update_pause.h"

#include <algorithm>
#include <utility>

namespace {

void ScrollToImage(TPanelImage &panel, const IIsobr &image)
{
    const TIsobrListPanel &items = panel.IsobrListPanel();
    for (int i = 0; i < items.Count(); ++i)
        if (items.Items(i)->Isobr == image)
            return panel.ScrollImages(i, true);
}

} // namespace

void TfrmPanelImageAll::SetColRowCount(int cols, int rows, int imageCols, int imageRows, TAutoLoadMode mode)
{
    cols = std::max(cols, 1);
    rows = std::max(rows, 1);
    HideMPR();
    if (cols == ColCount() && rows == RowCount())
        return;
    SectorViewingTurnOff();
    BuildPanels(cols, rows, imageCols, imageRows, mode);
    for (TPanelGrid &grid : FPanelsAside)
        DropPanels(grid.Panels);
    FPanelsAside.clear();
    if (F3DCursorVisible)
        Show3DCursor();
}

void TfrmPanelImageAll::BuildPanels(int cols, int rows, int imageCols, int imageRows, TAutoLoadMode mode)
{
    const TUpdatePause pause(*this, FPanelsChanging);
    // FGap points to panels that may be dropped below, so a drag can't go on.
    FPanelSizeChanging = false;
    SetGap({});
    TPanelImage *const activePanel = FActivePanel;
    TImageView *activeView = ActiveImage();
    const IIsobr activeImage = activeView ? activeView->IsobrView() : nullptr;
    if (activePanel)
        activePanel->SetActive(false);

    const int oldCount = static_cast<int>(FImagePanels.size()), newCount = cols * rows;
    // Taken before panels come or go, as it depends on which one is last.
    const int lastSeries = SeriesOfLastView();
    if (newCount < oldCount)
        DeletePanels(newCount, activePanel);
    if (oldCount == 1 && newCount > 1 && mode == aldView && FIsobrList) {
        TPanelImage &panel = *FImagePanels.front();
        // The lone panel may have shown many series in several views. Now it keeps a single view
        // with the series of the active image, and the new panels have room for others.
        panel.SetColRowCount(1, 1);
        if (activeImage) {
            panel.AssignImageList(*FIsobrList, {activeImage->SeriesID()}, false, true);
            ScrollToImage(panel, activeImage);
        }
        // The former view may be gone after the change to one view.
        activeView = panel.ImageView(0);
    }
    CreatePanels(newCount, imageCols, imageRows);

    FCells.assign(static_cast<std::size_t>(rows), {});
    // Row by row: with three columns the panel at index 4 goes to row 1, as 4 / 3 is 1.
    for (int i = 0; i < newCount; ++i)
        FCells[static_cast<std::size_t>(i / cols)].push_back(FImagePanels[static_cast<std::size_t>(i)]);
    FRowHeights.assign(static_cast<std::size_t>(rows), 1.0 / rows);
    FColWidths.assign(static_cast<std::size_t>(cols), 1.0 / cols);
    ArrangePanels();
    if (mode != aldNone && FIsobrList)
        FillPanels(oldCount, lastSeries, activeImage);

    // The active panel may be among the dropped ones; then the first panel becomes active, and the
    // old view isn't touched.
    const bool survived = std::ranges::find(FImagePanels, activePanel) != FImagePanels.end();
    TPanelImage &panel = survived ? *activePanel : *FImagePanels.front();
    panel.SetActive(true);
    if (survived && activeView)
        activeView->SetActive(true);
    if (newCount == 1)
        panel.SetShowAllSeries(true);
}

int TfrmPanelImageAll::SeriesOfLastView() const
{
    // Stays -1 without a list or a panel; FillPanels then gives several panels no series.
    int index = -1;
    if (FIsobrList && !FImagePanels.empty())
        FIsobrList->FindSerijID(FImagePanels.back()->GetSeriesIDLastView(), index);
    return index;
}

// From the end, but never the active panel: those before it go instead.
void TfrmPanelImageAll::DeletePanels(int newCount, const TPanelImage *activePanel)
{
    // The rotation makes the active panel the last of those that stay. With panels A to F, E
    // active and newCount 2, the order becomes D E A B C F, so D and E remain. An active panel
    // without images, or one of another type than ptView, isn't moved and can be dropped.
    const auto active = std::ranges::find(FImagePanels, activePanel);
    if (FPanelOptions.PanelType == ptView && active - FImagePanels.begin() >= newCount
        && active != FImagePanels.end() && activePanel->IsobrListPanel().Count() > 0)
        std::rotate(FImagePanels.begin(), active + 1 - newCount, active + 1);
    std::vector<TPanelImage *> surplus(FImagePanels.begin() + newCount, FImagePanels.end());
    FImagePanels.resize(static_cast<std::size_t>(newCount));
    DropPanels(surplus);
}

void TfrmPanelImageAll::DropPanels(std::vector<TPanelImage *> &panels)
{
    // The caller's list is emptied first, so it holds no panels that are on their way out.
    for (TPanelImage *panel : std::exchange(panels, {})) {
        panel->ClearPanel(false);
        panel->hide();
        panel->deleteLater(); // a click on it may have asked for this
    }
}

void TfrmPanelImageAll::SetPanelsAside()
{
    const TUpdatePause pause(*this, FPanelsChanging);
    FPanelSizeChanging = false;
    SetGap({});
    TPanelGrid grid = {{}, {}, {}, {}, FActivePanel};
    if (FActivePanel)
        FActivePanel->SetActive(false);
    grid.Panels = std::exchange(FImagePanels, {});
    grid.Cells = std::exchange(FCells, {});
    grid.RowHeights = std::exchange(FRowHeights, {});
    grid.ColWidths = std::exchange(FColWidths, {});
    for (TPanelImage *panel : grid.Panels)
        panel->hide();
    FPanelsAside.push_back(std::move(grid));
}

// Needs a grid set aside: back() on an empty vector is undefined.
void TfrmPanelImageAll::TakePanelsBack()
{
    const TUpdatePause pause(*this, FPanelsChanging);
    FPanelSizeChanging = false;
    SetGap({});
    if (FActivePanel)
        FActivePanel->SetActive(false);
    TPanelGrid grid = std::move(FPanelsAside.back());
    FPanelsAside.pop_back();
    // This has to come before DropPanels, which clears these panels and empties FImagePanels.
    if (grid.ActivePanel) // whose images were shown instead
        for (const TPanelImage *panel : FImagePanels)
            grid.ActivePanel->IsobrListPanel().TakeLooks(panel->IsobrListPanel());
    DropPanels(FImagePanels);
    FImagePanels = std::move(grid.Panels);
    FCells = std::move(grid.Cells);
    FRowHeights = std::move(grid.RowHeights);
    FColWidths = std::move(grid.ColWidths);
    for (TPanelImage *panel : FImagePanels) {
        panel->RepaintPanel(); // what is drawn on the images can have changed
        panel->show();
    }
    // The area may have been resized while these panels were set aside; ArrangePanels places just
    // those in FCells.
    ArrangePanels();
    if (grid.ActivePanel)
        grid.ActivePanel->SetActive(true);
}

std::vector<std::vector<TPanelImage *>> TfrmPanelImageAll::SeriesPanels() const
{
    std::vector<std::vector<TPanelImage *>> grids;
    for (const TPanelGrid &grid : FPanelsAside)
        grids.push_back(grid.Panels);
    if (!HasMPR() && !FSectorViewing)
        grids.push_back(FImagePanels);
    return grids;
}

// The area has the keyboard for all of them: so it stays when a panel goes.
void TfrmPanelImageAll::AddPanel(TPanelImage *panel, int imageCols, int imageRows)
{
    panel->setFocusProxy(this);
    FImagePanels.push_back(panel);
    panel->SetColRowCount(imageCols, imageRows);
    panel->show();
}

void TfrmPanelImageAll::CreatePanels(int newCount, int imageCols, int imageRows)
{
    while (static_cast<int>(FImagePanels.size()) < newCount)
        AddPanel(new TPanelImage(this, this, &FAnalisImageForm, FPanelOptions), imageCols, imageRows);
}

void TfrmPanelImageAll::FillPanels(int oldCount, int lastSeries, const IIsobr &activeImage)
{
    if (FImagePanels.size() == 1 && FPanelOptions.PanelType == ptView) {
        FImagePanels.front()->AssignImageList(*FIsobrList, {}, true, true);
        ScrollToImage(*FImagePanels.front(), activeImage);
        return;
    }
    if (lastSeries < 0)
        return;
    // The old panels keep their series, and the new ones go on after lastSeries: from two to four
    // panels, with index 4 the last shown of six series, the third gets index 5 and the fourth
    // nothing.
    for (std::size_t i = static_cast<std::size_t>(oldCount); i < FImagePanels.size(); ++i)
        if (++lastSeries < FIsobrList->SeriesList().Count())
            FImagePanels[i]->AssignImageList(
                *FIsobrList, {FIsobrList->SeriesList().GetSeriesItem(lastSeries)->SeriesID()}, false, true);
}

void TfrmPanelImageAll::SetPanelsGap(int value)
{
    // The options change too, since panels created later are built with them.
    PanelsGap = FPanelOptions.GapX = FPanelOptions.GapY = value;
    for (TPanelImage *panel : FImagePanels)
        panel->SetGap(value);
    ArrangePanels();
}

void TfrmPanelImageAll::resizeEvent(QResizeEvent *)
{
    ArrangePanels();
}

namespace {

// Where the cells from `first` on begin and how much they cover together, of one direction.
std::pair<int, int> SpanOf(const std::vector<double> &shares, int room, int gap, std::size_t first, int range)
{
    // The start adds up truncated sizes and gaps. A room of 100, three equal shares and gaps of 2
    // give the starts 0, 35 and 70 and widths of 33. A panel across the first two cells gets 33.3
    // + 33.3 + 2, truncated to 68, and so covers the gap between them.
    int begin = 0;
    for (std::size_t i = 0; i < first; ++i)
        begin += TruncTo(room * shares[i]) + gap;
    float size = static_cast<float>(room * shares[first]);
    for (std::size_t i = first + 1; i < first + static_cast<std::size_t>(range); ++i)
        size += static_cast<float>(room * shares[i] + gap);
    return {begin, TruncTo(size)};
}

} // namespace

QRect TfrmPanelImageAll::CellRect(std::size_t row, std::size_t col) const
{
    // The cell must hold a panel; ForEachCell passes over the null ones.
    const TPanelImage &panel = *FCells[row][col];
    const auto [left, panelWidth] =
        SpanOf(FColWidths, width() - (ColCount() - 1) * PanelsGap, PanelsGap, col, panel.ColsRange);
    const auto [top, panelHeight] =
        SpanOf(FRowHeights, height() - (RowCount() - 1) * PanelsGap, PanelsGap, row, panel.RowsRange);
    return {left, top, panelWidth, panelHeight};
}

// Whole pixels leave a rest, which goes to both sides.
void TfrmPanelImageAll::ArrangePanels()
{
    if (FPanelMPRAlone) {
        FPanelMPRAlone->setGeometry(rect());
        return;
    }
    // The first pass finds how much the cells cover together, the second moves them by half the
    // rest: of 3 spare pixels 1 goes to the left and 2 to the right. Without cells, as before
    // SetColRowCount, both do nothing.
    QRect all;
    ForEachCell([&](TPanelImage &, std::size_t row, std::size_t col) { all |= CellRect(row, col); });
    const QPoint offset((width() - all.width()) / 2, (height() - all.height()) / 2);
    ForEachCell([&](TPanelImage &panel, std::size_t row, std::size_t col) {
        panel.PlaceAt(CellRect(row, col).translated(offset));
    });
}
