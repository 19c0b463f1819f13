/*
 * Keeps DICOM objects in order and owns them, while the lists of series and topograms only point
 * into that store. Loading makes a dataset, connects its handlers, reads it and passes it through
 * Add to Insert, which places it, reports the change and rebuilds the series. Removal goes through
 * TakeOut, which clears those pointers first. Lookups by index, the selection and the bulk
 * operations work on what Shown returns, so their indices shift with the filter; removal of the
 * selection, search by UID and display settings cover hidden objects too.
 */
#include "dicom/object_list/datasets.h"

#include "dicom/sequence_items.h"
#include "imaging/dicom_image.h"
#include "imaging/state_references.h"

#include <algorithm>

std::unique_ptr<TDicomDataset> TDicomDatasets::NewDataset()
{
    auto dataset = std::make_unique<TDicomDataset>();
    dataset->SetOnReadAttribute([this](TDicomDataset &, TDicomAttribute &element, std::int64_t position) {
        // The handler is looked up at each call, so it may be set or changed after the dataset was
        // made.
        if (OnReadAttribute)
            OnReadAttribute(*this, element, position);
    });
    dataset->Attributes().SetBufferLength(BufferLength);
    return dataset;
}

TDicomDataset &TDicomDatasets::LoadFromFile(const QString &fileName, bool keepStream, bool loadFrameInThread)
{
    auto dataset = NewDataset();
    // The frame handlers have to be in place before the load, which may already call them.
    dataset->SetOnLoadFrame([this](TDicomAttribute &element) {
        if (OnLoadFrame)
            OnLoadFrame(element);
    });
    dataset->SetOnLoadFrameFinish([this](TDicomAttribute &element) {
        if (OnLoadFrameFinish)
            OnLoadFrameFinish(element);
    });
    // The dataset joins the list only after loading; if this throws, the list stays as it was.
    dataset->LoadFromFile(fileName, keepStream, loadFrameInThread);
    return Add(std::move(dataset));
}

TDicomDataset &TDicomDatasets::LoadFromStream(TByteStream &stream, bool keepStream)
{
    auto dataset = NewDataset();
    dataset->LoadFromStream(stream, keepStream);
    return Add(std::move(dataset));
}

TDicomDataset &TDicomDatasets::Add(std::unique_ptr<TDicomDataset> dataset)
{
    const int index = static_cast<int>(FDatasetList.size());
    // Set before Insert, so that an OnAddDataset handler already sees the index. DoAfterLoad runs
    // only when that handler has returned.
    dataset->CustomImageIndex = index;
    TDicomDataset &added = Insert(index, std::move(dataset));
    added.Attributes().DoAfterLoad();
    return added;
}

TDicomDataset &TDicomDatasets::Insert(int index, std::unique_ptr<TDicomDataset> dataset)
{
    // The reference outlives the move below, because only the pointer changes hands and the
    // dataset stays where it is in memory.
    TDicomDataset &added = *dataset;
    if (added.Attributes().BufferLength() != BufferLength)
        added.Attributes().SetBufferLength(BufferLength);
    // An index outside the list is brought to its nearest end: in a list of three, -1 inserts at
    // the front and 99 at the end.
    FDatasetList.insert(FDatasetList.begin() + std::clamp<std::ptrdiff_t>(index, 0, std::ssize(FDatasetList)),
                        std::move(dataset));
    // New images start with dlmStartPoint, so only another position has to be passed on.
    if (TDicomImage *image = FLabelPosition != dlmStartPoint ? added.Attributes().ImageData() : nullptr)
        image->DrawObjects().SetLabelPosition(FLabelPosition);
    DoDatasetChange();
    BuildSeriesList();
    if (FAutoShowReffrenceLine)
        AddTopoDataset(added, true);
    if (OnAddDataset)
        OnAddDataset(*this, added);
    return added;
}

// Nothing may go on pointing at an object that leaves.
std::unique_ptr<TDicomDataset> TDicomDatasets::TakeOut(std::size_t index)
{
    // This neither reports the change nor rebuilds the series. The callers do both once, after
    // their last removal.
    const auto place = FDatasetList.begin() + static_cast<std::ptrdiff_t>(index);
    std::unique_ptr<TDicomDataset> dataset = std::move(*place);
    FDatasetList.erase(place);
    std::erase(FSeriesList, dataset.get());
    std::erase(FTopoDicomDatasets, &dataset->Attributes());
    return dataset;
}

