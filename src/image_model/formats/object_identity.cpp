#include "image_model/formats/object_identity.h"

#include "dicom/dataset.h"
#include "dicom/new_uid.h"
#include "image_model/image/dicom_frame.h"
#include "image_model/image/isobr.h"
#include "image_model/study/study_item.h"
#include "platform/text/byte_text.h"
#include "platform/text/code_page.h"

#include <QCryptographicHash>

#include <algorithm>

// Under which UID an image leaves. To every archive other pixels are another object: under the
// old UID it would drop them or replace the original. The same pixels always get the same UID,
// also after the image was closed and opened again.

namespace {

// Of the samples as files hold them: 32 bits a pixel come back as 24.
std::string DigestOfPixels(TByteSpan bits, int width, int height, int bitCount)
{
    const TByteBuffer frame = bits.empty() || bitCount < 8 ? TByteBuffer::CopyOf(bits)
                                                           : MakeDicomFrame(bits, width, height, bitCount);
    QCryptographicHash hash(QCryptographicHash::Sha1);
    for (const int size : {width, height, std::min(bitCount, 24)})
        hash.addData(QByteArray::number(size) + ' ');
    hash.addData({reinterpret_cast<const char *>(frame.Data()), static_cast<qsizetype>(frame.Size())});
    return hash.result().toHex().toStdString();
}

std::string UIDOfPixels(const TObjectIdentity &object, const std::string &digest)
{
    return digest == object.OriginalPixels ? object.OriginalUID
                                           : UIDOfText(object.OriginalUID + ' ' + digest);
}

std::string Value(const TDicomAttribute &element, int index)
{
    return std::string(TrimControlChars(element.GetAsString(index)));
}

} // namespace

// Who makes another object of a data set gives it a UID, and knows nothing of what is remembered
// here: that counts only beside the UID it was written for.
TObjectIdentity ReadIdentity(const TDicomAttributes &attributes)
{
    const std::string uid(TrimControlChars(attributes.GetString(0x0008, 0x0018)));
    const TDicomAttribute *original = attributes.GetItem(0x2813, 0x2001);
    if (!original || Value(*original, 0) != uid || Value(*original, 1).empty())
        return {uid, uid, {}};
    return {uid, Value(*original, 1), Value(*original, 2)};
}

void WriteIdentity(TDicomAttributes &attributes, const TObjectIdentity &object)
{
    attributes.AddVariant(0x0008, 0x0018, object.UID);
    attributes.Remove(0x2813, 0x2001);
    if (object.UID == object.OriginalUID)
        return;
    TDicomAttribute &original = attributes.Add(0x2813, 0x2001);
    for (int i = 0; const std::string &value : {object.UID, object.OriginalUID, object.OriginalPixels})
        original.SetAsString(i++, value);
}

void NameLossyCopy(TDicomAttributes &attributes)
{
    TObjectIdentity object = ReadIdentity(attributes);
    if (object.UID.empty())
        return;
    object.UID = UIDOfText(object.UID + " JPEG");
    WriteIdentity(attributes, object);
}

void NamePictureCopy(TDicomAttributes &attributes, int frames)
{
    TObjectIdentity object = ReadIdentity(attributes);
    object.UID = UIDOfText(object.UID + " picture " + std::to_string(frames));
    WriteIdentity(attributes, object);
}

void TIsobr::FindIdentity()
{
    std::unique_lock lock(FLock);
    if (!FExportedPixels)
        FExportedPixels = FPixelChanges;
    if (Empty() || FIsKino || *FExportedPixels == FPixelChanges)
        return;
    const TImgRef reference(*this);
    const std::uint32_t changes = FPixelChanges;
    const TByteBuffer bits = TByteBuffer::CopyOf(FDIB.Bits.Span());
    const int width = Width(), height = Height(), bitCount = BitCount();
    const std::shared_ptr<TImagesFile> file = FLocalDBFile;
    const std::int64_t position = FLocalDBPosition;
    TObjectIdentity own = FDicomDataSet ? ReadIdentity(FDicomDataSet->Attributes()) : TObjectIdentity();
    if (own.UID.empty()) {
        TDicomAttributes made;
        AddMissingUIDs(made);
        own = ReadIdentity(made);
    }

    lock.unlock();
    TObjectIdentity object = own;
    if (object.OriginalPixels.empty() && file) { // as it was opened, or saved last
        TIsobr stored;
        stored.LoadFromLocalDBStream(file, position, {});
        if (stored.FDicomDataSet && !stored.FDicomDataSet->ImageUID().empty())
            object = ReadIdentity(stored.FDicomDataSet->Attributes());
        const TImgRef storedPixels(stored);
        if (object.UID == object.OriginalUID)
            object.OriginalPixels =
                DigestOfPixels(stored.FDIB.Bits.Span(), stored.Width(), stored.Height(), stored.BitCount());
    }
    object.UID = UIDOfPixels(object, DigestOfPixels(bits.Span(), width, height, bitCount));

    lock.lock();
    if (FStoredPixels) // records of the changed picture haven't those of the original
        object.OriginalPixels.clear();
    if (changes != FPixelChanges)
        return;
    FExportedPixels = changes;
    FChangedObject = object.UID == own.UID ? TObjectIdentity() : object;
}

