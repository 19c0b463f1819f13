/*
 * Reads and writes what the image module keeps in the RIS database: settings, the data of studies,
 * the volumes that hold images, marks of changes, consultants and DICOM ports. A method that runs
 * SQL opens a TDatabaseWork, copies the fields it wants and commits; those that only read pass
 * true as the second argument. The typed settings all go through GetARMConfigString, and the data
 * of a study through FindLoadImagesProtocolData, which has VolumeNames turn volume numbers into
 * database names. Database errors leave as exceptions, except from GetARMConfig and the getters of
 * numeric settings.
 */
#include "archive/databases/database_ris.h"

#include "database/database_error.h"
#include "platform/text/exception_text.h"

#include <QRegularExpression>

#include <algorithm>

namespace {

const QString SelectConfig =
    "select PARAMS_VALUE from ARM_CONFIG where PARAMS_SECTION=:SN and PARAMS_NAME=:PN";

// An old study may have no time of its images' last change. Not 0: that means an incomplete copy.
constexpr TDateTime ImagesNeverChanged = 1;

// Firebird pads CHAR columns with blanks, which would otherwise stay in names and identifiers.
QString Trimmed(const TIBSQL &query, int column)
{
    return query.Fields(column).AsString().trimmed();
}

QString KindName(TProtocolType type)
{
    return type == ptDiagnost ? "исследования" : type == ptOperacya ? "операции" : "";
}

} // namespace

// Unlike GetARMConfigString this adds no row and reports a failure by its result. A missing
// setting counts as success with an empty value; false means that the database work failed, with
// the reason in errorText.
bool TDatabaseRIS::GetARMConfig(const QString &section, const QString &name, QString &value,
                                QString &errorText)
{
    try {
        TDatabaseWork work(*this, true);
        const TIBSQL &query = work.Exec(SelectConfig, {section, name});
        value = query.Eof() ? QString() : query.Fields(0).AsString();
        work.Commit();
        return true;
    } catch (const std::exception &) {
        errorText = CurrentExceptionText();
        return false;
    }
}

// The first reader of a missing setting stores its default, so later readers get that value
// whatever default they pass. A row that is there wins even if its text is empty. Because of the
// insert the work is not opened with true.
QString TDatabaseRIS::GetARMConfigString(const QString &section, const QString &name,
                                         const QString &defaultValue)
{
    TDatabaseWork work(*this);
    const TIBSQL &query = work.Exec(SelectConfig, {section, name});
    QString value = defaultValue;
    if (!query.Eof())
        value = query.Fields(0).AsString();
    else
        work.Exec("insert into ARM_CONFIG (PARAMS_SECTION,PARAMS_NAME,PARAMS_VALUE) values (:PS,:PN,:PV)",
                  {section, name, defaultValue});
    work.Commit();
    return value;
}

// defaultValue counts only where the row is missing. A failed query gives 0, and so does text that
// is no number: " 42 " gives 42, "abc" gives 0.
std::int64_t TDatabaseRIS::GetARMConfigInt64(const QString &section, const QString &name,
                                             std::int64_t defaultValue)
{
    try {
        return GetARMConfigString(section, name, QString::number(defaultValue)).trimmed().toLongLong();
    } catch (const std::exception &) {
        return 0;
    }
}

int TDatabaseRIS::GetARMConfigInteger(const QString &section, const QString &name, int defaultValue)
{
    const std::int64_t value = GetARMConfigInt64(section, name, defaultValue);
    // A value outside the range of int becomes 0 instead of being cut: 3000000000 gives 0.
    return std::in_range<int>(value) ? static_cast<int>(value) : 0;
}

QString TDatabaseRIS::GetImagePropertiesDatabaseName()
{
    return GetARMConfigString(ImageModuleSection, "ImageDatabaseProp",
                              "Localhost:D:\\Database\\Img_prop.fdb");
}

QString TDatabaseRIS::GetPACSDatabaseName()
{
    return GetARMConfigString(ImageModuleSection, "DicomDatabaseName", "");
}

TLoadImageProtocolData TDatabaseRIS::GetLoadImagesProtocolData(const TProtocolLoadDB_ID &protocol)
{
    std::optional<TLoadImageProtocolData> data = FindLoadImagesProtocolData(protocol);
    // The dereference below relies on RaiseDatabaseError not returning.
    if (!data)
        RaiseDatabaseError("Протокол %1 (%2/%3) не найден в базе данных.", KindName(protocol.ProtocolType),
                           QString::number(protocol.CardID), QString::number(protocol.ProtocolID));
    return *std::move(data);
}

