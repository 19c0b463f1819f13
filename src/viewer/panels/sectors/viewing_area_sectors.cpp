/*
 * Switches the viewing area to a pair of linked sector panels and back. Turning on sets the
 * present panels aside and builds the pair, and turning off takes the old ones back. While the
 * mode lasts, FImagePanels holds the source first and the destination last, which
 * SetSectorViewingMode relies on.
 */
#include "viewer/panels/sectors/sector_panels.h"
#include "viewer/panels/update_pause.h"
#include "viewer/panels/viewing_area.h"

void TfrmPanelImageAll::SectorViewingTurnOn(std::uint8_t mode)
{
    const IIsobr image = ActiveImage() ? ActiveImage()->IsobrView() : nullptr;
    if (FSectorViewing || !image || image->Empty() || image->IsKino())
        return;
    // Copied before the panels are set aside, as the active image changes with them.
    const TIsobrPanelData look = *ActiveImage()->IsobrData();
    SetPanelsAside();
    FSectorViewing = true;
    const TUpdatePause pause(*this, FPanelsChanging);
    auto *const source = new TPanelImageSectorViewSource(this, this, &FAnalisImageForm, FPanelOptions);
    TPanelOptions plain = FPanelOptions;
    plain.ShowInfoMode = 0;
    auto *const dest = new TPanelImageSectorViewDest(this, this, &FAnalisImageForm, plain);
    AddPanel(source, 1, 1);
    AddPanel(dest, 1, 1);
    // Needs both panels added, and comes before ShowSectors, which sizes the sectors by the
    // arranged view.
    SetSectorViewingMode(mode);
    dest->ShowSectors(*source, image);
    for (TPanelImage *panel : FImagePanels) {
        panel->IsobrListPanel().Items(0)->TakeLook(look);
        panel->RepaintPanel();
    }
    source->SetActive(true);
}

void TfrmPanelImageAll::SectorViewingTurnOff()
{
    if (!FSectorViewing)
        return;
    FSectorViewing = false;
    TakePanelsBack();
}

void TfrmPanelImageAll::SetSectorViewingMode(std::uint8_t mode)
{
    if (!FSectorViewing)
        return;
    TPanelImage *const source = FImagePanels.front(), *const dest = FImagePanels.back();
    if (mode == 1)
        FCells = {{source}, {dest}};
    else
        FCells = {{source, dest}};
    // Equal shares: mode 1 gives two rows of 0.5 and one column of 1, other modes the reverse.
    FRowHeights.assign(FCells.size(), 1.0 / static_cast<double>(FCells.size()));
    FColWidths.assign(FCells.front().size(), 1.0 / static_cast<double>(FCells.front().size()));
    ArrangePanels();
}
