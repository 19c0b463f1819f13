/*
 * Answers which images or items are meant by the active image, as lists for the caller to work on.
 * A selected active image stands for the selection, an unselected one for itself or, in some
 * lists, for its series. The lists differ in reach: some go through this panel alone,
 * GetListActiveImages through the other shown panels too. Without an active image they add
 * nothing.
 */
#include "image_model/derived/mpr_volume.h"
#include "image_model/image/image_routines.h"
#include "viewer/panels/panel_image.h"

#include <unordered_set>

namespace {

template <class TMatches>
void AddMatching(const TIsobrListPanel &items, TIsobrItemList &images, const TMatches &matches)
{
    // Starts with what the list already holds, so that calls for several panels one after another
    // still add an image once.
    std::unordered_set<IIsobr> known;
    for (const IIsobr &image : images.Images())
        known.insert(image);
    // The match is tested before the image is noted as known. The selection belongs to the item,
    // so an image passed over in one item can still be taken through another one that is selected.
    for (int i = 0; i < items.Count(); ++i)
        if (matches(*items.Items(i)) && known.insert(items.Items(i)->Isobr).second)
            images.Add(items.Items(i)->Isobr);
}

bool IsSelected(const TIsobrListPanelItem &item)
{
    return item.IsobrPanelData.Selected;
}

} // namespace

std::unique_ptr<TIsobrItemList> TPanelImage::GetListActiveImages()
{
    auto images = std::make_unique<TIsobrItemList>();
    if (!FActiveImage || !FActiveImage->IsobrPanelItem())
        return images;
    // This panel's images come first, then those of the owner's other panels that aren't hidden.
    if (!FActiveImage->Selected())
        images->Add(FActiveImage->IsobrView());
    else
        for (const TPanelImage *panel : PanelsToReach(ActiveItems))
            AddMatching(panel->FIsobrListPanel, *images, IsSelected);
    return images;
}

// Gives items, not images, and from this panel alone. An image that stands in two selected items
// therefore comes twice.
std::vector<IIsobrPanelItem> TPanelImage::GetActiveItemList()
{
    if (!FActiveImage || !FActiveImage->IsobrPanelItem())
        return {};
    if (!FActiveImage->Selected())
        return {FActiveImage->IsobrPanelItem()};
    std::vector<IIsobrPanelItem> items;
    for (int i = 0; i < FIsobrListPanel.Count(); ++i)
        if (IsSelected(*FIsobrListPanel.Items(i)))
            items.push_back(FIsobrListPanel.Items(i));
    return items;
}

void TPanelImage::GetListActiveImagesInPanel(TIsobrItemList &images)
{
    for (const IIsobrPanelItem &item : GetActiveItemList())
        if (!item->Isobr->Empty())
            images.Add(item->Isobr);
}

void TPanelImage::GetActiveImageList(TIsobrItemList &images)
{
    const IIsobr active = FActiveImage ? FActiveImage->IsobrView() : nullptr;
    if (!active)
        return;
    // An unselected slice of a CT or MRI series means the whole series, as far as it is in this
    // panel. When it is selected, the selection decides.
    if (!FActiveImage->Selected() && active->CT_MRI_Modality() && active->Series()) {
        AddMatching(FIsobrListPanel, images, [series = active->SeriesID()](const TIsobrListPanelItem &item) {
            return item.Isobr->SeriesID() == series;
        });
        return;
    }
    for (const IIsobr &image : GetListActiveImages()->Images())
        images.Add(image);
}

std::vector<IIsobr> TPanelImage::GetImageListForMPR()
{
    const IIsobr reference = FActiveImage ? FActiveImage->IsobrView() : nullptr;
    // The other slices are measured against the active one, so without a placement of its own
    // there is nothing to stack.
    if (!reference || !HasImagePlacement(*reference))
        return {};
    TIsobrItemList images;
    AddMatching(FIsobrListPanel, images, [&](const TIsobrListPanelItem &item) {
        const TIsobr &image = *item.Isobr;
        // Slices of one volume must agree in series, size, bit count and orientation. If the
        // active image is selected, only selected slices are taken, so the user can build from a
        // part of the series.
        return (!FActiveImage->Selected() || IsSelected(item)) && HasImagePlacement(image)
               && image.SeriesID() == reference->SeriesID() && image.Width() == reference->Width()
               && image.Height() == reference->Height() && image.BitCount() == reference->BitCount()
               && image.DicomHeaderData().ImageOrientation.Equival(
                   reference->DicomHeaderData().ImageOrientation);
    });
    // Matching so far says nothing of where the slices lie; this last choice among them is made
    // with the active image as the reference.
    return ThxMPRVolume::SlicesOfPass(images.Images(), reference);
}
