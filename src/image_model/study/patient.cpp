/*
 * Decides whether two studies or images belong to one patient. For studies, cards of one database
 * settle the matter; otherwise names, birth dates and patient IDs are compared, and an empty value
 * says nothing. The results are ordered, unknown below same below other, so std::max can join them
 * and a difference outweighs matches among the values compared.
 */
#include "image_model/study/patient.h"

#include "dicom/birth_date.h"
#include "image_model/study/study_item.h"

#include <algorithm>

namespace {

// Some devices write all five components of a name, others only those that there are.
QString LettersOf(const QString &name)
{
    // "Doe^John^^" and "DOE JOHN" both become "doejohn". The order of the parts still counts.
    QString letters = name.normalized(QString::NormalizationForm_KC).toCaseFolded();
    return letters.removeIf([](QChar letter) { return letter.isSpace() || letter == u'^'; });
}

template <class T, class TEqual = std::equal_to<>>
void Compare(const T &a, const T &b, TSamePatient &result, const TEqual &equal = {})
{
    // T() stands for unknown and leaves the result as it was. A match lifts unknown to same but
    // does not take back an earlier spOther.
    if (a != T() && b != T())
        result = equal(a, b) ? std::max(result, spSame) : spOther;
}

// Unknown without a card: studies that came as files have no real ones.
TSamePatient CompareCards(const TImagesProtocolData2 &a, const TImagesProtocolData2 &b)
{
    // The same card number in two databases proves nothing, and neither do different ones.
    if (a.DatabaseID == 0 || a.DatabaseID != b.DatabaseID)
        return spUnknown;
    return a.NumberKartProt == b.NumberKartProt ? spSame : spOther;
}

} // namespace

TPatient PatientOf(const TIsobr &image)
{
    const TDicomHeaderData &header = image.DicomHeaderData();
    const TDicomDataset *const dataset = image.DicomDataset();
    return {header.PacientName.trimmed(), dataset ? KnownDateOfBirth(*dataset) : header.PatientDateOfBirth};
}

TPatient PatientOf(const IProtocolItem &study)
{
    const TImagesProtocolData2 &data = study->ProtocolData();
    return {data.PatientName.trimmed(), data.PatientDateOfBirth};
}

bool IsSameName(const QString &a, const QString &b)
{
    return a == b || LettersOf(a) == LettersOf(b); // views compare patients while they scroll
}

TSamePatient ComparePatients(const TPatient &a, const TPatient &b)
{
    TSamePatient result = spUnknown;
    Compare(a.Name, b.Name, result, IsSameName);
    Compare(a.DateOfBirth, b.DateOfBirth, result);
    return result;
}

TSamePatient ComparePatients(const IProtocolItem &a, const IProtocolItem &b)
{
    if (!a || !b)
        return spUnknown;
    const TImagesProtocolData2 &one = a->ProtocolData(), &other = b->ProtocolData();
    // A study compared with itself is the same patient, even when it names nobody.
    TSamePatient result = a == b ? spSame : CompareCards(one, other);
    if (result == spUnknown) {
        result = ComparePatients(PatientOf(a), PatientOf(b));
        Compare(one.PatientID, other.PatientID, result);
    }
    return result;
}

TSamePatient ComparePatients(const TIsobr &image1, const TIsobr &image2)
{
    TSamePatient result = ComparePatients(PatientOf(image1), PatientOf(image2));
    Compare(image1.DicomHeaderData().PatientID, image2.DicomHeaderData().PatientID, result);
    const IProtocolItem study1 = image1.Protocol(), study2 = image2.Protocol();
    // Images of one study, or both without one, are judged by their headers alone. Otherwise the
    // studies can turn same into other, as when the names agree but the cards differ.
    return study1 == study2 ? result : std::max(result, ComparePatients(study1, study2));
}

bool IsSamePatient(const IProtocolItem &a, const IProtocolItem &b)
{
    // Two missing studies count as the same, a single missing one as different.
    if (a == b || !a || !b)
        return a == b;
    if (const TSamePatient cards = CompareCards(a->ProtocolData(), b->ProtocolData()); cards != spUnknown)
        return cards == spSame;
    const TPatient one = PatientOf(a), other = PatientOf(b);
    return !one.Name.isEmpty() && IsSameName(one.Name, other.Name) && one.DateOfBirth != 0
           && one.DateOfBirth == other.DateOfBirth;
}

QString ReasonAgainstOneObject(const TIsobr &image1, const TIsobr &image2)
{
    const TSamePatient patients = ComparePatients(image1, image2);
    if (patients == spOther)
        return "Изображения принадлежат разным пациентам.";
    // Within one study unknown patients are accepted.
    if (patients == spUnknown && image1.Protocol() != image2.Protocol())
        return "Изображения из разных исследований, пациенты неизвестны.";
    return {};
}
