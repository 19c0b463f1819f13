/*
 * TIsobrList keeps the loaded images sorted by study, series, image number and time. A new image
 * passes a size check, its study is registered, and FileIsobr then gives it a series, finds its
 * place by binary search and raises the last used numbers. The sort keys are read from the images
 * themselves, so an image has to leave the list before its numbers change. FMutex guards the
 * images and the remembered UID lookups; studies and series have locks of their own.
 */
#include "image_model/study/isobr_list.h"

#include "archive/local_images.h"
#include "dicom/dataset.h"
#include "image_model/study/mammography.h"
#include "platform/binary_search.h"

#include <algorithm>
#include <stdexcept>
#include <unordered_set>

namespace {

struct TImageKey {
    TSeriesKey Series;
    int NumberIsobr;
    TDateTime DateTime;
};

TImageKey KeyOf(const IIsobr &image)
{
    const TIsobrDataID &id = image->DataID();
    const IProtocolItem study = image->Protocol();
    return {{study ? study->SerialNumber() : 0, image->IsKino(), id.MGIndex, id.NumberSerii,
             image->SeriesUID(), static_cast<std::uint16_t>(id.NumberPhase), id.DateTime},
            id.NumberIsobr,
            id.DateTime};
}

int Compare(const TImageKey &a, const TImageKey &b)
{
    if (const int order = a.Series.Compare(b.Series))
        return order;
    if (a.NumberIsobr != b.NumberIsobr)
        return a.NumberIsobr < b.NumberIsobr ? -1 : 1;
    return (a.DateTime > b.DateTime) - (a.DateTime < b.DateTime);
}

// Some devices add pictures of a pixel or two to a series.
bool IsShown(const TIsobr &image)
{
    switch (image.DicomImageDataType()) {
    case ditOther:
        return false;
    case ditImage:
    case ditStructuredReportWithImage:
        return image.Width() > 2 && image.Height() > 2;
    default:
        return true;
    }
}

// The view and phase come as arguments because the image itself gets them only after its series
// has been found.
TSeriesData SeriesDataOf(TIsobr &image, int mgIndex, int numberPhase)
{
    const TIsobrDataID &id = image.DataID();
    return {image.SeriesUID(), id.NumberSerii, static_cast<std::uint16_t>(numberPhase),
            mgIndex,           image.IsKino(), image.DicomHeaderData().SeriesDescript,
            id.DateTime};
}

void Raise(std::atomic<int> &number, int value, bool &changed)
{
    if (number >= value)
        return;
    number = value;
    changed = true;
}

} // namespace

int CompareImages(const IIsobr &a, const IIsobr &b)
{
    return Compare(KeyOf(a), KeyOf(b));
}

std::vector<IIsobr> TIsobrItemList::Images() const
{
    const std::scoped_lock lock(FMutex);
    return FList;
}

int TIsobrItemList::Add(const IIsobr &item)
{
    FList.push_back(item);
    return Count() - 1;
}

void TIsobrItemList::Clear()
{
    std::vector<IIsobr> dropped; // let go after the lock: a study closes its files with its last image
    const std::scoped_lock lock(FMutex);
    dropped.swap(FList);
}

// The series list hands out weak pointers to itself, so a shared pointer has to own it.
TIsobrList::TIsobrList() : FSeriesList(std::make_shared<TSeriesList>()) {}

TIsobrList::~TIsobrList()
{
    TIsobrList::Clear();
}

void TIsobrList::ClearImages()
{
    // Images that were looked up by UID are let go at the end of the method, after the lock and
    // after both lists are empty.
    std::unordered_map<QString, IIsobr> dropped;
    {
        const std::scoped_lock lock(FMutex);
        dropped.swap(FImagesByUID);
        FLastNumberIsobr = FLastNumberKino = 0;
        FLastNumberSerii = 1;
        FLastIsobrIDChanged = false;
    }
    TIsobrItemList::Clear();
    FSeriesList->Clear();
}

void TIsobrList::Clear()
{
    ClearImages();
    TakeStudies();
}

void TIsobrList::ClearLocalDatabase()
{
    ClearImages();
    for (const IProtocolItem &study : TakeStudies())
        study->LocalDB().ClearDatabase();
}

int TIsobrList::AddNewIsobr(const IIsobr &item, bool mgImagesProcess, int numberPhase)
{
    if (!IsShown(*item))
        return -1;
    const IProtocolItem study = item->Protocol();
    if (!study)
        throw std::runtime_error("Ошибка вставки нового изображения (TIsobrList.AddNewIsobr).\r\n"
                                 " Поле \"Protocol\" не заполнено.");
    FindAddProtocol(study);
    // With false only the place among the views is taken: the pixels are not turned or mirrored
    // here.
    return FileIsobr(item, mgImagesProcess ? MGImageProcessing(*item, false) : 0, numberPhase);
}

void TIsobrList::RenumberIsobr(const IIsobr &item, int numberSerii, int numberIsobr)
{
    const IIsobr image = item; // the argument may be an entry of this list
    {
        const std::scoped_lock lock(FMutex);
        // It goes out first: its numbers are its sort key, and changed in place they would leave
        // the list out of order for the binary searches.
        std::erase(FList, image);
    }
    // AddImage keeps a series that an image already has, so without this the image would stay in
    // its old one.
    image->SetSeries(nullptr);
    TIsobrDataID id = image->DataID();
    id.NumberSerii = numberSerii;
    id.NumberIsobr = numberIsobr;
    image->SetDataID(id);
    UpdateHeaderNumbers(image);
    FileIsobr(image, id.MGIndex, id.NumberPhase);
    // FileIsobr clears the flag, so it can be set only afterwards.
    image->SetModified(true);
}

