/*
 * Answers questions about an image from its header data, its data set and its own numbers: UIDs,
 * modality, numbering, patient and study data, and a text listing of the elements. An image may
 * have no data set, so methods that need one test for it and give an empty, zero or false result.
 * Study data can still be built then, as long as the header has a patient name.
 * PatientAnonymization changes the name that is shown, not the stored one.
 */
#include "image_model/image/isobr.h"

#include "database/dicom_text.h"
#include "dicom/birth_date.h"
#include "dicom/new_uid.h"
#include "image_model/formats/dicom_export.h"
#include "image_model/geometry/patient_space.h"
#include "image_model/study/study_item.h"
#include "platform/text/code_page.h"

#include <QStringList>

// What an image answers about itself.

namespace {

// As the element stands in lists, its text decoded.
QString ElementLine(const TDicomAttribute &element, const std::string &charSet)
{
    std::string line = element.GetText();
    if (element.DataType() != ddtString)
        return FromAnsi(line);
    if (element.Tag() != 0x00100010)
        return FromAnsi(DecodeDicomString(line, charSet));
    // The person name has its own decoder, which must see the name without the text before it. The
    // line is therefore cut by the length of the raw value, which relies on GetText ending with
    // exactly what GetAsStrings gives.
    const std::string name = element.GetAsStrings();
    line.resize(line.size() - name.size());
    return FromAnsi(line + DecodeDicomPersonName(name, charSet));
}

void ListElements(const TDicomAttributes &attributes, const QString &prefix, const std::string &charSet,
                  QStringList &lines)
{
    for (int i = 0; i < attributes.GetCount(); ++i) {
        const TDicomAttribute &element = *attributes.GetItemByIndex(i);
        if (element.Group() == 0x7FE0)
            continue;
        lines += prefix + ElementLine(element, charSet);
        // Items are walked until GetAttributes gives null, so an element without items ends at
        // once. Nested items are decoded with the character set handed down from the top.
        for (int k = 0; const TDicomAttributes *item = element.GetAttributes(k); ++k) {
            lines += prefix + "   " + QString::number(k) + ":";
            ListElements(*item, prefix + "     ", charSet, lines);
        }
    }
}

// 0 means not set, and the result is 0 when neither value is set.
TDateTime FirstSet(TDateTime a, TDateTime b)
{
    return a != 0 ? a : b;
}

// Scanners that know no DICOM write the patient's name into their files, and no UID. All
// pictures of that patient and day are one study.
QString UIDOfNamedStudy(const TImagesProtocolData2 &study)
{
    // The UID is made from this text, so a change of its format would give known studies another
    // UID.
    const QString text =
        study.PatientName + QString::asprintf("|%f|%f", study.PatientDateOfBirth, study.DateTimeIssl);
    return QString::fromStdString(UIDOfText(text.toStdString()));
}

} // namespace

// A true value means unsigned, the reverse of element (0028,0103). The data set is left as it is,
// so a later FillHeaderDataFromDicom sets the flag from there again.
void TIsobr::SetPixelRepresentation(bool isUnsigned)
{
    const std::scoped_lock lock(FLock);
    FDicomHeaderData.PixelRepresentation = isUnsigned;
}

int TIsobr::BitsStored() const
{
    return FDicomDataSet ? FDicomDataSet->Attributes().getInteger(0x0028, 0x0101) : 0;
}

QString TIsobr::SOPClassUID() const
{
    return FDicomHeaderData.SOPClassUID;
}

QString TIsobr::SOPInstanceUID() const
{
    const std::scoped_lock lock(FLock);
    // An image without a UID gets a substitute from its study: study 3, still image, series 2 and
    // image 7 give the card name followed by .3.0.2.7. With no study either, the result is empty.
    if (!FDicomHeaderData.SOPInstanceUID.isEmpty() || !FProtocolData)
        return FDicomHeaderData.SOPInstanceUID;
    const TImagesProtocolData2 &study = FProtocolData->ProtocolData();
    return QString::asprintf("%s.%d.%d.%d.%d", CardName(study, study.NumberKartImg).c_str(),
                             study.NumberIsslImg, IsKino() ? 1 : 0, FIsobrDataID.NumberSerii,
                             FIsobrDataID.NumberIsobr);
}

QString TIsobr::SeriesUID() const
{
    const std::scoped_lock lock(FLock);
    return FDicomHeaderData.SeriesUID;
}

QString TIsobr::StudyUIDDicom() const
{
    return FDicomDataSet ? FromAnsi(FDicomDataSet->StudyUID()) : QString();
}

bool TIsobr::CT_MRI_Modality() const
{
    return CT_Modality() || MRI_Modality();
}

bool TIsobr::MRI_Modality() const
{
    return FDicomHeaderData.Modality == "MR";
}

