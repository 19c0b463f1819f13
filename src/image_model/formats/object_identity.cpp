#include "dicom/dataset.h"
#include "dicom/new_uid.h"
#include "image_model/image/isobr.h"
#include "image_model/image/study_item.h"

#include <QCryptographicHash>

// Under which UID an image leaves. To every archive other pixels are another object: under the
// old UID it would drop them or replace the original. The same pixels always get the same UID,
// also after the image was closed and opened again.

namespace {

std::string DigestOfPixels(TIsobr &image)
{
    QCryptographicHash hash(QCryptographicHash::Sha1);
    for (const int size : {image.Width(), image.Height(), image.BitCount()})
        hash.addData(QByteArray::number(size) + ' ');
    const qsizetype length = (qsizetype{image.Width()} * image.BitCount() + 7) / 8;
    for (int y = 0; image.BitsPtr() && y < image.Height(); ++y) // the padding can be anything
        hash.addData({reinterpret_cast<const char *>(image.BitsPtr()) + std::ptrdiff_t{y} * image.WidthByte(),
                      length});
    return hash.result().toHex().toStdString();
}

} // namespace

const std::string &TIsobr::ChangedPixelsUID()
{
    const std::scoped_lock lock(FLock);
    if (!FExportedPixels)
        FExportedPixels = FPixelChanges;
    if (Empty() || FIsKino || *FExportedPixels == FPixelChanges)
        return FChangedPixelsUID;
    const TImgRef reference(*this);
    FExportedPixels = FPixelChanges;
    TDicomAttributes made;
    if (!FDicomDataSet)
        SetMadeUIDs(made);
    const std::string own = (FDicomDataSet ? FDicomDataSet->Attributes() : made).GetString(0x0008, 0x0018);
    const std::string digest = DigestOfPixels(*this);
    std::string origin = own, originDigest;
    if (FLocalDBFile) { // as it was opened, or saved last: by now the pixels can be those again
        TIsobr stored;
        stored.LoadFromLocalDBStream(FLocalDBFile, FLocalDBPosition, {});
        const TImgRef storedPixels(stored);
        originDigest = DigestOfPixels(stored);
        if (stored.FDicomDataSet)
            origin = stored.FDicomDataSet->ImageUID();
    }
    const std::string uid = digest == originDigest ? origin : UIDOfText(origin + ' ' + digest);
    FChangedPixelsUID = uid == own ? std::string() : uid;
    return FChangedPixelsUID;
}

// Numbers name an image within its database only. Everywhere else they repeat: there the study
// keeps one UID, of which its series have theirs, and the image its own.
void TIsobr::SetMadeUIDs(TDicomAttributes &attributes)
{
    const TImagesProtocolData2 study = FProtocolData ? FProtocolData->ProtocolData() : TImagesProtocolData2();
    const int series = FIsobrDataID.NumberSerii, image = FIsobrDataID.NumberIsobr;
    std::string studyUID, instanceUID;
    if (study.DatabaseID != 0) {
        studyUID = JoinUID(DicomImplementation().ClassUID, study.NumberKartProt, study.NumberIsslProt);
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
    attributes.AddVariant(0x0020, 0x000D, studyUID);
    attributes.AddVariant(0x0020, 0x000E, seriesUID);
    attributes.AddVariant(0x0008, 0x0018, instanceUID);
}

void TIsobr::SetInstanceUID(const std::string &uid)
{
    FDicomHeaderData.SOPInstanceUID = QString::fromStdString(uid);
    if (FDicomDataSet)
        FDicomDataSet->Attributes().AddVariant(0x0008, 0x0018, uid);
    else
        FChangedPixelsUID = uid;
}

void TIsobr::BecomeNewObject()
{
    SetInstanceUID(NewUID());
    FExportedPixels = FPixelChanges;
}
