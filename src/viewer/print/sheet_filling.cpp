/*
 * Adds and removes images by rebuilding the row that starts at the current sheet. CollectItems
 * reads the images from there to the last sheet into a list, AddImages or DeleteImages changes
 * that list, and LayOutItems deals it out to the cells again. Sheets before the current one are
 * not touched. As laying out can bring another sheet to the front, callers note the current tab
 * beforehand.
 */
#include "viewer/print/sheet_filling.h"

#include <algorithm>

// Needs a current page with an active image, which callers check first. Free cells are left out,
// so for an active free cell activeIndex is the number of images before it: behind A and B it is
// 2, the end of the list.
std::vector<TSheetFilling::TPlacedItem> TSheetFilling::CollectItems(std::size_t &activeIndex) const
{
    const IIsobrPanelItem active = FSheets.PanelImagePrintCurr()->ActiveImage()->IsobrPanelItem();
    std::vector<TPlacedItem> found;
    activeIndex = 0;
    for (int tab = FSheets.TabIndex(); tab < FSheets.Count(); ++tab)
        for (const TPanelImage *panel : FSheets.Page(tab)->ImagePanels())
            for (int i = 0; i < panel->IsobrListPanel().Count(); ++i) {
                const IIsobrPanelItem &item = panel->IsobrListPanel().Items(i);
                if (item == active)
                    activeIndex = found.size();
                if (!item->Isobr->Empty())
                    found.push_back({item, panel->ImageView(0)->size()});
            }
    return found;
}

void TSheetFilling::AddImages(TPanelImage &source, const TPrintCopies &copies, bool insertMode)
{
    const TfrmPanelImageAllPrint *const page = FSheets.PanelImagePrintCurr();
    if (!page || !page->ActiveImage())
        return;
    // New items are prepared for the view of the active panel, and its size is kept with them so
    // that LayOutItems can tell whether they land in a view of another size.
    const TImageView &view = *page->ActivePanel()->ImageView(0);
    std::vector<TPlacedItem> added;
    for (const IIsobrPanelItem &item : source.GetActiveItemList())
        if (!item->Isobr->Empty())
            added.push_back({NewPrintItem(*item, copies.CloneImageForPrint(item->Isobr),
                                          source.ImageView(0)->size(), view),
                             view.size()});
    if (added.empty())
        return;
    std::size_t target = 0;
    std::vector<TPlacedItem> items = CollectItems(target);
    if (!insertMode) {
        if (target > 0 && page->ActiveImage()->IsobrPanelItem()->Isobr->Empty())
            --target;
        const auto place = items.begin() + static_cast<std::ptrdiff_t>(target);
        // Replaces as many images as are added, or as many as there are. With A B C D, B active
        // and X Y added, the row becomes A X Y D; inserted, it would be A X Y B C D.
        items.erase(place, place + std::min(items.end() - place, std::ssize(added)));
    }
    items.insert(items.begin() + static_cast<std::ptrdiff_t>(target), added.begin(), added.end());
    const int current = FSheets.TabIndex();
    LayOutItems(items);
    // Goes to the cell behind the new images. If they end with a full last sheet, that is the
    // first cell of the empty one added after it.
    if (insertMode)
        ActivateCell(current, static_cast<int>(target + added.size()));
}

void TSheetFilling::ActivateCell(int tab, int cell)
{
    // Counts down through the panels: with 6 cells to a sheet, cell 8 is cell 2 of the next sheet.
    // A cell beyond the last sheet changes nothing.
    for (; tab < FSheets.Count(); ++tab)
        for (const TPanelImage *panel : FSheets.Page(tab)->ImagePanels()) {
            if (cell < panel->ImageViewCount()) {
                FSheets.SetTabIndex(tab);
                panel->ImageView(cell)->SetActive(true);
                return;
            }
            cell -= panel->ImageViewCount();
        }
}

void TSheetFilling::DeleteImages()
{
    const TfrmPanelImageAllPrint *const page = FSheets.PanelImagePrintCurr();
    if (!page || !page->ActiveImage())
        return;
    const IIsobrPanelItem active = page->ActiveImage()->IsobrPanelItem();
    const bool selected = page->ActiveImage()->Selected();
    std::size_t unused = 0;
    std::vector<TPlacedItem> items = CollectItems(unused);
    // If the active image is selected, the selected ones from this sheet on go, else the active
    // one alone. An unselected free cell removes nothing.
    std::erase_if(items, [&](const TPlacedItem &placed) {
        return selected ? placed.Item->IsobrPanelData.Selected : placed.Item == active;
    });
    const int current = FSheets.TabIndex();
    LayOutItems(items);
    FSheets.SetTabIndex(current);
    // From the last tab backwards, so that deleting doesn't shift the tabs still to be looked at.
    // Stops at the first sheet that has images or no page for them.
    for (int tab = FSheets.Count() - 1; tab > 0 && FSheets.Page(tab) && !FSheets.Page(tab)->HasImages();
         --tab)
        FSheets.DeletePage(tab);
}

// A last sheet that is full is followed by an empty one, which comes to the front.
void TSheetFilling::LayOutItems(const std::vector<TPlacedItem> &items)
{
    auto next = items.begin();
    // Count is read anew each time, so a sheet added below is filled in the next round.
    for (int tab = FSheets.TabIndex(); tab < FSheets.Count(); ++tab) {
        bool full = true;
        for (TPanelImage *panel : FSheets.Page(tab)->ImagePanels()) {
            const TImageView &view = *panel->ImageView(0);
            std::vector<IIsobrPanelItem> own;
            for (; next != items.end() && std::ssize(own) < panel->ImageViewCount(); ++next) {
                TImageViewArea &area = next->Item->IsobrPanelData.ImageViewArea;
                // The items themselves are changed, though the list is const. The position moves
                // by half the change in view size: from 300 wide to 200, by -50. Other zoom modes
                // are fitted anew.
                if (area.ZoomMode == zmPrevSet) { // its size on the sheet stays
                    area.ImageViewPos.X += static_cast<float>(view.width() - next->View.width()) / 2;
                    area.ImageViewPos.Y += static_cast<float>(view.height() - next->View.height()) / 2;
                } else {
                    TImageView::FitImageViewArea(*next->Item, view, view.width(), view.height());
                }
                own.push_back(next->Item);
            }
            full = full && std::ssize(own) == panel->ImageViewCount();
            // Also with an empty list, which clears panels that the shortened row no longer
            // reaches.
            panel->AssignItems(own);
        }
        if (full && tab + 1 == FSheets.Count())
            FAddPage();
    }
}
