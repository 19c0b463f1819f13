/*
 * Changes how items are shown: window, palette, position and zoom. Nearly every command here is a
 * small function given to ApplyToActiveItems, which decides what items it reaches, calls it for
 * each and repaints them. The settings are kept in the item's IsobrPanelData, not in the view;
 * window and palette are written to the image as well. Some commands then report to the window
 * through ImageChanged.
 */
#include "viewer/panels/panel_image.h"

#include "dicom/functional_groups.h"
#include "image_model/geometry/view_area.h"
#include "measure/overlays/image_overlay.h"

#include <algorithm>
#include <cmath>

std::vector<TPanelImage *> TPanelImage::PanelsToReach(TCommandReach reach)
{
    // This panel comes first and is taken even if hidden. The owner's other panels follow in their
    // order, the hidden ones only for WholeVolume. Without an owner the list is just this panel.
    std::vector<TPanelImage *> panels = {this};
    if (FPanelImageOwner)
        std::ranges::copy_if(FPanelImageOwner->ImagePanels(), std::back_inserter(panels),
                             [&](const TPanelImage *panel) {
                                 return panel != this && (reach == WholeVolume || !panel->isHidden());
                             });
    return panels;
}

void TPanelImage::ApplyToActiveItems(const TItemCommand &command, TCommandReach reach)
{
    // Without an active item no command has a target, even if other items are selected.
    if (!FActiveImage || !FActiveImage->IsobrPanelItem())
        return;
    const auto applyTo = [&command](TPanelImage &panel, const auto &matches) {
        for (int i = 0; i < panel.FIsobrListPanel.Count(); ++i) {
            const IIsobrPanelItem item = panel.FIsobrListPanel.Items(i);
            if (matches(*item))
                command(*item, panel);
        }
    };
    // The cases are tried from here down and the first that fits wins. WholeVolume counts only in
    // a panel that shows a volume; elsewhere it falls through to the narrower cases below.
    if (reach == WholeVolume && ShowsVolume()) {
        for (TPanelImage *panel : PanelsToReach(reach)) {
            applyTo(*panel, [](const TIsobrListPanelItem &) { return true; });
            panel->RepaintPanel();
        }
        return;
    }
    // The selection counts only while the active image is part of it. Otherwise the selected items
    // are passed over and the command goes to the active image or its series.
    if (FActiveImage->Selected()) {
        for (TPanelImage *panel : PanelsToReach(ActiveItems)) {
            applyTo(*panel, [](const TIsobrListPanelItem &item) { return item.IsobrPanelData.Selected; });
            panel->RepaintSelectedImage();
        }
        return;
    }
    const IIsobr image = FActiveImage->IsobrView();
    // An unselected slice of a CT, MRI or tomosynthesis series stands for its whole series, but in
    // this panel alone. With 200 slices of it here the command is called 200 times; for an image
    // of another kind, once, below.
    if (image->Series() && (image->CT_MRI_Modality() || image->TomoSyntesis())) {
        const int series = image->SeriesID();
        applyTo(*this,
                [series](const TIsobrListPanelItem &item) { return item.Isobr->SeriesID() == series; });
        RepaintSerii(series);
        return;
    }
    command(*FActiveImage->IsobrPanelItem(), *this);
    FActiveImage->RepaintImage();
}

namespace {

// The image keeps the window too: it is what other panels and the archive start from.
void SetWindow(TIsobrListPanelItem &item, int width, int center)
{
    item.Isobr->SetWindowWidth(width);
    item.Isobr->SetWindowCenter(center);
    // Read back instead of taking `width`, so that the item agrees with what the image has settled
    // on. The centre is taken as given.
    item.IsobrPanelData.WindowWidth = item.Isobr->WindowWidth();
    item.IsobrPanelData.WindowCenter = center;
}

void SetPalette(TIsobrListPanelItem &item, TPaletteType type)
{
    item.Isobr->SetTipPalette(type);
    item.IsobrPanelData.Palette = type;
}

} // namespace

