#pragma once

#include "viewer/panels/panel_image.h"
#include "viewer/panels/sectors/sector_grid.h"

class ThxImageSector;
class TPanelImageSectorViewDest;

// The whole image under the grid of its sectors. Its scroll position is the sector, which the
// panel beside it shows pixel by pixel.
class TPanelImageSectorViewSource : public TPanelImage {
public:
    using TPanelImage::TPanelImage;

    void ScrollImages(int scrollPos, bool scrollSinchroDisabled = false) override;
    void UpdateScrollBar(int) override {} // the sectors set its range
    bool ShowsSeries() const override { return false; }

private:
    friend class TPanelImageSectorViewDest;
    void SetActiveSector(QPoint pos); // a place in the view

    TSectorViewingGrid FSectorViewingGrid;
    TPanelImageSectorViewDest *FLinkPanel = nullptr;
};

class TPanelImageSectorViewDest : public TPanelImage {
public:
    using TPanelImage::TPanelImage;

    // Both panels are empty and have one view each.
    void ShowSectors(TPanelImageSectorViewSource &source, const IIsobr &image);
    void ScrollImages(int scrollPos, bool scrollSinchroDisabled = false) override;
    void UpdateScrollBar(int) override {}
    bool ShowsSeries() const override { return false; }
    bool CanMeasure() const override { return false; } // a line would stay when the sector changes

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void InitSectorGrid();

    TPanelImageSectorViewSource *FLinkPanel = nullptr;
    std::shared_ptr<ThxImageSector> FSector;
};
