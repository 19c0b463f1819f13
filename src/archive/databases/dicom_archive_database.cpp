/*
 * Keeps the DICOM index in step with the image volumes, one short transaction per change.
 * InsertImage flattens a dataset into the parameters of one stored procedure and hands back the
 * row's ID; UpdateImageDBID uses that ID to tie the row to the image's identity in a volume, and
 * DeleteImage later finds rows by this identity. Whole studies go by their dotted name, which
 * ExtractNumberKartNumberIsslFromRISStudyUID takes apart again without touching a database.
 */
#include "archive/databases/dicom_archive_database.h"

#include "database/dicom_text.h"
#include "dicom/birth_date.h"
#include "dicom/dataset.h"
#include "platform/text/code_page.h"

#include <algorithm>
#include <array>
#include <stdexcept>

namespace {

constexpr int StudyIDLength = 16; // of ST_RIS_UID

// Zero stands for a missing date or time, so the order of the arguments is the order of
// preference. When all are zero the result is 0 too.
TDateTime FirstOf(std::initializer_list<TDateTime> values)
{
    const auto *const found = std::ranges::find_if(values, [](TDateTime value) { return value != 0; });
    return found == values.end() ? 0 : *found;
}

// Text that is empty, has other characters in it or doesn't fit an int raises, so a damaged number
// can't pass for 0.
int ToNumber(const QString &text)
{
    bool valid = false;
    const int number = text.toInt(&valid);
    if (!valid)
        throw std::runtime_error(QString("\"%1\" не является целым числом.").arg(text).toStdString());
    return number;
}

} // namespace

bool TDatabasePACS::InsertImage(const TDicomDataset &dataset, const QString &studyID, std::int64_t &imageID)
{
    // Without a character set in the dataset the bytes are taken as ANSI text as they stand.
    const std::string charset = dataset.SpecificCharSet();
    const auto decoded = [&](const std::string &value) {
        return FromAnsi(charset.empty() ? value : DecodeDicomString(value, charset));
    };
    // For identifiers and codes, which aren't decoded by the dataset's character set.
    const auto plain = [](const std::string &value, int limit) { return FromAnsi(value).left(limit); };
    const TDicomAttributes &attributes = dataset.Attributes();

    // Set first, so that an exception or an unexpected status leaves -1 with the caller.
    imageID = -1;
    TDatabaseWork work(*this);
    // Values are bound by position: the list has to keep the order of the placeholders. Width is
    // read from (0028,0011), the columns, and height from (0028,0010), the rows.
    const TIBSQL &query = work.ExecRetry(
        "select * from APPENDNEWIMAGE (:P_ID,:P_NAME,:P_DOFB,:P_SEX,:P_COMM,:ST_ID,:ST_UID,:ST_AN,:ST_DT,"
        ":ST_TM,:ST_DESCR,:ST_RIS_UID,:S_N,:S_UID,:S_DT,:S_TM,:S_DESC,:I_N,:I_UID,:I_SCUID,:I_DT,:I_TM,"
        ":I_W,:I_H,:I_MOD)",
        {decoded(dataset.PatientID()).left(64),
         FromAnsi(DecodeDicomPersonName(dataset.PatientName(), charset)).toUpper().left(64),
         KnownDateOfBirth(dataset),
         decoded(dataset.PatientSex()).toUpper().left(16),
         decoded(dataset.PatientComment()).left(255),
         plain(dataset.StudyID(), 16),
         plain(dataset.StudyUID(), 96),
         plain(dataset.AccessionNumber(), 16),
         dataset.StudyDate(),
         dataset.StudyTime(),
         decoded(attributes.GetString(0x0008, 0x1030)).left(64),
         studyID.left(StudyIDLength),
         dataset.SeriesNumber(),
         plain(dataset.SeriesUID(), 96),
         dataset.SeriesDate(),
         dataset.SeriesTime(),
         decoded(dataset.SeriesDescription()).left(64),
         dataset.ImageNumber(),
         plain(dataset.ImageUID(), 96),
         plain(attributes.GetString(0x0008, 0x0016), 64),
         FirstOf({dataset.ImageDate(), dataset.AcquisitionDate(), dataset.SeriesDate(), dataset.StudyDate()}),
         FirstOf({dataset.ImageTime(), dataset.AcquisitionTime(), dataset.SeriesTime(), dataset.StudyTime()}),
         attributes.getInteger(0x0028, 0x0011),
         attributes.getInteger(0x0028, 0x0010),
         plain(dataset.Modality(), 16)},
        "Ошибка TDatabasePACS.InsertImage.");
    // Statuses 0 and 1 both bring an ID in the second column, but only 1 gives true. No row at all
    // counts as -1.
    const int status = query.Eof() ? -1 : query.Fields(0).AsInteger();
    if (status == 0 || status == 1)
        imageID = query.Fields(1).AsInt64();
    work.Commit();
    return status == 1;
}

void TDatabasePACS::UpdateImageDBID(std::int64_t imageID, const QString &imageDBID)
{
    TDatabaseWork work(*this);
    // The cast picks QVariant's 64-bit constructor also where std::int64_t is another type than
    // qlonglong.
    work.ExecRetry("update IMAGES set IMAGE_DB_UID=:PID where ID=:RID",
                   {imageDBID, static_cast<qlonglong>(imageID)}, "Ошибка TDatabasePACS.UpdateImageDBID.");
    work.Commit();
}

void TDatabasePACS::DeleteImage(const QString &imageDBID)
{
    TDatabaseWork work(*this);
    work.Exec("delete from IMAGES where IMAGE_DB_UID=:ID", {imageDBID});
    work.Commit();
}

void TDatabasePACS::DeleteProtocolImagesFromDicomDB(const QString &databaseName, const QString &studyID)
{
    TDatabasePACS archive(databaseName);
    TDatabaseWork work(archive);
    work.Exec("execute procedure DELETE_PROTOCOL(:STID)", {studyID});
    work.Commit();
}

bool TDatabasePACS::ExtractNumberKartNumberIsslFromRISStudyUID(const QString &studyID, int &numberKart,
                                                               int &numberIssl)
{
    // For "1.123.456" the dots are at 1 and 5, which gives card 123 and study 456. Without a dot
    // left(-1) returns the whole text, so "1" alone passes the comparison and is turned away by
    // first < 0. A third dot stays in the last part, and ToNumber raises.
    const qsizetype first = studyID.indexOf('.'), second = studyID.indexOf('.', first + 1);
    if (studyID.left(first) != "1" || first < 0 || second < 0)
        return false;
    numberKart = ToNumber(studyID.mid(first + 1, second - first - 1));
    numberIssl = ToNumber(studyID.mid(second + 1));
    return true;
}