void TPanelImage::ChangeWindowWidthCenter(int deltaWidth, int deltaCenter)
{
    ApplyToActiveItems(
        [=](TIsobrListPanelItem &item, TPanelImage &) {
            const TIsobrPanelData &data = item.IsobrPanelData;
            // Each item starts from its own window, so items with different windows stay
            // different. Both numbers are worked out before SetWindow writes to the data that they
            // are read from.
            SetWindow(item, data.WindowWidth - ScaleByThousands(data.WindowWidth, deltaWidth),
                      data.WindowCenter + ScaleByThousands(data.WindowCenter, deltaCenter));
        },
        WholeVolume);
    FAnalisImageForm->ImageChanged(this, icfWindow);
}

void TPanelImage::SetWindowWidthCenterImages(int width, int center)
{
    ApplyToActiveItems([=](TIsobrListPanelItem &item, TPanelImage &) { SetWindow(item, width, center); },
                       WholeVolume);
}

void TPanelImage::RestoreWindowWidthLevel()
{
    TChangedImages changed;
    ApplyToActiveItems(
        [&changed](TIsobrListPanelItem &item, TPanelImage &panel) {
            // Without a DICOM dataset there is no stored window to go back to, so such an item
            // keeps the one it has and isn't passed on for fitting.
            if (item.Isobr->Empty() || !item.Isobr->DicomDataset())
                return;
            const TStoredWindow source = item.Isobr->SourceWindow();
            SetWindow(item, source.Width, source.Center);
            changed.emplace(item.Isobr, &panel);
        },
        WholeVolume);
    ImagesPanelList().FitChangedImages(changed);
}

void TPanelImage::CalcWindowWidthCenterImagesForRegion(int numberObl)
{
    ApplyToActiveItems([numberObl](TIsobrListPanelItem &item, TPanelImage &) {
        // When nothing could be calculated for the region, the item keeps its window.
        if (!item.Isobr->CalculateMinMaxRegion(numberObl))
            return;
        item.IsobrPanelData.WindowWidth = item.Isobr->WindowWidth();
        item.IsobrPanelData.WindowCenter = item.Isobr->WindowCenter();
    });
    FAnalisImageForm->ImageChanged(this, icfWindow);
}

void TPanelImage::SetGammaCorr(int mode)
{
    ApplyToActiveItems([mode](TIsobrListPanelItem &item, TPanelImage &) {
        item.Isobr->SetGammaCorrData(mode, item.IsobrPanelData.WindowWidth, item.IsobrPanelData.WindowCenter);
        ImagesPanelList().RepaintImage(item.Isobr); // the curve is the image's own
    });
}

void TPanelImage::SetPaletteImages(TPaletteType type)
{
    ApplyToActiveItems([type](TIsobrListPanelItem &item, TPanelImage &) { SetPalette(item, type); },
                       WholeVolume);
    FAnalisImageForm->ImageChanged(this, icfPalette);
}

void TPanelImage::ChangePalettePositivNagativ()
{
    ApplyToActiveItems(
        [](TIsobrListPanelItem &item, TPanelImage &) {
            // Each item goes by its own palette, so a mixed lot stays mixed. A palette that is
            // neither of the two becomes tpGray first and tpInvers at the next call.
            SetPalette(item, item.IsobrPanelData.Palette == tpGray ? tpInvers : tpGray);
        },
        WholeVolume);
    FAnalisImageForm->ImageChanged(this, icfPalette);
}

void TPanelImage::MoveImages(int dx, int dy)
{
    ApplyToActiveItems([=](TIsobrListPanelItem &item, TPanelImage &) {
        // The position is that of the image's corner in pixels of the view, so a shift by dx looks
        // the same at any zoom.
        TPointF &pos = item.IsobrPanelData.ImageViewArea.ImageViewPos;
        pos = MakePointF(pos.X + dx, pos.Y + dy);
    });
}

