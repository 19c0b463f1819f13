/*
 * Links two panels, one with the whole image under a grid and one with a single sector of it.
 * Clicks and scrolling in the first are forwarded to the second, whose ScrollImages moves both
 * scroll bars, the red frame and the copied sector together. ShowSectors has to run first, as it
 * sets the links and the sector image that the rest depends on.
 */
#include "viewer/panels/sectors/sector_panels.h"

#include "image_model/derived/image_sector.h"
#include "platform/rounding.h"
#include "viewer/panels/scroll_bar.h"

#include <algorithm>

namespace {

constexpr int SmallestSector = 16; // pixels; smaller ones would make a grid of millions

} // namespace

void TPanelImageSectorViewSource::ScrollImages(int scrollPos, bool scrollSinchroDisabled)
{
    if (FLinkPanel)
        FLinkPanel->ScrollImages(scrollPos, scrollSinchroDisabled);
}

void TPanelImageSectorViewSource::SetActiveSector(QPoint pos)
{
    const TImageView &view = *ImageView(0);
    const IIsobr image = view.IsobrView();
    if (!image)
        return;
    const TImageViewArea &area = view.IsobrData()->ImageViewArea;
    const TPointF pixel =
        CanvasToImagePoint(PointToPointF(ToPoint(pos)), area, static_cast<float>(area.Zoom));
    // Tested before the cast, which would turn -0.5 into 0. The image's size counts here and not
    // the grid's, because the last sectors reach beyond the image.
    if (pixel.X >= 0 && pixel.Y >= 0 && pixel.X < image->Width() && pixel.Y < image->Height())
        ScrollImages(FSectorViewingGrid.SectorAt({static_cast<int>(pixel.X), static_cast<int>(pixel.Y)}));
}

void TPanelImageSectorViewDest::ShowSectors(TPanelImageSectorViewSource &source, const IIsobr &image)
{
    FLinkPanel = &source;
    source.FLinkPanel = this;
    FSector = std::make_shared<ThxImageSector>(image);
    source.IsobrListPanel().AddIsobr(image);
    IsobrListPanel().AddIsobr(FSector);
    TImageView &view = *source.ImageView(0);
    view.OnPaintOver = [&source, &view](QPainter &canvas) {
        source.FSectorViewingGrid.Draw(canvas, view.IsobrData()->ImageViewArea);
    };
    view.OnMouseUp = [&source](TImageView &, QMouseEvent &event) {
        if (event.button() == Qt::LeftButton)
            source.SetActiveSector(event.pos());
    };
    // Ends in ScrollImages, which needs both links, FSector and the item in this panel's list, so
    // all of them are set before.
    InitSectorGrid();
    view.SetIsobrIndex(0);
    ImageView(0)->SetIsobrIndex(0);
}

// A sector is as large as the view that shows it.
void TPanelImageSectorViewDest::InitSectorGrid()
{
    const TRectF room = ImageView(0)->GetImageAreaRect();
    const int width = RoundTo(room.Width()), height = RoundTo(room.Height());
    // Keeps the grid as it was. The next resize tries again.
    if (width < SmallestSector || height < SmallestSector)
        return;
    const TIsobr &image = *FSector->BaseImage();
    TSectorViewingGrid &grid = FLinkPanel->FSectorViewingGrid;
    // Rounded up, so that a partial sector gets its own column or row: an image 1000 pixels wide
    // in a view of 300 has (1000 + 299) / 300 = 4 columns, the last with 100 pixels of the image.
    grid.Init((image.Width() + width - 1) / width, (image.Height() + height - 1) / height, width, height);
    // 45 sectors give positions 0 to 44 and a large step of 4. Below 20 sectors that step is 1.
    for (ThxScrollBar *bar : {&ScrollBar(), &FLinkPanel->ScrollBar()})
        bar->SetRange(grid.Count() - 1, std::max(grid.Count() / 10, 1));
    // Sector numbers mean other places in a new grid, so viewing starts again at the first.
    ScrollImages(0);
}

void TPanelImageSectorViewDest::ScrollImages(int scrollPos, bool)
{
    if (!FSector || IsobrListPanel().Count() == 0)
        return;
    TSectorViewingGrid &grid = FLinkPanel->FSectorViewingGrid;
    // The inner max keeps the upper bound from falling below 0 while the grid has no sectors.
    const int sector = std::clamp(scrollPos, 0, std::max(grid.Count() - 1, 0));
    // SetPosition raises no signal, so neither bar starts another scroll.
    ScrollBar().SetPosition(sector);
    FLinkPanel->ScrollBar().SetPosition(sector);
    grid.SetCurrentSector(sector);
    // Repaints the grid, which OnPaintOver draws with the new current sector.
    FLinkPanel->ImageView(0)->update();
    if (!FSector->CopySector(grid.SectorRect(sector)))
        return;
    TIsobrListPanelItem &item = *IsobrListPanel().Items(0);
    item.IsobrPanelData.ImageViewArea.ZoomMode = zmMax;
    IsobrListPanel().FitNewItem(item);
    ImageView(0)->RepaintImage();
}

void TPanelImageSectorViewDest::resizeEvent(QResizeEvent *event)
{
    // The base class handles the new size first, since InitSectorGrid measures the view. A resize
    // can also come before ShowSectors, when there is no sector or link yet.
    TPanelImage::resizeEvent(event);
    if (FSector)
        InitSectorGrid();
}
