/*
 * Gathers what is known of a study into one record and ties a series to the images that use it.
 * The StudyOf overloads bring the different forms of incoming data into a TImagesProtocolData2.
 * The constructors of TProtocolItem all end in the first one, which also makes the study's local
 * database from the same numbers. A series knows its list only weakly, and asks it for removal
 * once its last image lets go.
 */
#include "image_model/study/study_item.h"

#include "archive/local_images.h"
#include "archive/protocol_record.h"
#include "image_model/study/series_list.h"

namespace {

// Fills only the numbers that identify the study; the callers that know more add to the record.
TImagesProtocolData2 StudyOf(const TImagesProtocolID &id)
{
    TImagesProtocolData2 study;
    study.DatabaseID = id.DatabaseID;
    study.ProtocolType = id.ProtocolType;
    study.NumberKartProt = id.PatientCardID;
    study.NumberIsslProt = id.ProtocolID;
    return study;
}

// With what hosts and loaders tell under the same names.
template <class TData>
TImagesProtocolData2 StudyWith(const TImagesProtocolID &id, const TData &data)
{
    // Both kinds of data share these field names. The patient's fields are named differently, so
    // the overloads below copy them.
    TImagesProtocolData2 study = StudyOf(id);
    study.NumberKartImg = data.NumberKartImg;
    study.NumberIsslImg = data.NumberIsslImg;
    study.StudyType = data.StudyType;
    study.StudyTypeName = data.StudyTypeName;
    study.StudyOtdelID = data.StudyOtdelID;
    study.DateTimeIssl = data.DateTimeIssl;
    study.Vrath = data.Vrath;
    study.ArhNumber = data.ArhNumber;
    return study;
}

TImagesProtocolData2 StudyOf(const TImagesProtocolID &id, const TProtocolDataImageLoad &data)
{
    TImagesProtocolData2 study = StudyWith(id, data);
    study.PatientName = data.FIO;
    study.PatientDateOfBirth = data.DateRoshd;
    study.PatientSex = data.Pol;
    study.PatientHomeAddress = data.DomAdres;
    return study;
}

TImagesProtocolData2 StudyOf(const TProtocolLoadDB_ID &id, const TLoadImageProtocolData &data)
{
    // The braces fill the ID by position, so the order must stay database, card, study, type.
    TImagesProtocolData2 study = StudyWith({id.DatabaseID, id.CardID, id.ProtocolID, id.ProtocolType}, data);
    study.PatientName = data.PatientName;
    study.PatientDateOfBirth = data.PatientDateOfBirth;
    study.PatientSex = data.PatientSex;
    study.PatientHomeAddress = data.PatientHomeAddress;
    study.StudyUID = data.StudyUID;
    return study;
}

} // namespace

// The serial number is part of the local database's key, so one study loaded under two serial
// numbers gets two different keys.
TProtocolItem::TProtocolItem(const TImagesProtocolData2 &data, int serialNumber, std::uint64_t hostRow)
    : FProtocolData(data),
      FSerialNumber(serialNumber),
      FLocalDBProtocol(std::make_unique<TldbProtocolImages>(
          TProtocolLoadDB_ID{data.DatabaseID, data.NumberKartProt, data.NumberIsslProt, data.ProtocolType,
                             serialNumber},
          hostRow))
{
}

TProtocolItem::TProtocolItem(const TImagesProtocolID &id, int serialNumber)
    : TProtocolItem(StudyOf(id), serialNumber)
{
}

TProtocolItem::TProtocolItem(const TImagesProtocolID &id, const TProtocolDataImageLoad &data,
                             int serialNumber)
    : TProtocolItem(StudyOf(id, data), serialNumber)
{
}

// The serial number is the index of the load ID here, and the host row comes from the data instead
// of staying 0.
TProtocolItem::TProtocolItem(const TProtocolLoadDB_ID &id, const TLoadImageProtocolData &data)
    : TProtocolItem(StudyOf(id, data), id.IndexNumber, HostRowOf(data))
{
}

// Defined here because the header only declares TldbProtocolImages, and unique_ptr needs the
// complete type to delete it.
TProtocolItem::~TProtocolItem() = default;

QString TProtocolItem::GetProtocolIDStr() const
{
    // Shows the numbers of the images, not NumberKartProt and NumberIsslProt, by which the local
    // database is keyed.
    return ProtocolIDToStr(FProtocolData.ProtocolType, FProtocolData.NumberKartImg,
                           FProtocolData.NumberIsslImg);
}

std::string TProtocolItem::MadeStudyUID() const
{
    const QString &known = FProtocolData.StudyUID;
    // The new UID is drawn once, at construction, so objects made for this item at different times
    // still share one study.
    return known.isEmpty() || known == NoStudyUID ? FNewStudyUID : known.toStdString();
}

void TProtocolItem::CheckIsOfHost(const char *refused) const
{
    if (FProtocolData.DatabaseID != HostDatabaseID)
        throw std::runtime_error(std::string("Исследование хранится в другой базе данных. ") + refused);
}

std::string CardName(const TImagesProtocolData2 &study, int card)
{
    // Card 15 of database 2 gives "2.15"; with a database number of 0 it is plain "15".
    return (study.DatabaseID > 0 ? std::to_string(study.DatabaseID) + '.' : "") + std::to_string(card);
}

std::shared_ptr<TPixelStore> TProtocolItem::PixelsTempStore()
{
    return FLocalDBProtocol->PixelsTempStore();
}

QString ShownPatientName(const IProtocolItem &study)
{
    return ShownPatientName(study ? study->ProtocolData().PatientName : QString());
}

QString ShownPatientName(const QString &name, bool isAnonymous)
{
    return isAnonymous ? QStringLiteral("Анонимный") : name;
}

TSeriesItem::TSeriesItem(const TSeriesData &data, const IProtocolItem &protocol,
                         std::weak_ptr<TSeriesList> owner, int id)
    : FProtocol(protocol), FSeriesData(data), FSeriesID(id), FOwner(std::move(owner))
{
}

void TSeriesItem::DecIsobrCount()
{
    // Decrement and test use one atomic result, so of several threads letting go at once one sees
    // the count reach zero.
    if (--FIsobrCount > 0)
        return;
    // The list may be gone already, and then there is nothing to leave. The count can rise again
    // between the test above and this call, so a zero seen there is no proof that the series is
    // still unused.
    if (const auto owner = Owner())
        owner->DeleteSeries(*this);
}