// Looks for the object itself, not for an equal one, and gives null if it is not in the list. The
// caller becomes the owner; ignoring the result destroys the dataset.
std::unique_ptr<TDicomDataset> TDicomDatasets::Remove(const TDicomDataset &dataset)
{
    const auto found = std::ranges::find(FDatasetList, &dataset, &std::unique_ptr<TDicomDataset>::get);
    if (found == FDatasetList.end())
        return nullptr;
    auto removed = TakeOut(static_cast<std::size_t>(found - FDatasetList.begin()));
    DoDatasetChange();
    BuildSeriesList();
    return removed;
}

void TDicomDatasets::Remove(const TDicomAttributes &attributes)
{
    for (const auto &dataset : FDatasetList) {
        if (&dataset->Attributes() == &attributes) {
            // The loop must end here, since the removal invalidates its iterators. The result is
            // dropped, so the dataset is destroyed and attributes refers to nothing afterwards.
            Remove(*dataset);
            return;
        }
    }
}

void TDicomDatasets::RemoveDataset(int index)
{
    // The index counts shown objects, as in GetCount and GetItemByIndex.
    if (index >= 0 && index < GetCount())
        Remove(*GetItemByIndex(index));
}

std::string TDicomDatasets::DeleteSelectedImages()
{
    std::string uids;
    // Going backwards, an erased entry shifts only those already visited. The dataset taken out
    // lives until the end of the statement, long enough to read its UID.
    for (std::size_t i = FDatasetList.size(); i-- > 0;)
        if (FDatasetList[i]->Attributes().MultiSelected(1))
            uids += TakeOut(i)->ImageUID() + "\r\n";
    DoDatasetChange();
    BuildSeriesList();
    return uids;
}

void TDicomDatasets::Clear()
{
    if (FDatasetList.empty())
        return;
    // The lists that only point go first, so that they never hold pointers to destroyed objects.
    FTopoDicomDatasets.clear();
    FSeriesList.clear();
    FDatasetList.clear();
    // Forgetting the modality makes the next first object report its own again, even if it is the
    // same.
    FModility.clear();
    DoDatasetChange();
}

void TDicomDatasets::SwapDataDataset(int from, int to)
{
    const int count = static_cast<int>(FDatasetList.size());
    if (from < 0 || to < 0 || (from >= count && to >= count))
        return;
    // A source beyond the list trades places with the target: in a list of four, 9 to 1 becomes 1
    // to 9, which moves object 1 to the end.
    if (from >= count)
        std::swap(from, to);
    const auto begin = FDatasetList.begin();
    to = std::min(to, count - 1);
    // The objects between move up by one to close the gap: A B C D with 0 to 2 gives B C A D, and
    // 3 to 1 gives A D B C.
    if (from < to)
        std::rotate(begin + from, begin + from + 1, begin + to + 1);
    else
        std::rotate(begin + to, begin + from, begin + from + 1);
}

std::vector<TDicomDataset *> TDicomDatasets::Shown() const
{
    // Built anew at each call; the pointers hold only until an object leaves the list.
    std::vector<TDicomDataset *> shown;
    for (const auto &dataset : FDatasetList)
        if (!FOnlyViewMultiSelected2 || dataset->Attributes().MultiSelected2())
            shown.push_back(dataset.get());
    return shown;
}

int TDicomDatasets::GetCount() const
{
    return static_cast<int>(FOnlyViewMultiSelected2 ? Shown().size() : FDatasetList.size());
}

TDicomDataset *TDicomDatasets::GetItemByIndex(int index) const
{
    const auto at = [index](const auto &list) -> TDicomDataset * {
        // The &* turns both owning and plain pointers into plain ones, so the lambda serves both
        // lists.
        return index >= 0 && index < std::ssize(list) ? &*list[static_cast<std::size_t>(index)] : nullptr;
    };
    if (!FOnlyViewMultiSelected2)
        return at(FDatasetList);
    TDicomDataset *shown = at(Shown());
    // With the filter on, an index out of range gives the first object of the whole list, hidden
    // or not, and null only if the list is empty. Without the filter it gives null.
    return shown || FDatasetList.empty() ? shown : FDatasetList.front().get();
}

TDicomDataset *TDicomDatasets::GetItemByInstanceUID(std::string_view uid) const
{
    const auto found = std::ranges::find(FDatasetList, uid, &TDicomDataset::ImageUID);
    return found == FDatasetList.end() ? nullptr : found->get();
}

int TDicomDatasets::IndexOf(const TDicomDataset &dataset) const
{
    const auto shown = Shown();
    const auto found = std::ranges::find(shown, &dataset);
    return found == shown.end() ? -1 : static_cast<int>(found - shown.begin());
}

