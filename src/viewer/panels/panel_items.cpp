/*
 * Keeps the images of a panel as items that carry their own window and palette, so that one image
 * can look different in two panels. The look is copied from the image when the item is made and is
 * then changed apart from it. The list of panels at the end lets a change of an image reach every
 * registered panel, and puts 3D cursors back after a change that moved them in the patient.
 */
#include "viewer/panels/panel_items.h"

#include "platform/binary_search.h"
#include "viewer/panels/panel_image.h"

#include <QPointer>

#include <algorithm>
#include <unordered_map>

void TIsobrListPanelItem::TakeLook()
{
    IsobrPanelData.WindowWidth = Isobr->WindowWidth();
    IsobrPanelData.WindowCenter = Isobr->WindowCenter();
    IsobrPanelData.Palette = Isobr->TipPalette();
}

// Only window and palette are taken over; the item's selection stays its own.
void TIsobrListPanelItem::TakeLook(const TIsobrPanelData &other)
{
    IsobrPanelData.WindowWidth = other.WindowWidth;
    IsobrPanelData.WindowCenter = other.WindowCenter;
    IsobrPanelData.Palette = other.Palette;
}

void TIsobrListPanelItem::FollowSum()
{
    // While the image's sum state is the same, the panel's own look is left alone. When it
    // switches, the look is taken from the image afresh.
    if (FShowsSum == Isobr->SummaKadrKino())
        return;
    FShowsSum = !FShowsSum;
    TakeLook();
}

IIsobrPanelItem TIsobrListPanel::Find(int index) const
{
    return index >= 0 && index < Count() ? FList[index] : nullptr;
}

bool TIsobrListPanel::Contains(const IIsobr &isobr) const
{
    return std::ranges::any_of(FList, [&isobr](const auto &item) { return item->Isobr == isobr; });
}

IIsobrPanelItem TIsobrListPanel::CreatePanelItem(const IIsobr &isobr) const
{
    auto item = std::make_shared<TIsobrListPanelItem>();
    item->Isobr = isobr;
    item->TakeLook();
    // Runs last, because it needs the image and may adjust what TakeLook has set.
    if (FitNewItem)
        FitNewItem(*item);
    return item;
}

void TIsobrListPanel::AddIsobr(const IIsobr &isobr)
{
    InsertIsobr(Count(), isobr);
}

int TIsobrListPanel::AddIsobrSort(const IIsobr &isobr)
{
    int index = 0;
    const auto compare = [&isobr](const IIsobrPanelItem &item) { return CompareImages(item->Isobr, isobr); };
    // The search needs a list already sorted by CompareImages. A match at 4 puts the new image at
    // 5, after its equal.
    if (BinarySearchList(FList, compare, index))
        ++index;
    InsertIsobr(index, isobr);
    return index;
}

void TIsobrListPanel::InsertIsobr(int index, const IIsobr &isobr)
{
    // A null image or an index outside the list is ignored; Count() itself appends.
    if (isobr && index >= 0 && index <= Count())
        FList.insert(FList.begin() + index, CreatePanelItem(isobr));
}

void TIsobrListPanel::Clear()
{
    FList.clear();
}

// Unlike Find, this does not check the index, which must be from 0 to Count() - 1.
void TIsobrListPanel::Delete(int index)
{
    FList.erase(FList.begin() + index);
}

void TIsobrListPanel::TakeLooks(const TIsobrListPanel &other)
{
    std::unordered_map<IIsobr, const TIsobrPanelData *> looks;
    // The pointers stay valid because neither list changes here. Images that the other list lacks
    // keep their look.
    for (const IIsobrPanelItem &item : other.FList)
        looks.emplace(item->Isobr, &item->IsobrPanelData);
    for (const IIsobrPanelItem &item : FList) {
        const auto look = looks.find(item->Isobr);
        if (look != looks.end())
            item->TakeLook(*look->second);
    }
}

void TImagesPanelList::RegisterPanel(TPanelImage *panel)
{
    // The list does not own the panels, so a panel must be unregistered before it is destroyed.
    FPanels.push_back(panel);
}

void TImagesPanelList::UnRegisterPanel(TPanelImage *panel)
{
    std::erase(FPanels, panel);
}

void TImagesPanelList::KeepCursors3D(const std::function<void()> &change) const
{
    struct TMark {
        QPointer<TImageView> View;
        IIsobr Image;
        ThxPoint3D Point;
    };
    std::vector<TMark> marks;
    for (const TPanelImage *panel : FPanels)
        if (TImageView *const view = panel->View3DCursor())
            if (const auto point = view->Cursor3DPatientPoint())
                marks.push_back({view, view->IsobrView(), *point});
    change();
    for (const TMark &mark : marks) {
        // The change may have destroyed the view, which makes the QPointer null, or given it
        // another image, for which the old point was not meant.
        if (!mark.View || mark.View->IsobrView() != mark.Image)
            continue;
        if (const auto point = mark.View->Cursor3DPatientPoint(); point && *point != mark.Point)
            mark.View->Set3DCursorPatientPoint(mark.Point);
    }
}

void TImagesPanelList::FitChangedImages(const TChangedImages &images)
{
    // Runs over a copy, since a panel may unregister others while it adapts, and erasing from
    // FPanels would break the loop.
    for (TPanelImage *panel : std::vector(FPanels))
        if (std::ranges::find(FPanels, panel) != FPanels.end()) // else it has just gone
            panel->FitChangedImages(images);
}

void TImagesPanelList::RepaintImage(const IIsobr &image) const
{
    for (TPanelImage *panel : FPanels)
        panel->RepaintAllPanelWithImage(image);
}

TImagesPanelList &ImagesPanelList()
{
    // Created at the first call, so it is ready whenever the first panel registers.
    static TImagesPanelList list;
    return list;
}
