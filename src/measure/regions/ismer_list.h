#pragma once

#include "image_model/image/isobr.h"
#include "measure/measuring_tools/pixel_mapping.h"
#include "platform/files/record_fields.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

// The lines, angles, labels or regions of one image. Items can outlive their place in the
// list while a dialog looks at them. Callers that change a list from outside of the main thread
// hold the image's lock.
template <class T>
class TIsmerList {
public:
    using TItem = std::shared_ptr<T>;

    explicit TIsmerList(TIsobr &owner) : FOwner(owner) {}
    ~TIsmerList() { DetachAll(); }
    TIsmerList(const TIsmerList &) = delete;
    TIsmerList &operator=(const TIsmerList &) = delete;

    int Count() const { return static_cast<int>(FItems.size()); }
    const TItem &Items(int index) const { return FItems[index]; }
    int IndexOf(const T *item) const // -1: not here
    {
        const auto found = std::ranges::find(FItems, item, &TItem::get);
        return found == FItems.end() ? -1 : static_cast<int>(found - FItems.begin());
    }
    auto begin() const { return FItems.begin(); }
    auto end() const { return FItems.end(); }

    void Add(TItem item)
    {
        item->AssignIsobr(&FOwner);
        FItems.push_back(std::move(item));
    }
    void Delete(int index)
    {
        FItems[index]->AssignIsobr(nullptr);
        FItems.erase(FItems.begin() + index);
        FOwner.SetModified(true);
    }
    void Clear()
    {
        if (FItems.empty())
            return;
        DetachAll();
        FOwner.SetModified(true);
    }
    // In place of its own, without a word to the owner.
    void TakeItems(TIsmerList &other)
    {
        DetachAll();
        for (TItem &item : std::exchange(other.FItems, {}))
            Add(std::move(item));
    }

    template <class TCanvas>
    void Draw(const TCanvas &canvas) const
    {
        for (const TItem &item : FItems)
            item->Draw(canvas);
    }
    void Convert(const TPixelMapping &mapping) const
    {
        for (const TItem &item : FItems)
            item->Convert(mapping);
    }

    // What is damaged raises: nothing behind it can be read.
    void LoadFromStream(TByteStream &stream)
    {
        DetachAll();
        for (auto count = ReadValue<std::int32_t>(stream); count > 0; --count) {
            auto item = std::make_shared<T>();
            item->LoadFromStream(stream);
            Add(std::move(item));
        }
    }
    void SaveToStream(TByteStream &stream) const
    {
        WriteValue<std::int32_t>(stream, Count());
        for (const TItem &item : FItems)
            item->SaveToStream(stream);
    }

private:
    void DetachAll()
    {
        for (const TItem &item : std::exchange(FItems, {}))
            item->AssignIsobr(nullptr);
    }

    TIsobr &FOwner;
    std::vector<TItem> FItems;
};
