/*
 * Keeps the series of the loaded images in key order and gives each added image one. AddImage
 * leaves an image the series it has, filing that if the list lacks it, or else finds or makes one
 * by its key. FMutex guards the list; Insert does not take it, so its callers must hold it.
 */
#include "image_model/study/series_list.h"

#include "platform/binary_search.h"

#include <algorithm>
#include <tuple>

namespace {

TSeriesKey KeyOf(const IProtocolItem &study, const TSeriesData &data)
{
    return {study->SerialNumber(), data.IsKino,      data.MGIndex,      data.NumberSerii,
            data.SeriesUID,        data.NumberPhase, data.ImageDateTime};
}

TSeriesKey KeyOf(const ISeriesItem &series)
{
    return KeyOf(series->Protocol(), series->SeriesData());
}

} // namespace

int TSeriesKey::Compare(const TSeriesKey &other) const
{
    const auto numbers = std::tie(StudyNumber, IsKino, MGIndex, NumberSerii);
    const auto otherNumbers = std::tie(other.StudyNumber, other.IsKino, other.MGIndex, other.NumberSerii);
    if (numbers != otherNumbers)
        return numbers < otherNumbers ? -1 : 1;
    // Within one UID the time does not count, so the order is not transitive: with times 1 and 3
    // under one UID and phase, and time 2 under another UID, the first two are equal, yet the
    // third stands between them. A binary search can miss a series for that reason.
    const int uids = SeriesUID.compare(other.SeriesUID);
    if (uids == 0)
        return NumberPhase - other.NumberPhase;
    return DateTime == other.DateTime ? uids : DateTime < other.DateTime ? -1 : 1;
}

int TSeriesList::Count() const
{
    const std::scoped_lock lock(FMutex);
    return static_cast<int>(FList.size());
}

ISeriesItem TSeriesList::GetSeriesItem(int index) const
{
    const std::scoped_lock lock(FMutex);
    return FList[index];
}

bool TSeriesList::FindSerijID(int seriesID, int &index) const
{
    const std::scoped_lock lock(FMutex);
    // The search runs from the back. Without a match it ends at rend, and the index becomes -1.
    const auto found = std::find_if(FList.rbegin(), FList.rend(), [=](const ISeriesItem &series) {
        return series->SeriesID() == seriesID;
    });
    index = static_cast<int>(FList.rend() - found) - 1;
    return index >= 0;
}

// Under one lock, so that the series cannot leave the list before the image has it.
void TSeriesList::AddImage(TIsobr &image, const IProtocolItem &study, const TSeriesData &data)
{
    const std::scoped_lock lock(FMutex);
    const ISeriesItem own = image.Series();
    if (!own)
        image.SetSeries(FindAddSeries(study, data));
    else if (std::ranges::find(FList, own) == FList.end())
        Insert(own);
}

// Equal keys are the same series. The order alone could miss it, see TSeriesKey.
ISeriesItem TSeriesList::FindSeries(const IProtocolItem &study, const TSeriesData &data) const
{
    const std::scoped_lock lock(FMutex);
    const TSeriesKey key = KeyOf(study, data);
    for (const ISeriesItem &series : FList)
        if (KeyOf(series).Compare(key) == 0)
            return series;
    return nullptr;
}

ISeriesItem TSeriesList::FindAddSeries(const IProtocolItem &study, const TSeriesData &data)
{
    if (const ISeriesItem known = FindSeries(study, data))
        return known;
    const auto series = std::make_shared<TSeriesItem>(data, study, weak_from_this(), 0);
    Insert(series);
    return series;
}

void TSeriesList::Insert(const ISeriesItem &series)
{
    const TSeriesKey key = KeyOf(series);
    int index = 0;
    // A series with an equal key is no obstacle here: the new one goes behind it.
    if (BinarySearchList(
            FList, [&key](const ISeriesItem &item) { return KeyOf(item).Compare(key); }, index))
        ++index;
    FList.insert(FList.begin() + index, series);
    // The ID is new at each insertion, also for a series that had one before, and Clear does not
    // restart the counter.
    series->SetSeriesID(FSeriesNextID++);
    series->SetOwner(weak_from_this());
}

void TSeriesList::DeleteSeries(const TSeriesItem &series)
{
    ISeriesItem dropped; // let go after the lock, with all that only it still holds
    const std::scoped_lock lock(FMutex);
    // The series is compared by address. One that has already left the list, or still has images,
    // is left alone.
    const auto found = std::ranges::find(FList, &series, &ISeriesItem::get);
    if (found == FList.end() || series.IsobrCount() > 0)
        return;
    dropped = std::move(*found);
    FList.erase(found);
}

void TSeriesList::Clear()
{
    // Declared before the lock, so the series are let go only after it is released.
    std::vector<ISeriesItem> dropped;
    const std::scoped_lock lock(FMutex);
    dropped.swap(FList);
}
