#pragma once

#include "image_model/image/study_item.h"

#include <functional>
#include <mutex>
#include <vector>

// A set of images handed from one component to another. Callers that share it
// between threads hold Lock while they walk it.
class TIsobrItemList {
public:
    virtual ~TIsobrItemList() = default;
    int Count() const { return static_cast<int>(FList.size()); }
    const IIsobr &Items(int index) const { return FList[index]; }
    int Add(const IIsobr &item);
    void Insert(int index, const IIsobr &item);
    void Delete(int index);
    virtual void Clear();
    void Lock() const { FMutex.lock(); }
    void UnLock() const { FMutex.unlock(); }

protected:
    std::vector<IIsobr> FList;
    mutable std::recursive_mutex FMutex;
};

// The series of the loaded images, in series order.
class TSeriesList {
public:
    int Count() const;
    ISeriesItem GetSeriesItem(int index) const;
    void DeleteSeries(TSeriesItem *series);

private:
    friend class TIsobrList;
    std::vector<ISeriesItem> FList;
    int FSeriesNextID = 0;
    mutable std::recursive_mutex FMutex;
};

// Orders two images as a viewer shows them: study, still before cine, mammography
// view, series, phase or date, image number.
int CompareImages(const IIsobr &a, const IIsobr &b);

// The loaded images of one viewer in that order, with their studies and series.
// Loader threads add while the main thread reads.
class TIsobrList : public TIsobrItemList {
public:
    TIsobrList();
    ~TIsobrList() override;
    void Clear() override;
    void ClearLocalDatabase();

    // The index at which the image stands; -1 when it is refused.
    int AddNewIsobr(const IIsobr &item, bool mgImagesProcess, int numberPhase);
    void AddIsobrList(const TIsobrItemList &list);
    IProtocolItem FindAddProtocol(const TImagesProtocolData2 &data, int serialNumber);
    IProtocolItem FindAddProtocol(const IProtocolItem &protocol);
    IProtocolItem FindAddProtocol(const TProtocolLoadDB_ID &id, const TLoadImageProtocolData &data);
    IProtocolItem FindAddProtocolStudyUID(const TImagesProtocolData2 &data);
    IProtocolItem ProtocolCurr() const;
    QString PatientNameCurr() const;
    int ProtocolCount() const;
    IProtocolItem GetProtocolItem(int index) const;
    TSeriesList &SeriesList() { return FSeriesList; }
    bool FindSerijID(int seriesID, int &index) const;
    bool FindImage(const TIsobrDBID &id) const;
    IIsobr FindIsobrForInstanceUID(const IIsobr &view);
    void DeleteIsobr(const IIsobr &item);
    void DeleteIsobrInd(int index);
    int LastNumberSerii() const;
    int LastNumberIsobr() const;
    int LastNumberKino() const;

private:
    TSeriesList FSeriesList;
};