const TObjectIdentity &TIsobr::ChangedObject()
{
    const std::scoped_lock lock(FLock); // then nobody changes the pixels meanwhile
    FindIdentity();
    return FChangedObject;
}

void TIsobr::NamePixels(TDicomAttributes &attributes)
{
    if (const TObjectIdentity &object = ChangedObject(); !object.UID.empty())
        WriteIdentity(attributes, object);
}

QString TIsobr::OriginalUID() const
{
    const std::scoped_lock lock(FLock);
    const std::string uid =
        FDicomDataSet ? ReadIdentity(FDicomDataSet->Attributes()).OriginalUID : std::string();
    return uid.empty() ? SOPInstanceUID() : FromAnsi(uid);
}

// Numbers name an image within its database only. Everywhere else they repeat: there the study
// keeps one UID, of which its series have theirs, and the image its own. Files that lack them come
// from devices, too, and no archive takes such.
void TIsobr::AddMissingUIDs(TDicomAttributes &attributes)
{
    const TImagesProtocolData2 study = FProtocolData ? FProtocolData->ProtocolData() : TImagesProtocolData2();
    const int series = FIsobrDataID.NumberSerii, image = FIsobrDataID.NumberIsobr;
    std::string studyUID, instanceUID;
    if (study.DatabaseID != 0) {
        const std::string &root = DicomImplementation().ClassUID,
                          card = CardName(study, study.NumberKartProt);
        // No card has the number 0.
        studyUID = study.DatabaseID > 0 ? JoinUID(root, 0, card, study.NumberIsslProt)
                                        : JoinUID(root, card, study.NumberIsslProt);
        // Films and stills are numbered apart.
        instanceUID = FIsKino ? JoinUID(studyUID, series, image, 1) : JoinUID(studyUID, series, image);
    } else {
        if (FMadeInstanceUID.empty())
            FMadeInstanceUID = NewUID();
        studyUID = FProtocolData ? FProtocolData->MadeStudyUID() : JoinUID(FMadeInstanceUID, 1);
        instanceUID = FMadeInstanceUID;
    }
    std::string seriesUID = FSeriesData ? FSeriesData->SeriesData().SeriesUID.toStdString() : std::string();
    if (seriesUID.empty() || study.DatabaseID != 0)
        seriesUID = JoinUID(studyUID, series);
    const auto add = [&attributes](std::uint16_t group, std::uint16_t element, const std::string &uid) {
        if (TrimControlChars(attributes.GetString(group, element)).empty())
            attributes.AddVariant(group, element, uid);
    };
    add(0x0020, 0x000D, studyUID);
    add(0x0020, 0x000E, seriesUID);
    add(0x0008, 0x0018, instanceUID);
}

// The numbers that files bring can repeat in one study.
void TIsobr::NameIfWithoutUID()
{
    const std::scoped_lock lock(FLock);
    if (!FDicomDataSet || !ReadIdentity(FDicomDataSet->Attributes()).UID.empty())
        return;
    const std::string uid = NewUID();
    SetIdentity({uid, uid, {}});
}

// Records without a UID have left under that of their numbers, which the first of them keeps.
bool TIsobr::NameApartFrom(std::set<std::string> &taken)
{
    const std::scoped_lock lock(FLock);
    if (FDicomDataSet && !ReadIdentity(FDicomDataSet->Attributes()).UID.empty())
        return false;
    TDicomAttributes made;
    AddMissingUIDs(made);
    const std::string ofNumbers = ReadIdentity(made).UID;
    if (taken.insert(ofNumbers).second)
        return false;
    if (!FDicomDataSet) {
        auto header = CreateDicomDatasetFromProtocol();
        header->Attributes().Remove(0x0020, 0x000E); // as in records
        TakeDicomHeader(std::move(header));
    }
    const std::string uid = UIDOfText(ofNumbers + ' ' + FIsobrDBID.GetIDStr().toStdString());
    SetIdentity({uid, uid, {}});
    return true;
}

void TIsobr::SetIdentity(const TObjectIdentity &object)
{
    FDicomHeaderData.SOPInstanceUID = QString::fromStdString(object.UID);
    if (FDicomDataSet)
        WriteIdentity(FDicomDataSet->Attributes(), object);
    else
        FChangedObject = object;
}

// For colours that reading has made of others, which are gone. A film has the UID of its first frame.
void TIsobr::NameConvertedPixels()
{
    if (!FDicomDataSet)
        return;
    TObjectIdentity object = ReadIdentity(FDicomDataSet->Attributes());
    if (object.UID.empty())
        return;
    object.UID = UIDOfPixels(object, DigestOfPixels(FDIB.Bits.Span(), Width(), Height(), BitCount()));
    SetIdentity(object);
}

void TIsobr::BecomeNewObject()
{
    const std::string uid = NewUID();
    SetIdentity({uid, uid, {}});
    FExportedPixels = FPixelChanges;
}
