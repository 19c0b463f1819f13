/*
 * Fills a panel's item list and then has the views show it. An assignment clears the list, adds
 * images, all of them or those whose series ID is in the filter, and ends in ScrollImages, which
 * sets the scroll bar and hands each view its index. Because views are addressed by index, a
 * change of the list needs such a pass before they are right again. ReloadImages differs in that
 * it reuses the items it already has, and AddIsobrSortSetIndex adds a single image without a full
 * scroll.
 */
#include "viewer/panels/panel_image.h"

#include "foundation/application.h"

#include <algorithm>
#include <unordered_map>

namespace {

bool Contains(const TImageSerFilterList &filter, int seriesID)
{
    return std::ranges::find(filter, seriesID) != filter.end();
}

} // namespace

// The flag has to go with the new filter: while it is set, AddImages and ReloadImages never look
// at the filter. The new filter takes effect when the list is next filled.
void TPanelImage::SetImageSerFilterList(const TImageSerFilterList &filter)
{
    FImageSerFilterList = filter;
    FSeriesAll = false;
}

// The views let go of their indices before the items disappear. FSeriesAll stays as it was.
// Callers that refill the list pass false, because their own ScrollImages follows.
void TPanelImage::ClearPanel(bool setScrollData)
{
    for (TImageView *view : FImageView)
        view->SetIsobrIndex(-1);
    FIsobrListPanel.Clear();
    FImageSerFilterList.clear();
    SeriiScrollOverCount = 0;
    if (setScrollData)
        ScrollImages(0);
}

void TPanelImage::AddImages(const TIsobrItemList &list)
{
    for (const IIsobr &image : list.Images())
        if (FSeriesAll || Contains(FImageSerFilterList, image->SeriesID()))
            FIsobrListPanel.AddIsobr(image);
}

void TPanelImage::AssignImageList(const TIsobrItemList &list, const TImageSerFilterList &filter,
                                  bool seriesAll, bool scrollSinchroDisabled)
{
    if (!ShowsSeries())
        return;
    // ClearPanel empties FImageSerFilterList. A reference to that very list would then be empty
    // too, and AddImages would add nothing unless seriesAll is set.
    const TImageSerFilterList newFilter = filter; // may be this panel's own
    ClearPanel(false);
    FImageSerFilterList = newFilter;
    FSeriesAll = seriesAll;
    AddImages(list);
    // Before scrolling, so that ScrollImages already reports the image of the first view as the
    // active one.
    if (!FImageView.empty())
        SetActiveImage(FImageView.front());
    ScrollImages(0, scrollSinchroDisabled);
}

void TPanelImage::AssignItems(const std::vector<IIsobrPanelItem> &items)
{
    ClearPanel(false);
    for (const IIsobrPanelItem &item : items)
        FIsobrListPanel.InsertItem(FIsobrListPanel.Count(), item);
    ScrollImages(0);
}

void TPanelImage::DeleteViews()
{
    if (!FActiveImage)
        return;
    // Both are read before the loop, since deletions change which item an index stands for.
    const IIsobrPanelItem active = FActiveImage->IsobrPanelItem();
    const bool selected = FActiveImage->Selected();
    // From the end, so that a deletion moves only items already checked. Going up with 1 and 2
    // selected, deleting 1 would move the old 2 into its place and the loop would pass over it.
    for (int i = FIsobrListPanel.Count() - 1; i >= 0; --i) {
        const IIsobrPanelItem &item = FIsobrListPanel.Items(i);
        if (selected ? item->IsobrPanelData.Selected : item == active)
            FIsobrListPanel.Delete(i);
    }
    ScrollImages(ScrollPos());
}

// Both callers read active from FActiveImage, so a non-null one also means that there is an active
// view. An image that has left the list is not found, and nothing changes.
void TPanelImage::KeepInFront(const IIsobrPanelItem &active)
{
    if (active && IsUserAsked() && FActiveImage->IsobrPanelItem() != active)
        ActivateImage(active->Isobr);
}

// Images that stay keep their look, and the first one on the screen its place.
void TPanelImage::ReloadImages(const TIsobrItemList &list)
{
    // Holds the items alive across Clear, with their look and selection. If an image occurs twice,
    // the first item wins.
    std::unordered_map<IIsobr, IIsobrPanelItem> known;
    for (int i = 0; i < FIsobrListPanel.Count(); ++i)
        known.emplace(FIsobrListPanel.Items(i)->Isobr, FIsobrListPanel.Items(i));
    const IIsobrPanelItem first = FIsobrListPanel.Find(ScrollPos());
    const IIsobrPanelItem active = FActiveImage ? FActiveImage->IsobrPanelItem() : nullptr;
    int position = ScrollPos();
    SeriiScrollOverCount = 0;
    FIsobrListPanel.Clear();
    for (const IIsobr &image : list.Images()) {
        if (!FSeriesAll && !Contains(FImageSerFilterList, image->SeriesID()))
            continue;
        const auto item = known.find(image);
        if (item == known.end()) {
            FIsobrListPanel.AddIsobr(image);
            continue;
        }
        // Count() is the index the item is about to get. If the first item was at 10 and three new
        // images come before it, position becomes 13. If it is gone, the old number stays.
        if (item->second == first)
            position = FIsobrListPanel.Count();
        FIsobrListPanel.InsertItem(FIsobrListPanel.Count(), item->second);
    }
    // Otherwise SetVisibleSerii would find the series in the filter, take it as loaded and not add
    // its images.
    if (FIsobrListPanel.Count() == 0)
        FImageSerFilterList.clear();
    ScrollImages(position);
    KeepInFront(active);
    RepaintPanel(); // their texts count the images
}