void TIsobrList::UpdateHeaderNumbers(const IIsobr &item) const
{
    item->UpdateDicomSeriesNumbers();
    TDicomDataset *const header = item->DicomDataset();
    if (!header)
        return;
    const TSeriesKey series = KeyOf(item).Series;
    const auto orderOf = [&series](const IIsobr &image) { return KeyOf(image).Series.Compare(series); };
    // Only another image with a header, in the same series, will do. The key takes its UID from
    // the image, while the UID copied below is the one in that image's dataset.
    const auto tells = [&](const IIsobr &image) {
        return image != item && image->DicomDataset() && orderOf(image) == 0;
    };
    const std::scoped_lock lock(FMutex);
    // Thousands can be renumbered at once: only where the order misleads all are looked through.
    int index = 0;
    auto other = FList.end();
    if (BinarySearchList(FList, orderOf, index) && tells(FList[index]))
        other = FList.begin() + index;
    else
        other = std::ranges::find_if(FList, tells);
    if (other != FList.end())
        header->SetSeriesUID((*other)->DicomDataset()->SeriesUID());
}

int TIsobrList::FileIsobr(const IIsobr &item, int mgIndex, int numberPhase)
{
    FSeriesList->AddImage(*item, item->Protocol(), SeriesDataOf(*item, mgIndex, numberPhase));
    item->SetModified(false);
    item->SetMGIndex(mgIndex);
    item->SetNumberPhase(numberPhase);

    // Only now does the image carry its view and phase, which the key reads; a key made earlier
    // could give the wrong place.
    const TImageKey key = KeyOf(item);
    const std::scoped_lock lock(FMutex);
    int index = 0;
    // On a match the index is that of an equal image, and the new one goes behind it.
    if (BinarySearchList(
            FList, [&key](const IIsobr &image) { return Compare(KeyOf(image), key); }, index))
        ++index;
    Insert(index, item);
    CheckLastIsobrID(*item);
    // Misses are remembered as well, and this image may be the one that was asked for.
    FImagesByUID.clear();
    return index;
}

void TIsobrList::AddIsobrList(const TIsobrItemList &list)
{
    const auto lock = list.Locked();
    for (int i = 0; i < list.Count(); ++i)
        AddNewIsobr(list.Items(i), false, 0);
}

void TIsobrList::CheckLastIsobrID(TIsobr &image)
{
    const TIsobrDataID &id = image.DataID();
    if (image.IsKino()) {
        FLastNumberKino = std::max<int>(FLastNumberKino, id.NumberSerii);
        return;
    }
    // A higher series starts the image numbers afresh: after series 3 with image 5, image 2 of
    // series 4 gives 4 and 2, not 4 and 5.
    if (FLastNumberSerii < id.NumberSerii)
        FLastNumberIsobr = 0;
    Raise(FLastNumberSerii, id.NumberSerii, FLastIsobrIDChanged);
    Raise(FLastNumberIsobr, id.NumberIsobr, FLastIsobrIDChanged);
}

void TIsobrList::AddNewSeries()
{
    const std::scoped_lock lock(FMutex);
    // No number was raised since the last step, so the current series is still unused, and a
    // repeated call does not skip a number.
    if (!FLastIsobrIDChanged)
        return;
    ++FLastNumberSerii;
    FLastNumberIsobr = 0;
    FLastIsobrIDChanged = false;
}

bool TIsobrList::FindImage(const TIsobrDBID &id) const
{
    const std::scoped_lock lock(FMutex);
    return std::ranges::any_of(FList, [&id](const IIsobr &image) { return image->IsobrDBID() == id; });
}

// Views ask at every paint, so the answers are kept until an image comes or goes.
IIsobr TIsobrList::FindIsobrForInstanceUID(const IIsobr &view)
{
    const QString uid = view->DicomHeaderData().RefSOPInstanceUID;
    if (uid.isEmpty())
        return {};
    const std::scoped_lock lock(FMutex);
    // The entry stays empty when nothing is found, so a miss costs only one search, too.
    const auto [known, isNew] = FImagesByUID.try_emplace(uid);
    if (isNew) {
        auto found =
            std::ranges::find(FList, uid, [](const IIsobr &image) { return image->SOPInstanceUID(); });
        if (found == FList.end()) // turned before it was saved, it shows the same place
            found = std::ranges::find(FList, uid, [](const IIsobr &image) { return image->OriginalUID(); });
        if (found != FList.end())
            known->second = *found;
    }
    return known->second;
}

void TIsobrList::DeleteImages(const std::vector<IIsobr> &images)
{
    const std::unordered_set<IIsobr> deleted(images.begin(), images.end());
    {
        const std::scoped_lock lock(FMutex);
        FImagesByUID.clear();
        std::erase_if(FList, [&](const IIsobr &image) { return deleted.contains(image); });
        for (const IIsobr &image : FList)
            if (deleted.contains(image->RefImage()))
                image->SetRefImage(nullptr);
    }
    for (const IIsobr &image : images) // others may hold it, and it would keep an empty series in the list
        image->SetSeries(nullptr);
}

void TIsobrList::DeleteIsobrInd(int index)
{
    const std::scoped_lock lock(FMutex);
    // The lock is recursive, so DeleteImages can take it again. DeleteIsobr first copies the image
    // into a vector, so the reference into FList may become invalid with the erase.
    DeleteIsobr(FList[index]);
}