namespace {

template <class TTest>
TDicomAttributes *FindSelected(const std::vector<TDicomDataset *> &datasets, int index, TTest isSelected)
{
    for (TDicomDataset *dataset : datasets)
        if (isSelected(dataset->Attributes()) && index-- == 0)
            return &dataset->Attributes();
    return nullptr;
}

bool IsSelected(TDicomAttributes &attributes)
{
    return attributes.MultiSelected(1);
}

bool IsSelectedForPrint(TDicomAttributes &attributes)
{
    return attributes.MultiSelected2();
}

template <class TTest>
int CountSelected(const std::vector<TDicomDataset *> &datasets, TTest isSelected)
{
    return static_cast<int>(std::ranges::count_if(
        datasets, [&](TDicomDataset *dataset) { return isSelected(dataset->Attributes()); }));
}

} // namespace

TDicomAttributes *TDicomDatasets::GetSelected(int index) const
{
    return FindSelected(Shown(), index, IsSelected);
}

TDicomAttributes *TDicomDatasets::GetSelectedForPrint(int index) const
{
    return FindSelected(Shown(), index, IsSelectedForPrint);
}

int TDicomDatasets::GetSelectedCount() const
{
    return CountSelected(Shown(), IsSelected);
}

int TDicomDatasets::GetSelectedCountForPrint() const
{
    return CountSelected(Shown(), IsSelectedForPrint);
}

void TDicomDatasets::DoDatasetChange()
{
    // The modality is judged only when there is exactly one object, so adding more of another kind
    // does not report a change. It is stored before the call, so a handler that comes back here
    // does not set it off again.
    if (FDatasetList.size() == 1) {
        const std::string modality = FDatasetList.front()->Modality();
        if (modality != FModility) {
            FModility = modality;
            if (OnModilityChange)
                OnModilityChange(*this, modality);
        }
    }
    if (OnDatasetChange)
        OnDatasetChange(*this);
}

void TDicomDatasets::ResetModify()
{
    // While the filter is on, hidden objects are left alone, here and in the two methods that
    // follow.
    for (TDicomDataset *dataset : Shown())
        dataset->UserModify = true;
}

void TDicomDatasets::ResaveToStream()
{
    for (TDicomDataset *dataset : Shown())
        dataset->ResaveToStream();
}

void TDicomDatasets::ResetDataToStream()
{
    for (TDicomDataset *dataset : Shown())
        dataset->ResetDataToStream();
}

void TDicomDatasets::SaveAsRawFile(std::string_view seriesUID, const QString &prefix)
{
    int number = 0;
    for (TDicomDataset *dataset : Shown())
        if (dataset->SeriesUID() == seriesUID)
            dataset->SaveAsRawFile(prefix + "." + QString::number(++number));
}

void TDicomDatasets::SetPresentationSates(const TDicomDatasets &states)
{
    const auto isFor = [](const TDicomAttributes &state, const std::string &uid) {
        // A state belongs to an image if one of its window items names that image; a state without
        // such items matches none.
        for (int i = 0; const TDicomAttributes *window = ItemOf(state, 0x0028, 0x3110, i); ++i)
            if (NamesImage(*window, uid))
                return true;
        return false;
    };
    const std::vector<TDicomDataset *> all = states.Shown();
    for (TDicomDataset *dataset : Shown()) {
        TDicomImage *image = dataset->Attributes().ImageData();
        const auto state = std::ranges::find_if(all, [&](const TDicomDataset *candidate) {
            // Without an image no state matches, which is why image can be used below unchecked.
            // If several states name the image, the first one counts.
            return image && isFor(candidate->Attributes(), dataset->ImageUID());
        });
        if (state != all.end())
            image->SetPresentationSate((*state)->Attributes());
    }
}

void TDicomDatasets::SetLabelPosition(TDicomDrawObjectLabelPosition value)
{
    // Kept for objects that Insert adds later; the loop serves those already here, hidden ones
    // included.
    FLabelPosition = value;
    for (const auto &dataset : FDatasetList)
        if (TDicomImage *image = dataset->Attributes().ImageData())
            image->DrawObjects().SetLabelPosition(value);
}

void TDicomDatasets::SetOnlyViewMultiSelected2(bool value)
{
    for (const auto &dataset : FDatasetList)
        if (TDicomImage *image = dataset->Attributes().ImageData())
            image->OnlyViewMultiSelected2 = value;
    // The flag changes before the rebuild, so that the series list is made under the new setting.
    FOnlyViewMultiSelected2 = value;
    BuildSeriesList();
}