// Empty if the procedure returns no row. The fields are read by position, so their numbers must
// follow the order of the procedure's output.
std::optional<TLoadImageProtocolData>
TDatabaseRIS::FindLoadImagesProtocolData(const TProtocolLoadDB_ID &protocol)
{
    TDatabaseWork work(*this, true);
    const TIBSQL &query = work.Exec("select * from GET_PROT_DATA_FOR_LOAD_IMG(:NK,:NI,:PT)",
                                    {protocol.CardID, protocol.ProtocolID, int(protocol.ProtocolType)});
    if (query.Eof())
        return std::nullopt;
    TLoadImageProtocolData data;
    data.DatabaseName = Database().DatabaseName;
    data.PatientName = Trimmed(query, 0);
    data.PatientDateOfBirth = query.Fields(1).AsDateTime();
    const QString sex = Trimmed(query, 2);
    data.PatientSex = sex.isEmpty() ? QChar() : sex.front();
    data.PatientHomeAddress = query.Fields(3).AsString();
    data.NumberKartImg = query.Fields(4).AsInteger();
    data.NumberIsslImg = query.Fields(5).AsInteger();
    const QString volumes = query.Fields(6).AsString();
    data.DateTimeImgUpdate = std::max(query.Fields(7).AsDateTime(), ImagesNeverChanged);
    data.StudyUID = Trimmed(query, 8);
    data.StudyType = static_cast<TDiagnostProtocolType>(query.Fields(9).AsInteger());
    data.StudyTypeName = Trimmed(query, 10);
    data.StudyOtdelID = query.Fields(11).AsInteger();
    data.DateTimeIssl = JoinDateAndTime(query.Fields(12).AsDateTime(), query.Fields(13).AsDateTime());
    data.Vrath = Trimmed(query, 14);
    data.ArhNumber = Trimmed(query, 15);
    // Runs a work of its own while this one is still open. Numbers without a database name end up
    // in UnknownVolumes.
    data.ImageDBFilesList = VolumeNames(volumes, &data.UnknownVolumes);
    work.Commit();
    return data;
}

// Volumes that the list names but nobody has are left out.
std::vector<QString> TDatabaseRIS::VolumeNames(const QString &volumes, QStringList *unknown)
{
    static const QRegularExpression separators("[;\\s]+");
    std::vector<QString> names;
    TDatabaseWork work(*this, true);
    for (const QString &volume : volumes.split(separators, Qt::SkipEmptyParts)) {
        // From "12; 15 abc" the parts 12 and 15 are looked up, while abc is dropped without a
        // mention in unknown.
        bool isNumber = false;
        volume.toInt(&isNumber);
        if (!isNumber)
            continue;
        const TIBSQL &query =
            work.Exec("select NAMEFILEBDISOBR from DISK_IMG where NUMBERDISKISOBR=:ND", {volume});
        // No row and an empty name are treated alike. unknown may be null; then such a volume is
        // left out without a trace.
        const QString name = query.Eof() ? QString() : Trimmed(query, 0);
        if (!name.isEmpty())
            names.push_back(name);
        else if (unknown)
            unknown->append(volume);
    }
    work.Commit();
    return names;
}

void TDatabaseRIS::GetLoadImagesProtocolData(int protocolID, TStudyLoadDBData &study)
{
    {
        // In a block of its own, so that this work has ended before the other overload opens one.
        TDatabaseWork work(*this, true);
        const TIBSQL &query =
            work.Exec("select NumberKart,NumberIssl from protocol where ID=:PID", {protocolID});
        if (query.Eof())
            RaiseDatabaseError("Протокол исследования (ID=%1) не найден в базе данных.",
                               QString::number(protocolID));
        // Keeps the caller's DatabaseID and replaces the rest of the identifier.
        study.StudyID = {study.StudyID.DatabaseID, query.Fields(0).AsInteger(), query.Fields(1).AsInteger(),
                         ptDiagnost, 0};
        work.Commit();
    }
    study.StudyData = GetLoadImagesProtocolData(study.StudyID);
}

TDatabaseRIS::TVolume TDatabaseRIS::GetNameCurrentDatabaseImages()
{
    TDatabaseWork work(*this, true);
    const TIBSQL &query =
        work.Exec("select NUMBERDISKISOBR,NAMEFILEBDISOBR from DISK_IMG where IS_CURRENT_DB=1");
    TVolume volume;
    if (!query.Eof())
        volume = {Trimmed(query, 0).toInt(), Trimmed(query, 1)};
    work.Commit();
    return volume;
}

void TDatabaseRIS::SetNewCurrentVolumeImagesDB(int volumeID, const QString &databaseName)
{
    TDatabaseWork work(*this);
    // This must come before the insert, or it would take the mark from the new volume too. Both
    // steps share one commit, so others do not see a state in between, in which
    // GetNameCurrentDatabaseImages would find no current volume.
    work.ExecRetry("update DISK_IMG set IS_CURRENT_DB=NULL,SET_READONLY=1 where IS_CURRENT_DB=1", {},
                   "Ошибка TDatabaseRIS.SetNewCurrentVolumeImagesDB.");
    work.Exec("insert into DISK_IMG (NUMBERDISKISOBR,NAMEFILEBDISOBR,NUMBERPP,IS_CURRENT_DB) "
              "values (:ND,:NF,:NPP,1)",
              {QString::number(volumeID), databaseName, volumeID});
    work.Commit();
}

