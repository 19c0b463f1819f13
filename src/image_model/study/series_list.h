#pragma once

#include "image_model/study/study_item.h"

#include <mutex>
#include <vector>

// What puts a series in its place. Two series of one number go by phase when they are
// one series in truth, else by date: that makes no strict order, so lists sorted by it
// are searched with BinarySearchList and never sorted by the library.
struct TSeriesKey {
    int StudyNumber = 0;
    bool IsKino = false;
    int MGIndex = 0, NumberSerii = 0;
    QString SeriesUID;
    std::uint16_t NumberPhase = 0;
    TDateTime DateTime = 0;

    int Compare(const TSeriesKey &other) const;
};

// The series of the loaded images, in series order.
class TSeriesList : public std::enable_shared_from_this<TSeriesList> {
public:
    int Count() const;
    ISeriesItem GetSeriesItem(int index) const;
    bool FindSerijID(int seriesID, int &index) const; // the last one with that ID; -1 when none
    // The series of the study with that key, or null.
    ISeriesItem FindSeries(const IProtocolItem &study, const TSeriesData &data) const;
    // The image's own series comes into the list; an image without one gets that of the data.
    void AddImage(TIsobr &image, const IProtocolItem &study, const TSeriesData &data);
    // Unless an image has taken it meanwhile.
    void DeleteSeries(const TSeriesItem &series);
    void Clear();

private:
    ISeriesItem FindAddSeries(const IProtocolItem &study, const TSeriesData &data);
    void Insert(const ISeriesItem &series);

    std::vector<ISeriesItem> FList;
    int FSeriesNextID = 0; // never used twice
    mutable std::recursive_mutex FMutex;
};
