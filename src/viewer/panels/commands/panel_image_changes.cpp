#include "viewer/panels/panel_image.h"

#include <unordered_set>

// Commands that change the images themselves, not only how a panel shows them.

// An image that stands in several panels changes once; `show` follows for each of its items.
void TPanelImage::ChangeActiveImages(const std::function<void(TIsobr &)> &change, const TItemCommand &show,
                                     TCommandReach reach)
{
    std::unordered_set<IIsobr> changed;
    ApplyToActiveItems(
        [&](TIsobrListPanelItem &item, TPanelImage &panel) {
            if (item.Isobr->Empty())
                return;
            if (changed.insert(item.Isobr).second) {
                change(*item.Isobr);
                ImagesPanelList().UpdateImageView(&panel, item.Isobr);
            }
            show(item, panel);
        },
        reach);
    FAnalisImageForm->ImageChanged(this, icfAll);
}

void TPanelImage::RotateImages90(TImageRotateMode mode)
{
    ChangeActiveImages([mode](TIsobr &image) { image.Rotate90(mode); },
                       [](TIsobrListPanelItem &item, TPanelImage &panel) { panel.FitWholeImage(item); });
}

void TPanelImage::MirrorImages(TImageMirrorMode mode)
{
    ChangeActiveImages([mode](TIsobr &image) { image.MirrorX(mode); },
                       [](TIsobrListPanelItem &, TPanelImage &) {});
}

void TPanelImage::RestorePrimaryImages()
{
    ChangeActiveImages([](TIsobr &image) { image.RestorePrimaryImageData(); },
                       [](TIsobrListPanelItem &item, TPanelImage &panel) {
                           item.TakeLook();
                           panel.FitWholeImage(item);
                       },
                       WholeVolume);
}

void TPanelImage::CalcOptimumWindowWidthCenterImages(int widthScale, int centerScale, int gammaIndex,
                                                     bool filter)
{
    ApplyToActiveItems(
        [=](TIsobrListPanelItem &item, TPanelImage &) {
            item.Isobr->CalculateMinMaxOptimal(widthScale, centerScale, gammaIndex, filter);
            item.IsobrPanelData.WindowWidth = item.Isobr->WindowWidth();
            item.IsobrPanelData.WindowCenter = item.Isobr->WindowCenter();
        },
        WholeVolume);
    FAnalisImageForm->ImageChanged(this, icfWindow);
}

void TPanelImage::SetImageMarker(const QString &marker)
{
    for (const IIsobrPanelItem &item : GetActiveItemList())
        item->Isobr->SetMarker(marker);
    RepaintActiveImages();
}

void TPanelImage::SetReferenceImage(const IIsobr &reference)
{
    if (reference)
        reference->SetRefImage(nullptr); // images that refer to each other would never leave memory
    ApplyToActiveItems([&reference](TIsobrListPanelItem &item, TPanelImage &) {
        if (item.Isobr != reference)
            item.Isobr->SetRefImage(reference);
    });
}
