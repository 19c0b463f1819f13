#pragma once

#include "dicom/new_uid.h"
#include "image_model/image/isobr.h"

class TldbProtocolImages;
class TPixelStore;
class TSeriesList;

// The study of images that came without any. It names nothing outside its window.
inline constexpr char NoStudyUID[] = "1.1.1";

// What a host tells of a study when it opens its images.
struct TProtocolDataImageLoad {
    int NumberKartImg = 0, NumberIsslImg = 0;
    TDateTime DateTimeImgUpdate = 0;
    QString NumberDiskImage;
    QString FIO;
    TDateTime DateRoshd = 0;
    QChar Pol;
    TDateTime DateTimeIssl = 0;
    TDiagnostProtocolType StudyType = 0;
    QString StudyTypeName;
    int StudyOtdelID = 0;
    QString Vrath, DomAdres, ArhNumber;
};

// A loaded study: its record, and the local database that holds its images.
class TProtocolItem {
public:
    TProtocolItem(const TImagesProtocolData2 &data, int serialNumber, std::uint64_t hostRow = 0);
    TProtocolItem(const TImagesProtocolID &id, int serialNumber);
    TProtocolItem(const TImagesProtocolID &id, const TProtocolDataImageLoad &data, int serialNumber);
    TProtocolItem(const TProtocolLoadDB_ID &id, const TLoadImageProtocolData &data);
    ~TProtocolItem();

    TImagesProtocolData2 &ProtocolData() { return FProtocolData; }
    const QString &StudyUID() const { return FProtocolData.StudyUID; }
    // For objects made here of a study that no database numbers.
    std::string MadeStudyUID() const;
    // Raises unless the host's own database has the study: its numbers would mean another patient.
    void CheckIsOfHost(const char *refused) const;
    int SerialNumber() const { return FSerialNumber; }
    QString GetProtocolIDStr() const; // "type.card.study"
    TldbProtocolImages &LocalDB() { return *FLocalDBProtocol; }
    std::shared_ptr<TPixelStore> PixelsTempStore(); // where changed pixels of its images go

private:
    TImagesProtocolData2 FProtocolData;
    int FSerialNumber = 0;
    const std::string FNewStudyUID = NewUID();
    std::unique_ptr<TldbProtocolImages> FLocalDBProtocol;
};

// The same numbers in another database of the host are another patient's: its own number stands before.
std::string CardName(const TImagesProtocolData2 &study, int card);

// The patient's name as people may see it; empty without a study.
QString ShownPatientName(const IProtocolItem &study);
QString ShownPatientName(const QString &name, bool isAnonymous = PatientAnonymization);

// A series: it leaves its list when the last image lets go of it.
class TSeriesItem {
public:
    TSeriesItem(const TSeriesData &data, const IProtocolItem &protocol, std::weak_ptr<TSeriesList> owner,
                int id);

    TSeriesData &SeriesData() { return FSeriesData; }
    const IProtocolItem &Protocol() const { return FProtocol; }
    int SeriesID() const { return FSeriesID; }
    void SetSeriesID(int value) { FSeriesID = value; }
    std::shared_ptr<TSeriesList> Owner() const { return FOwner.load().lock(); }
    void SetOwner(std::weak_ptr<TSeriesList> value) { FOwner = std::move(value); }
    int IsobrCount() const { return FIsobrCount; }
    void IncIsobrCount() { ++FIsobrCount; }
    void DecIsobrCount();

private:
    const IProtocolItem FProtocol;
    TSeriesData FSeriesData;
    std::atomic<int> FSeriesID = 0;
    std::atomic<int> FIsobrCount = 0; // images of one series change it from several threads
    std::atomic<std::weak_ptr<TSeriesList>> FOwner;
};