namespace {

// The image point at the centre stays where it is.
void SetZoom(TImageViewArea &area, double zoom, QPointF center)
{
    const double growth = zoom / area.Zoom;
    // An old zoom of 0 gives infinity or not-a-number, and a new one of 0 or less gives no usable
    // growth. The item then keeps its zoom, position and mode.
    if (!std::isfinite(growth) || growth <= 0)
        return;
    // The distance from the centre to the image's corner grows with the zoom. With the centre at
    // 100, the corner at 40 and the zoom going from 1 to 2, the corner moves to 100 - 60 * 2 =
    // -20; the point that lay 60 pixels from the corner now lies 120 from it, still at 100.
    area.ImageViewPos = MakePointF(center.x() - (center.x() - area.ImageViewPos.X) * growth,
                                   center.y() - (center.y() - area.ImageViewPos.Y) * growth);
    area.Zoom = zoom;
    // Keeps the chosen zoom when the view is resized: TImageView::FitImageViewArea then scales it
    // instead of fitting the image anew.
    area.ZoomMode = zmPrevSet;
}

} // namespace

void TPanelImage::ZoomImages(double kratn, bool isDelta, QPoint clientPoint)
{
    ApplyToActiveItems([=](TIsobrListPanelItem &item, TPanelImage &) {
        TImageViewArea &area = item.IsobrPanelData.ImageViewArea;
        // As a delta, kratn is in 400ths of the present zoom and a positive one shrinks: 100 turns
        // a zoom of 1 into 0.75, -100 into 1.25. Otherwise kratn is the new zoom itself, which
        // isn't limited here.
        const double zoom = isDelta ? std::clamp(area.Zoom - area.Zoom * kratn / 400, 0.01, 32.0) : kratn;
        SetZoom(area, zoom, clientPoint);
    });
}

void TPanelImage::ZoomImagesMouseWheel(int wheelDelta, QPoint clientPoint)
{
    // Only the sign counts, however far the wheel was turned: 1, 0 or -1. A positive turn takes an
    // eighth off, from 1 to 0.875; a negative one adds an eighth, to 1.125.
    const int direction = (wheelDelta > 0) - (wheelDelta < 0);
    ApplyToActiveItems([=](TIsobrListPanelItem &item, TPanelImage &) {
        TImageViewArea &area = item.IsobrPanelData.ImageViewArea;
        SetZoom(area, std::clamp(area.Zoom - area.Zoom * direction / 8, 0.01, 64.0), clientPoint);
    });
}

void TPanelImage::ZoomImagesToMaxMinSize(TZoomMode mode)
{
    ApplyToActiveItems([mode](TIsobrListPanelItem &item, TPanelImage &panel) {
        // Set before FitItem, as the fitting goes by the mode.
        item.IsobrPanelData.ImageViewArea.ZoomMode = mode;
        panel.FitItem(item);
    });
}

// One millimetre of the image becomes one of the area, such as the screen.
void TPanelImage::ZoomImagesToRealSize(QSizeF areaMM, QSizeF areaPixels)
{
    // Pixels of the area per millimetre. An area of 500 mm and 2000 pixels has 4, so an image with
    // 0.5 mm per pixel gets a zoom of 0.5 * 4 = 2. There is one zoom for both directions, hence
    // the mean of the two below.
    const double pixelsX = areaPixels.width() / areaMM.width(),
                 pixelsY = areaPixels.height() / areaMM.height();
    ApplyToActiveItems([=](TIsobrListPanelItem &item, TPanelImage &panel) {
        // The first view gives the centre for the items of its panel, so the panel must have at
        // least one view.
        const QSizeF view = panel.FImageView.front()->size();
        SetZoom(item.IsobrPanelData.ImageViewArea,
                (item.Isobr->ScaleX() * pixelsX + item.Isobr->ScaleY() * pixelsY) / 2,
                {view.width() / 2, view.height() / 2});
    });
}

void TPanelImage::CloneImageOverlayForSelectedView(TImageView &view, const TkivImageOverlay &overlay)
{
    for (int i = 0; i < FIsobrListPanel.Count(); ++i) {
        const IIsobrPanelItem item = FIsobrListPanel.Items(i);
        // Each of the other selected items gets a clone of its own. The view's image is left out
        // by comparing images, not items, so it is passed over wherever it stands in the panel.
        if (item->IsobrPanelData.Selected && item->Isobr != view.IsobrView())
            item->Isobr->ADDOverlay(overlay.CloneImageOverlay());
    }
    RepaintSelectedImage();
}
