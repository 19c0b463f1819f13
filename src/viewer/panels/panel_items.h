#pragma once

#include "image_model/study/isobr_list.h"

#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

class TPanelImage;

// An image in a panel, with how this panel shows it: the same image can stand in
// two panels with different windows and zooms.
struct TIsobrListPanelItem {
    TIsobrPanelData IsobrPanelData;
    IIsobr Isobr;

    void TakeLook(); // the image's own window and palette
    void TakeLook(const TIsobrPanelData &other);
    void FollowSum(); // a sum of a film's frames is seen through the window that it brings

private:
    bool FShowsSum = false;
};
using IIsobrPanelItem = std::shared_ptr<TIsobrListPanelItem>;

// What one panel shows, in order.
class TIsobrListPanel {
public:
    // Fits a new item into the panel's first view.
    std::function<void(TIsobrListPanelItem &)> FitNewItem;

    int Count() const { return static_cast<int>(FList.size()); }
    const IIsobrPanelItem &Items(int index) const { return FList[index]; }
    IIsobrPanelItem Find(int index) const; // null outside the list
    bool Contains(const IIsobr &isobr) const;
    void AddIsobr(const IIsobr &isobr);
    int AddIsobrSort(const IIsobr &isobr); // at the image's place in the viewer's order
    void InsertIsobr(int index, const IIsobr &isobr);
    void InsertItem(int index, const IIsobrPanelItem &item) { FList.insert(FList.begin() + index, item); }
    void Delete(int index);
    void Clear();
    void TakeLooks(const TIsobrListPanel &other); // window and palette of the images that both show

private:
    IIsobrPanelItem CreatePanelItem(const IIsobr &isobr) const;

    std::vector<IIsobrPanelItem> FList;
};

// Images that have other proportions now, with the panel that has followed already, if any.
using TChangedImages = std::unordered_map<IIsobr, TPanelImage *>;

// Every image panel of every window, so that all follow when an image changes.
class TImagesPanelList {
public:
    void RegisterPanel(TPanelImage *panel);
    void UnRegisterPanel(TPanelImage *panel);
    // While images are turned or cut: at their places in the patient, which have other pixels then.
    void KeepCursors3D(const std::function<void()> &change) const;
    void FitChangedImages(const TChangedImages &images);
    void RepaintImage(const IIsobr &image) const;

private:
    std::vector<TPanelImage *> FPanels;
};

TImagesPanelList &ImagesPanelList();
