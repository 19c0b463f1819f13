#pragma once

#include "image_model/study/series_list.h"

#include <unordered_map>

// A set of images handed from one component to another. Callers that share it
// between threads hold Lock while they walk it.
class TIsobrItemList {
public:
    virtual ~TIsobrItemList() = default;
    int Count() const { return static_cast<int>(FList.size()); }
    const IIsobr &Items(int index) const { return FList[index]; }
    std::vector<IIsobr> Images() const; // a copy, while other threads may add
    int Add(const IIsobr &item);
    void Insert(int index, const IIsobr &item) { FList.insert(FList.begin() + index, item); }
    void SetItem(int index, const IIsobr &item) { FList[index] = item; }
    void Delete(int index) { FList.erase(FList.begin() + index); }
    virtual void Clear();
    void Lock() const { FMutex.lock(); }
    void UnLock() const { FMutex.unlock(); }
    [[nodiscard]] std::unique_lock<std::recursive_mutex> Locked() const { return std::unique_lock(FMutex); }

protected:
    std::vector<IIsobr> FList;
    mutable std::recursive_mutex FMutex;
};

// Orders two images as a viewer shows them: study, still before cine, mammography
// view, series, image number. See TSeriesKey on how to use it.
int CompareImages(const IIsobr &a, const IIsobr &b);

// The loaded images of one viewer in that order, with their studies and series.
// Loader threads add while the main thread reads.
class TIsobrList : public TIsobrItemList {
public:
    TIsobrList();
    ~TIsobrList() override;
    void Clear() override;
    void ClearLocalDatabase(); // and the studies' files

    // The index at which the image stands; -1 when it is refused.
    int AddNewIsobr(const IIsobr &item, bool mgImagesProcess, int numberPhase);
    // It moves to its new place, with other series if need be.
    void RenumberIsobr(const IIsobr &item, int numberSerii, int numberIsobr);
    // The header follows the numbers. Under the UID of the series that shows the image: elsewhere
    // it would fall apart.
    void UpdateHeaderNumbers(const IIsobr &item) const;
    void AddIsobrList(const TIsobrItemList &list);
    void AddNewSeries(); // images made from now on belong to the next series
    IProtocolItem FindAddProtocol(const TImagesProtocolData2 &data, int serialNumber);
    IProtocolItem FindAddProtocol(const TImagesProtocolID &id, const TProtocolDataImageLoad &data,
                                  int serialNumber);
    IProtocolItem FindAddProtocol(const IProtocolItem &protocol);
    IProtocolItem FindAddProtocol(const TProtocolLoadDB_ID &id, const TLoadImageProtocolData &data);
    IProtocolItem FindAddProtocolStudyUID(const TImagesProtocolData2 &data);
    int GetMaxSerialNumberProtocol() const; // 0 without studies
    IProtocolItem ProtocolCurr() const;     // the first one, or null
    QString PatientNameCurr() const;
    int ProtocolCount() const;
    IProtocolItem GetProtocolItem(int index) const;
    TSeriesList &SeriesList() { return *FSeriesList; }
    bool FindSerijID(int seriesID, int &index) const { return FSeriesList->FindSerijID(seriesID, index); }
    bool FindImage(const TIsobrDBID &id) const;
    // The image that the view's header refers to, such as the scout of a slice.
    IIsobr FindIsobrForInstanceUID(const IIsobr &view);
    void DeleteIsobr(const IIsobr &item) { DeleteImages({item}); }
    void DeleteImages(const std::vector<IIsobr> &images);
    void DeleteIsobrInd(int index);
    void DeleteEmptyStudy(const IProtocolItem &study); // stays while it has images
    // The highest numbers in use, from which new images are numbered.
    int LastNumberSerii() const { return FLastNumberSerii; }
    int LastNumberIsobr() const { return FLastNumberIsobr; }
    int LastNumberKino() const { return FLastNumberKino; }

private:
    template <class TMatches, class TMake>
    IProtocolItem FindAddStudy(TMatches &&matches, TMake &&make);
    std::vector<IProtocolItem> TakeStudies();
    void ClearImages();
    int FileIsobr(const IIsobr &item, int mgIndex, int numberPhase);
    void CheckLastIsobrID(TIsobr &image);

    std::vector<IProtocolItem> FProtocolList; // by serial number
    mutable std::recursive_mutex FProtocolLock;
    const std::shared_ptr<TSeriesList> FSeriesList;
    std::unordered_map<QString, IIsobr> FImagesByUID; // that were asked for since the list changed
    std::atomic<int> FLastNumberIsobr = 0, FLastNumberSerii = 1, FLastNumberKino = 0;
    bool FLastIsobrIDChanged = false;
};
