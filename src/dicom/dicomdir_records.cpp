/*
 * Sorts images into a tree of patients, studies, series and images, then writes the tree as one
 * flat directory. AddDicomDirImageRecords walks down from FPatients, and at each level FindAdd
 * looks among the siblings for a record with the same key, making one if there is none. A shared
 * record is filled from the image that first needed it, and later images with that key leave it as
 * it is. SaveToFile has AppendTo copy the tree, parents before children, into a single sequence,
 * so the tree itself stays intact.
 */
#include "dicom/dicomdir_records.h"

#include <algorithm>
#include <array>
#include <initializer_list>

struct TDicomDirRecords::TRecord {
    // Compared among siblings only, so the same study key may occur under two patients. Image
    // records have an empty key, as they are never looked up.
    std::string Key;
    std::unique_ptr<TDicomAttributes> Attributes;
    TRecords Lower;
};

namespace {

constexpr std::uint32_t CharacterSet = 0x00080005;
constexpr std::size_t LongestFileSetID = 16;

TDicomAttribute *Find(const TDicomAttributes &attributes, std::uint32_t tag)
{
    return attributes.GetItem(static_cast<std::uint16_t>(tag >> 16), static_cast<std::uint16_t>(tag));
}

TDicomAttribute &Add(TDicomAttributes &attributes, std::uint32_t tag)
{
    return attributes.Add(static_cast<std::uint16_t>(tag >> 16), static_cast<std::uint16_t>(tag));
}

// A null element and one without values count alike, so callers can pass the result of Find
// straight in.
bool HasValue(const TDicomAttribute *element)
{
    return element && element->GetCount() > 0;
}

void CopyIfPresent(TDicomAttributes &record, const TDicomAttributes &image, std::uint32_t tag)
{
    if (const TDicomAttribute *source = Find(image, tag); HasValue(source))
        Add(record, tag).Assign(*source);
}

// Readers expect the element, be it empty.
void Copy(TDicomAttributes &record, const TDicomAttributes &image, std::uint32_t tag)
{
    // The empty element goes in first and stays if the image has no value for it.
    Add(record, tag);
    CopyIfPresent(record, image, tag);
}

// Both tags must be dates or times, because SetAsDatetime raises for other elements.
void CopyFirst(TDicomAttributes &record, const TDicomAttributes &image, std::uint32_t tag,
               std::uint32_t otherwise)
{
    Copy(record, image, tag);
    // Assign would bring the other element's tag along, so only the value is carried over. An
    // image with no value in 0008,0020 but one in 0008,0021 gets the latter as its study date.
    if (const TDicomAttribute *other = Find(image, otherwise); !HasValue(Find(image, tag)) && HasValue(other))
        Add(record, tag).SetAsDatetime(0, other->GetAsDatetime());
}

void FillPatient(TDicomAttributes &record, const TDicomAttributes &image)
{
    for (const std::uint32_t tag : {0x00100010, 0x00100020, 0x00100030, 0x00100040})
        Copy(record, image, tag);
    CopyIfPresent(record, image, 0x00104000);
}

void FillStudy(TDicomAttributes &record, const TDicomAttributes &image)
{
    CopyFirst(record, image, 0x00080020, 0x00080021);
    CopyFirst(record, image, 0x00080030, 0x00080031);
    Add(record, 0x00080050);
    for (const std::uint32_t tag : {0x00081030, 0x0020000D, 0x00200010})
        Copy(record, image, tag);
}

void FillSeries(TDicomAttributes &record, const TDicomAttributes &image)
{
    // Unlike the study's date and time, these are left out when the image has none.
    for (const std::uint32_t tag : {0x00080021, 0x00080031, 0x0008103E})
        CopyIfPresent(record, image, tag);
    for (const std::uint32_t tag : {0x00080060, 0x0020000D, 0x0020000E, 0x00200010, 0x00200011})
        Copy(record, image, tag);
}

void FillImage(TDicomAttributes &record, const TDicomAttributes &image)
{
    Copy(record, image, 0x00200013);
    for (const std::uint32_t tag : {0x00080008, 0x00080023, 0x00080033})
        CopyIfPresent(record, image, tag);
}

struct TRecordKind {
    std::string_view Type;
    void (*Fill)(TDicomAttributes &record, const TDicomAttributes &image);
};
constexpr std::array Kinds = {TRecordKind{"PATIENT", FillPatient}, TRecordKind{"STUDY", FillStudy},
                              TRecordKind{"SERIES", FillSeries}, TRecordKind{"IMAGE", FillImage}};

std::unique_ptr<TDicomAttributes> NewRecord(std::string_view type, const TDicomAttributes &image)
{
    // The type must be one of those in Kinds, since the result of the search is used without a
    // check.
    auto record = std::make_unique<TDicomAttributes>();
    // The two zeros are offsets to other records, which depend on positions in the file and can't
    // be known yet. 0xFFFF marks the record as in use.
    record->AddVariant(0x0004, 0x1400, 0);
    record->AddVariant(0x0004, 0x1410, 0xFFFF);
    record->AddVariant(0x0004, 0x1420, 0);
    record->AddVariant(0x0004, 0x1430, type);
    // Each record names its own character set, as the images of one directory may differ in
    // theirs.
    CopyIfPresent(*record, image, CharacterSet);
    std::ranges::find(Kinds, type, &TRecordKind::Type)->Fill(*record, image);
    return record;
}

// Every tag ends in a line feed, even an absent one, so that neighbouring values can't run
// together: "AB" and "C" give "AB\nC\n", while "A" and "BC" give "A\nBC\n".
std::string KeyOf(const TDicomAttributes &image, std::initializer_list<std::uint32_t> tags)
{
    std::string key;
    for (const std::uint32_t tag : tags) {
        if (const TDicomAttribute *element = Find(image, tag))
            key += element->GetAsStrings();
        key += '\n';
    }
    return key;
}

// The same bytes are another name in another character set.
std::string PatientKey(const TDicomAttributes &image)
{
    const std::string key = KeyOf(image, {0x00100010, 0x00100020, 0x00100030});
    // Bytes above 126 fail this test whether char is signed or not, and so does the escape
    // character that switches sets within a text.
    const bool isPlain = std::ranges::all_of(key, [](char c) { return c == '\n' || (c >= ' ' && c <= '~'); });
    // A key in plain ASCII reads the same in either set, so such a patient stays one record even
    // if only some images name a set.
    return isPlain ? key : key + KeyOf(image, {CharacterSet});
}

} // namespace

