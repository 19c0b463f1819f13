#pragma once

#include "image_model/image/isobr.h"

class TldbProtocolImages;
class TSeriesList;

// A loaded study: its record, and the local database that holds its images.
class TProtocolItem {
public:
    TProtocolItem(const TImagesProtocolData2 &data, int serialNumber);
    TProtocolItem(const TImagesProtocolID &id, int serialNumber);
    TProtocolItem(const TProtocolLoadDB_ID &id, const TLoadImageProtocolData &data);
    ~TProtocolItem();

    TImagesProtocolData2 &ProtocolData() { return FProtocolData; }
    const QString &StudyUID() const { return FProtocolData.StudyUID; }
    int SerialNumber() const { return FSerialNumber; }
    QString GetProtocolIDStr() const; // "type.card.study"
    TldbProtocolImages &LocalDB() { return *FLocalDBProtocol; }
    std::shared_ptr<TPixelStore> PixelsTempStore(); // where changed pixels of its images go

private:
    TImagesProtocolData2 FProtocolData;
    int FSerialNumber = 0;
    std::unique_ptr<TldbProtocolImages> FLocalDBProtocol;
};

// A series: it leaves its list when the last image lets go of it.
class TSeriesItem : public std::enable_shared_from_this<TSeriesItem> {
public:
    TSeriesItem(const TSeriesData &data, const IProtocolItem &protocol, TSeriesList *owner, int id);

    TSeriesData &SeriesData() { return FSeriesData; }
    const IProtocolItem &Protocol() const { return FProtocol; }
    int SeriesID() const { return FSeriesID; }
    void SetSeriesID(int value) { FSeriesID = value; }
    TSeriesList *Owner() const { return FOwner; }
    void SetOwner(TSeriesList *value) { FOwner = value; }
    int IsobrCount() const { return FIsobrCount; }
    void IncIsobrCount();
    void DecIsobrCount();

private:
    IProtocolItem FProtocol;
    TSeriesData FSeriesData;
    int FSeriesID = 0;
    std::atomic<int> FIsobrCount = 0;
    std::atomic<TSeriesList *> FOwner = nullptr;
};
