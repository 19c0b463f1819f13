/*
 * Divides the list of datasets into series and sorts it. BuildSeriesList puts a dataset into
 * FSeriesList where the series changes, and the lookups by series index search there. FDatasetList
 * owns the datasets, while FSeriesList holds plain pointers. Sorting moves the owners but not the
 * datasets: the pointers stay valid, yet keep the earlier order until BuildSeriesList runs again.
 */
#include "dicom/object_list/datasets.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

// The objects of one series stand together; where the series changes, the next begins.

void TDicomDatasets::BuildSeriesList()
{
    FSeriesList.clear();
    std::string lastUID;
    int lastNumber = 0;
    for (TDicomDataset *dataset : Shown()) {
        const std::string uid = dataset->SeriesUID();
        const int number = dataset->SeriesNumber();
        // Without a UID the series number decides, compared with the last dataset that had no UID
        // either: numbers 3, 3, 4 give two entries.
        if (uid.empty() ? number != lastNumber : uid != lastUID)
            FSeriesList.push_back(dataset);
        if (uid.empty())
            lastNumber = number;
        else
            lastUID = uid;
    }
}

TDicomDataset *TDicomDatasets::GerSeries(int index) const
{
    // Null for an index out of range, which lets GetCurrentSeriesStart pass on the -1 of
    // GetCurrentSeriesIndex unchecked.
    return index >= 0 && index < GetSeriesCount() ? FSeriesList[static_cast<std::size_t>(index)] : nullptr;
}

int TDicomDatasets::GetSeriesImageCount(const TDicomDataset &dataset) const
{
    // Counts in the whole FDatasetList, where BuildSeriesList goes by Shown().
    return static_cast<int>(std::ranges::count(FDatasetList, dataset.SeriesUID(), &TDicomDataset::SeriesUID));
}

int TDicomDatasets::GetCurrentSeriesIndex(const TDicomDataset &dataset) const
{
    const auto found = std::ranges::find(FSeriesList, dataset.SeriesUID(), &TDicomDataset::SeriesUID);
    return found == FSeriesList.end() ? -1 : static_cast<int>(found - FSeriesList.begin());
}

int TDicomDatasets::GetCurrentSeriesStart(const TDicomDataset &dataset) const
{
    const TDicomDataset *first = GerSeries(GetCurrentSeriesIndex(dataset));
    return first ? IndexOf(*first) : -1;
}

int TDicomDatasets::GetSeriesStart(std::string_view seriesUID) const
{
    const auto found = std::ranges::find(FDatasetList, seriesUID, &TDicomDataset::SeriesUID);
    return found == FDatasetList.end() ? -1 : IndexOf(**found);
}

int TDicomDatasets::GetSeriesEnd(std::string_view seriesUID) const
{
    // From the back, so the first match is the last dataset of the series; the result is
    // inclusive.
    for (auto at = FDatasetList.rbegin(); at != FDatasetList.rend(); ++at)
        if ((*at)->SeriesUID() == seriesUID)
            return IndexOf(**at);
    return -1;
}

namespace {

// Values that are missing come last: a comparison that called them equal to every other
// would be no order.
constexpr double Missing = std::numeric_limits<double>::infinity();

double ValueOf(const TDicomDataset &dataset, std::uint16_t group, std::uint16_t element)
{
    const TDicomAttribute *item = dataset.Attributes().GetItem(group, element);
    if (!item || item->GetCount() == 0)
        return Missing;
    const bool isDate = item->DataType() == ddtDatetime || item->DataType() == ddtTime;
    const double value = isDate ? item->GetAsDatetime() : item->GetAsFloat();
    return std::isnan(value) ? Missing : value;
}

using TSortKey = std::tuple<std::string, int, std::vector<double>, std::string>;

// Keys compare from left to right: study, series number, values, then text. A later part counts
// where all before it are equal, so each mode sorts within a series number of a study.
TSortKey SortKeyOf(const TDicomDataset &dataset, TDicomDatasetSortBy mode)
{
    std::vector<double> values;
    std::string text;
    switch (mode) {
    case dsbSliceLocation:
        values = {ValueOf(dataset, 0x0020, 0x1041)};
        break;
    case dsbReverseSliceLocation: {
        const double location = ValueOf(dataset, 0x0020, 0x1041);
        // Negated, 40 comes before 12.5, as -40 is less. Infinity is kept as it is, or missing
        // locations would come first.
        values = {location == Missing ? Missing : -location};
        break;
    }
    case dsbAcquisitionTime:
        values = {ValueOf(dataset, 0x0008, 0x0022), ValueOf(dataset, 0x0008, 0x0032),
                  ValueOf(dataset, 0x0008, 0x0033)};
        break;
    case dsbImageTime:
        values = {ValueOf(dataset, 0x0008, 0x0022), ValueOf(dataset, 0x0008, 0x0032)};
        break;
    default:
        values = {double{1} * dataset.ImageNumber(),
                  double{1} * dataset.Attributes().getInteger(0x0020, 0x0012)};
        // Datasets with equal numbers are told apart by UID; the other modes leave text empty and
        // rely on the stable sort.
        text = dataset.ImageUID();
    }
    return {dataset.StudyUID(), dataset.SeriesNumber(), std::move(values), std::move(text)};
}

} // namespace

void TDicomDatasets::SortDatasets(TDicomDatasetSortBy mode)
{
    std::vector<std::pair<TSortKey, std::unique_ptr<TDicomDataset>>> keyed;
    for (auto &dataset : FDatasetList) {
        // Keys are made once for each dataset, not at each comparison, and before the move empties
        // dataset.
        TSortKey key = SortKeyOf(*dataset, mode);
        keyed.emplace_back(std::move(key), std::move(dataset));
    }
    std::ranges::stable_sort(keyed, {}, [](const auto &item) -> const TSortKey & { return item.first; });
    std::ranges::transform(keyed, FDatasetList.begin(), [](auto &item) { return std::move(item.second); });
}