// Defined here because the vector of records needs the complete TRecord to build and destroy
// itself.
TDicomDirRecords::TDicomDirRecords() = default;
TDicomDirRecords::~TDicomDirRecords() = default;

TDicomDirRecords::TRecord &TDicomDirRecords::FindAdd(TRecords &records, std::string_view type,
                                                     const std::string &key, const TDicomAttributes &image)
{
    const auto found = std::ranges::find(records, key, &TRecord::Key);
    // The reference holds until the next record is added to the same vector. Adding to the Lower
    // of a record does not disturb it.
    return found != records.end() ? *found : records.emplace_back(key, NewRecord(type, image), TRecords());
}

void TDicomDirRecords::AddDicomDirImageRecords(const TDicomDataset &image, std::string_view fileID)
{
    const TDicomAttributes &data = image.Attributes();
    TRecord &patient = FindAdd(FPatients, "PATIENT", PatientKey(data), data);
    // Number and UID both count: the same UID with another number makes a second study.
    TRecord &study = FindAdd(patient.Lower, "STUDY", KeyOf(data, {0x00200010, 0x0020000D}), data);
    TRecord &series = FindAdd(study.Lower, "SERIES", KeyOf(data, {0x00200011, 0x0020000E}), data);
    // No lookup here: an image added twice gets two records.
    auto record = NewRecord("IMAGE", data);
    record->AddVariant(0x0004, 0x1500, fileID);
    record->AddVariant(0x0004, 0x1510, data.GetString(0x0008, 0x0016));
    record->AddVariant(0x0004, 0x1511, data.GetString(0x0008, 0x0018));
    // The transfer syntax is in the file's meta information, not in the data set.
    record->AddVariant(0x0004, 0x1512, image.InfoAttributes().GetString(0x0002, 0x0010));
    series.Lower.emplace_back(std::string(), std::move(record), TRecords());
}

// The order alone shows what belongs to what: patient P1 with series R1 of study S1 and images I1
// and I2, followed by patient P2, comes out as P1, S1, R1, I1, I2, P2.
void TDicomDirRecords::AppendTo(TDicomAttribute &sequence, TRecords &records)
{
    for (TRecord &record : records) {
        sequence.AddItem().Assign(*record.Attributes);
        AppendTo(sequence, record.Lower);
    }
}

void TDicomDirRecords::SaveToFile(const QString &fileName)
{
    TDicomDataset directory;
    TDicomAttributes &data = directory.Attributes();
    // The element holds at most 16 characters; a shorter name passes whole.
    data.AddVariant(0x0004, 0x1130, DicomImplementation().VersionName.substr(0, LongestFileSetID));
    data.AddVariant(0x0004, 0x1212, 0);
    AppendTo(data.Add(0x0004, 0x1220), FPatients);
    directory.SaveDICOMDIRToFile(fileName);
}