void TPanelImage::AssignImageListAll(const TIsobrItemList &list, int scrollPos)
{
    ClearPanel(false);
    for (const IIsobr &image : list.Images())
        FIsobrListPanel.AddIsobr(image);
    int active = 0;
    if (FActive && FActiveImage) {
        // Near the ends of the list the image cannot be in the view that was active, so the active
        // view moves instead. With 20 images, 4 views, view 1 active and scrollPos 18, wanted is
        // 17 cut to 16, view 2 becomes active and the panel scrolls to 16. In a panel that is not
        // active the image simply goes to the first view.
        active = static_cast<int>(std::ranges::find(FImageView, FActiveImage) - FImageView.begin());
        const int lastPos = std::max(0, FIsobrListPanel.Count() - ImageViewCount());
        const int wanted = std::clamp(scrollPos - active, 0, lastPos);
        active = std::clamp(scrollPos - wanted, 0, ImageViewCount() - 1);
        SetActiveImage(FImageView[active]);
    }
    ScrollImages(scrollPos - active);
}

void TPanelImage::AssignImageKino(const IIsobr &image)
{
    ClearPanel(false);
    FIsobrListPanel.AddIsobr(image);
    ScrollImages(0);
}

void TPanelImage::AssignFirstImageInSerii(const TIsobrItemList &list)
{
    ClearPanel(false);
    int previous = -1;
    for (const IIsobr &image : list.Images()) {
        const int series = image->SeriesID();
        // Compares neighbours only, so the list must keep each series together: the series 5, 5,
        // 7, 5 would give three images.
        if (series != previous)
            FIsobrListPanel.AddIsobr(image);
        previous = series;
    }
    ScrollImages(0);
}

void TPanelImage::SetVisibleSerii(const TIsobrItemList &list, int seriesID)
{
    if (!ShowsSeries())
        return;
    // A series that is already loaded is only scrolled to, which keeps the items and their look.
    if (!FSeriesAll && !Contains(FImageSerFilterList, seriesID)) {
        ClearPanel(false);
        FImageSerFilterList = {seriesID};
        AddImages(list);
    }
    int first = 0;
    while (first < FIsobrListPanel.Count() && FIsobrListPanel.Items(first)->Isobr->SeriesID() != seriesID)
        ++first;
    ScrollImages(first < FIsobrListPanel.Count() ? first : 0, true);

    // A short series can leave the active view without an image. The last view that has one then
    // becomes active, or the first view if none has.
    if (FImageView.empty() || (FActiveImage && FActiveImage->IsobrView()))
        return;
    const auto shown =
        std::find_if(FImageView.rbegin(), FImageView.rend(), [](auto *view) { return view->IsobrView(); });
    SetActiveImage(shown == FImageView.rend() ? FImageView.front() : *shown);
}

// One image of a study that is being loaded. A full page that it comes before stays as it is.
void TPanelImage::AddIsobrSortSetIndex(const IIsobr &isobr)
{
    if (FIsobrListPanel.Contains(isobr))
        return; // the panel was filled anew after the loader had put the image into the list
    const int index = FIsobrListPanel.AddIsobrSort(isobr);
    if (FImageView.empty())
        return;
    const IIsobrPanelItem active = FActiveImage ? FActiveImage->IsobrPanelItem() : nullptr;
    // An image put in at or before the first view pushes the page down by one. If the views start
    // at item 8 and the image goes in at 5, the old 8 is now 9, and so is the scroll position.
    const bool before = index <= FImageView.front()->IsobrIndex();
    UpdateScrollBar(ScrollPos() + (before ? 1 : 0));
    AssignViews(true);
    KeepInFront(active);
    if (FActiveImage && FActiveImage->IsobrPanelItem() != active)
        FAnalisImageForm->ImageChanged(this, icfAll);
}

// Passes over views without an image and the empty images that fill free cells; -1 means that no
// view shows a real image.
int TPanelImage::GetSeriesIDLastView() const
{
    for (auto view = FImageView.rbegin(); view != FImageView.rend(); ++view) {
        const IIsobr image = (*view)->IsobrView();
        if (image && !image->Empty())
            return image->SeriesID();
    }
    return -1;
}
