/*
 * Keeps the panels of a layout together by points in the patient. A scroll or cursor move in one
 * panel arrives here as such a point and is handed to the others, each of which finds its own
 * slice for it. FStartSynchroScrollPanel is the panel that leads the scrolling, and
 * FPanelsChanging stops both paths while panels are being exchanged. A double click swaps the grid
 * for a single panel and back, after which scrolling and cursor are brought into line again.
 */
#include "image_model/image/image_routines.h"
#include "viewer/panels/update_pause.h"
#include "viewer/panels/viewing_area.h"

#include <algorithm>

// What the panels do together: scrolling by the place in the patient, the 3D cursor, slice
// lines, and one panel in the place of all.

std::optional<ThxPoint3D> TfrmPanelImageAll::ActiveImagePoint() const
{
    const IIsobr image = ActiveImage() ? ActiveImage()->IsobrView() : nullptr;
    if (!image || !HasImagePlacement(*image))
        return std::nullopt;
    return GetImageCenterPoint(*image);
}

void TfrmPanelImageAll::CombineScrollSincro()
{
    const auto point = ActiveImagePoint();
    if (!point)
        return;
    for (TPanelImage *panel : FImagePanels)
        panel->CombineScrollSincro(*point);
    // The panels may show other slices now, so the cursor's point is sent round once more.
    if (TImageView *const view = FActivePanel->View3DCursor())
        Cursor3DMoved(*view);
}

void TfrmPanelImageAll::StartScrollSincro()
{
    const auto point = ActiveImagePoint();
    if (!point)
        return;
    // The active panel becomes the leader before the panels are told, and all of them, the leader
    // too, start from the same point.
    FSynchroScroll = true;
    FStartSynchroScrollPanel = FActivePanel;
    for (TPanelImage *panel : FImagePanels)
        panel->StartScrollSincro(*point);
}

// A panel that the user scrolls by itself leads from then on: so the series are brought into line.
void TfrmPanelImageAll::SynchroScrollPoint3D(TPanelImage *sender, const ThxPoint3D &point)
{
    if (FPanelsChanging)
        return;
    // The new leader is FActivePanel, not the sender as such. This call only sets the common
    // start; later ones from the leader move the others.
    if (sender != FStartSynchroScrollPanel) {
        StartScrollSincro();
        return;
    }
    for (TPanelImage *panel : FImagePanels)
        if (panel != sender)
            panel->ScrollToNearestSlice(point);
}

void TfrmPanelImageAll::Show3DCursor()
{
    // Each first view puts the cursor in its own middle to begin with; the leader's point, sent
    // round at the end, then brings the other panels to one place.
    F3DCursorVisible = true;
    for (TPanelImage *panel : FImagePanels)
        if (panel->ImageViewCount() > 0)
            panel->ImageView(0)->Show3DCursor();
    // The active image leads, or else the first one that has a place in the patient.
    std::vector<TPanelImage *> leaders = FImagePanels;
    // With panels A, B, C and C active the order is C, A, B. It is done on a copy, as FImagePanels
    // keeps the order of the layout.
    std::ranges::stable_partition(leaders,
                                  [this](const TPanelImage *panel) { return panel == FActivePanel; });
    for (const TPanelImage *panel : leaders)
        if (TImageView *const view = panel->View3DCursor(); view && view->Cursor3DPatientPoint())
            return Cursor3DMoved(*view);
}

void TfrmPanelImageAll::Hide3DCursor()
{
    F3DCursorVisible = false;
    for (TPanelImage *panel : FImagePanels)
        for (int i = 0; i < panel->ImageViewCount(); ++i)
            panel->ImageView(i)->Hide3DCursor();
}

void TfrmPanelImageAll::Cursor3DMoved(TImageView &view)
{
    const auto point = view.Cursor3DPatientPoint();
    if (!point || FPanelsChanging)
        return;
    // The view's own panel is left out, since its cursor is already there.
    for (TPanelImage *panel : FImagePanels)
        if (panel != view.ParentPanel())
            panel->Show3DCursorAt(*point, *view.IsobrView());
}

void TfrmPanelImageAll::SetShowSliceLine(const IIsobr &image)
{
    for (TPanelImage *panel : FImagePanels)
        for (int i = 0; i < panel->ImageViewCount(); ++i)
            panel->ImageView(i)->SetShowSliceLine(image);
}

// The grid that is left keeps its place, so that a second double click brings it back.
void TfrmPanelImageAll::MouseDblClick(TImageView &view)
{
    TPanelImage &clicked = *view.ParentPanel();
    if (HasMPR()) {
        ShowPanelAloneMPR(FPanelMPRAlone ? nullptr : &clicked);
        return;
    }
    // Only a panel of the current grid can be enlarged.
    if (FSectorViewing || std::ranges::find(FImagePanels, &clicked) == FImagePanels.end())
        return;
    const bool isSingle = FImagePanels.size() == 1 && clicked.ImageViewCount() == 1;
    if (isSingle && FPanelsAside.empty())
        return;
    // Read now, as clicked is not used any more once TakePanelsBack has run.
    const int scrollPos = clicked.ScrollPos();
    if (!isSingle) {
        // A view without an image can have a negative index; the single panel then starts at 0.
        ShowPanelAlone(clicked, std::max(view.IsobrIndex(), 0));
    } else {
        TakePanelsBack();
        if (FSynchroScroll && FActivePanel) {
            // The active panel of the grid leads again and scrolls to where the single panel
            // stood, so the others can follow.
            StartScrollSincro();
            FActivePanel->ScrollImages(scrollPos);
        }
    }
    // The cursor may have been switched on or off while the other panels were aside, so the views
    // are matched to F3DCursorVisible.
    const bool hasCursor = std::ranges::any_of(FImagePanels, &TPanelImage::View3DCursor);
    if (F3DCursorVisible && !hasCursor)
        Show3DCursor();
    else if (!F3DCursorVisible && hasCursor)
        Hide3DCursor();
}

// The given panel is among those set aside and is still read after that, so SetPanelsAside must
// leave it alive.
void TfrmPanelImageAll::ShowPanelAlone(TPanelImage &panel, int index)
{
    SetPanelsAside();
    // Takes FPanelsChanging, the flag at which SynchroScrollPoint3D and Cursor3DMoved turn back,
    // so the half-built panel moves nothing.
    const TUpdatePause pause(*this, FPanelsChanging);
    CreatePanels(1, 1, 1);
    FCells = {FImagePanels};
    FRowHeights = FColWidths = {1.0};
    ArrangePanels();
    TPanelImage &single = *FImagePanels.front();
    single.SetShowInfoMode(panel.ShowInfoMode());
    if (FIsobrList)
        single.AssignImageList(*FIsobrList, panel.ImageSerFilterList(), panel.ShowAllSeries(), true);
    // Looks and position refer to images, so they come after the list has been assigned.
    single.IsobrListPanel().TakeLooks(panel.IsobrListPanel());
    single.ScrollImages(index, true);
    single.SetActive(true);
}