bool TIsobr::CT_Modality() const
{
    return FDicomHeaderData.Modality == "CT";
}

// Computed from position and orientation, and so independent of the slice location that the header
// stores.
double TIsobr::SliceLocationCalc() const
{
    return SliceLocationFromOrientation(FDicomHeaderData.ImagePosition, FDicomHeaderData.ImageOrientation);
}

bool TIsobr::GetDICOMNumberSeriiImageDateTime(int &numberSerii, int &numberImage, TDateTime &dateTime) const
{
    if (!FDicomDataSet)
        return false;
    numberSerii = FDicomDataSet->SeriesNumber();
    numberImage = FDicomDataSet->ImageNumber();
    // Date and time fall back one by one, so an image date can be joined with an acquisition time.
    dateTime = JoinDateAndTime(FirstSet(FDicomDataSet->ImageDate(), FDicomDataSet->AcquisitionDate()),
                               FirstSet(FDicomDataSet->ImageTime(), FDicomDataSet->AcquisitionTime()));
    return true;
}

void TIsobr::UpdateDicomSeriesNumbers()
{
    const std::scoped_lock lock(FLock);
    FDicomHeaderData.NumberSerii = FIsobrDataID.NumberSerii;
    FDicomHeaderData.NumberImage = FIsobrDataID.NumberIsobr;
    if (!FDicomDataSet)
        return;
    FDicomDataSet->SetSeriesNumber(FIsobrDataID.NumberSerii);
    FDicomDataSet->SetImageNumber(FIsobrDataID.NumberIsobr);
    if (const std::string uid = FDicomDataSet->SeriesUID(); !uid.empty())
        FDicomDataSet->SetSeriesUID(JoinUID(uid, FIsobrDataID.NumberSerii));
}

int TIsobr::NumberIsobrFullOLD() const
{
    return PackNumberIsobrOLD({FIsobrDataID.NumberSerii, FIsobrDataID.NumberIsobr});
}

void TIsobr::SetNumberIsobrFullOLD(int value)
{
    const std::scoped_lock lock(FLock);
    const auto [series, image] = SplitNumberIsobrOLD(value);
    FIsobrDataID.NumberIsobr = image;
    // Cine images take the image part for both numbers and drop the series part.
    FIsobrDataID.NumberSerii = IsKino() ? image : series;
}

bool TIsobr::FillProtocolDataFromDicom(TImagesProtocolData2 &data) const
{
    const std::scoped_lock lock(FLock);
    if (!FDicomDataSet && FDicomHeaderData.PacientName.isEmpty())
        return false;
    data = {};
    data.ProtocolType = ptDiagnost;
    data.NumberKartProt = data.NumberIsslProt = data.NumberKartImg = data.NumberIsslImg = 1;
    data.StudyTypeName = FDicomHeaderData.Modality;
    data.DateTimeIssl = JoinDateAndTime(FDicomHeaderData.StudyDate, FDicomHeaderData.StudyTime);
    data.PatientName = FDicomHeaderData.PacientName;
    data.PatientID = FDicomHeaderData.PatientID;
    data.PatientDateOfBirth =
        FDicomDataSet ? KnownDateOfBirth(*FDicomDataSet) : FDicomHeaderData.PatientDateOfBirth;
    const std::string sex = FDicomDataSet ? FDicomDataSet->PatientSex() : std::string();
    // A sex other than F or M becomes a null character.
    data.PatientSex = sex == "F" ? QChar(u'ж') : sex == "M" ? QChar(u'м') : QChar();
    // Has to come last: without a data set the UID is made from the name, birth date and study
    // time filled in above.
    data.StudyUID = FDicomDataSet ? StudyUIDDicom() : UIDOfNamedStudy(data);
    return true;
}

QString TIsobr::GetProtocolPatientName() const
{
    return ShownPatientName(Protocol());
}

QString TIsobr::GetDicomPatientName() const
{
    return PatientAnonymization ? QStringLiteral("ANONYMOUS") : DicomHeaderData().PacientName;
}

void TIsobr::ListAttributes(QStringList &lines) const
{
    lines.clear();
    if (!FDicomDataSet)
        return;
    const std::string charSet = FDicomDataSet->Attributes().GetString(0x0008, 0x0005);
    ListElements(FDicomDataSet->InfoAttributes(), {}, charSet, lines);
    if (!PatientAnonymization)
        return ListElements(FDicomDataSet->Attributes(), {}, charSet, lines);
    // The name is hidden in a copy, so that the data set keeps it.
    TDicomAttributes nameless;
    nameless.Assign(FDicomDataSet->Attributes());
    HidePatientName(nameless);
    ListElements(nameless, {}, charSet, lines);
}