// Gives the procedure's answer and, in Before, the study's data as they were. Before is read
// through a work of its own, which does not see the uncommitted change; after the commit it would
// give the new time. If the study is not found, the exception leaves before the commit.
TDatabaseRIS::TImagesUpdate TDatabaseRIS::SetProtocolImagesUpdateDateTime(TProtocolType type, int cardID,
                                                                          int protocolID)
{
    TDatabaseWork work(*this);
    const TIBSQL &query = work.ExecRetry("select * from UPD_PROT_SET_DATE_TIME_UPD_IMG(:CID,:PID,:PT)",
                                         {cardID, protocolID, int(type)},
                                         "Ошибка TDatabaseRIS.SetProtocolImagesUpdateDateTime.");
    TImagesUpdate update;
    if (!query.Eof())
        update = {query.Fields(0).AsDateTime(), Trimmed(query, 1), {}};
    // Nobody else changes the row until the commit, and all others still read what it was.
    update.Before = GetLoadImagesProtocolData({0, cardID, protocolID, type, 0});
    work.Commit();
    return update;
}

// Returns the volume list that the procedure answers with, or an empty string if it gives no row.
QString TDatabaseRIS::UpdateProtocolAfterSaveImage(TProtocolType type, int cardID, int protocolID,
                                                   const QString &volumes)
{
    TDatabaseWork work(*this);
    const TIBSQL &query = work.ExecRetry("select * from UPD_PROT_AFTER_SAVE_IMAGES(:NK,:NI,:PT,:DBL)",
                                         {cardID, protocolID, int(type), volumes},
                                         "Ошибка TDatabaseRIS.UpdateProtocolAfterSaveImage.");
    const QString allVolumes = query.Eof() ? QString() : Trimmed(query, 0);
    work.Commit();
    return allVolumes;
}

void TDatabaseRIS::UpDateProtocolStatusConsultationDB(int cardID, int protocolID, TProtocolType type,
                                                      int status)
{
    TDatabaseWork work(*this);
    work.ExecRetry("execute procedure UPD_PROT_STATUS_CONSULT(:CID,:PID,:PT,:ST)",
                   {cardID, protocolID, int(type), status},
                   "Ошибка TDatabaseRIS.UpDateProtocolStatusConsultationDB.");
    work.Commit();
}

void TDatabaseRIS::DeleteProtocolFromAtlas(int cardID, int protocolID, TProtocolType type, int atlasSectionID)
{
    TDatabaseWork work(*this);
    // Values go to the parameters by position, so :ST gets the section of the atlas here, not a
    // status as above.
    work.Exec("execute procedure DELETE_PROT_FROM_ATLAS(:CID,:PID,:PT,:ST)",
              {cardID, protocolID, int(type), atlasSectionID});
    work.Commit();
}

// Both outputs are set either way: an unknown consultant gives an empty host and port -1. A failed
// query throws instead of returning false.
bool TDatabaseRIS::GetConsultantData(int consultantID, QString &host, int &port)
{
    TDatabaseWork work(*this, true);
    const TIBSQL &query =
        work.Exec("select Host,Port from TM_CONSULTANT_LIST where CONSULTANT_ID=:CID", {consultantID});
    const bool found = !query.Eof();
    host = found ? Trimmed(query, 0) : QString();
    port = found ? query.Fields(1).AsInteger() : -1;
    work.Commit();
    return found;
}

int TDatabaseRIS::GetDicomRemoteServerPort(const QString &aet, const QString &host)
{
    TDatabaseWork work(*this, true);
    // The host comes first in the query, the reverse of the method's arguments. An unknown server
    // gives port 0.
    const TIBSQL &query =
        work.Exec("SELECT PORT FROM DICOM_SERVERS WHERE HOSTNAME=:HN AND AETITLE=:AE", {host, aet});
    const int port = query.Eof() ? 0 : query.Fields(0).AsInteger();
    work.Commit();
    return port;
}

int TDatabaseRIS::GeneratePrimaryKeyValue(const QString &generatorName)
{
    // This select changes something: GEN_ID raises the generator by 1, so true is not passed.
    // Generators stand outside transactions, so a number once taken is not given again and gaps
    // can occur. The name goes into the text because SQL takes no parameter for an identifier.
    TDatabaseWork work(*this);
    const int value =
        work.Exec(QString("SELECT GEN_ID(%1,1) FROM RDB$DATABASE").arg(generatorName)).Fields(0).AsInteger();
    work.Commit();
    return value;
}
