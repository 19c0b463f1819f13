#include "archive/image_saver.h"

#include "archive/local_images.h"
#include "image_model/formats/dicom_text_record.h"
#include "image_model/image/study_item.h"
#include "platform/byte_stream.h"

#include <QFile>
#include <QScopeGuard>

#include <utility>

namespace {

// Runs with the image's lock held: what the user changes afterwards counts as not saved.
template <class TWork>
void TakeUnmodified(TIsobr &image, TWork &&work)
{
    image.Lock();
    const auto unlock = qScopeGuard([&image] { image.UnLock(); });
    work();
    image.SetModified(false);
}

template <class TWork>
void OrModified(TIsobr &image, TWork &&work)
{
    try {
        work();
    } catch (...) {
        image.SetModified(true);
        throw;
    }
}

std::unique_ptr<TDicomDataset> CopyHeader(TIsobr &image)
{
    return image.DicomDataset() ? ParseDicomDatasetText(image.GetDicomDatasetText())
                                : image.CreateDicomDatasetFromProtocol();
}

} // namespace

TImageSaver::TImageSaver(const TSaveImagesDatabases &databases, std::function<bool()> cancelled)
    : FRISDatabase(databases.Host),
      FVolumes(FRISDatabase, std::move(cancelled)),
      FDicomArchive(databases.DicomArchive.isEmpty()
                        ? nullptr
                        : std::make_unique<TDatabasePACS>(databases.DicomArchive))
{
}

TImageSaver::~TImageSaver()
{
    UnlockStudy();
}

void TImageSaver::Begin(const IIsobr &image)
{
    FProgress = {.Image = image, .OldID = image->IsobrDBID()};
}

void TImageSaver::Save()
{
    const IProtocolItem study = FProgress.Image->Protocol();
    if (!study)
        throw std::runtime_error("Изображение не относится ни к одному исследованию.");
    if (!FStudy || FStudy->Item != study) {
        FinishStudy();
        TakeStudy(study);
    }
    if (FProgress.Image->IsSavedBD() && !FProgress.Known)
        SaveProperties();
    else
        SaveNewImage();
}

void TImageSaver::TakeStudy(const IProtocolItem &study)
{
    const TImagesProtocolData2 &data = study->ProtocolData();
    const TLoadImageProtocolData known = FRISDatabase.GetLoadImagesProtocolData(
        {data.DatabaseID, data.NumberKartProt, data.NumberIsslProt, data.ProtocolType});
    study->LocalDB().LockDatabase();
    FStudy = {.Item = study, .Locked = true};
    FStudy->LocalDBCurrent =
        known.ImageDBFilesList.empty() || study->LocalDB().IsCurrent(known.DateTimeImgUpdate);
}

void TImageSaver::FinishStudy()
{
    if (!FStudy)
        return;
    NotifyStudy();
    FStudy.reset();
}

void TImageSaver::UnlockStudy()
{
    if (FStudy && std::exchange(FStudy->Locked, false))
        FStudy->Item->LocalDB().UnLockDatabase();
}

void TImageSaver::NotifyStudy()
{
    const auto unlock = qScopeGuard([this] { UnlockStudy(); });
    const TImagesProtocolData2 &data = FStudy->Item->ProtocolData();
    const auto update = FRISDatabase.SetProtocolImagesUpdateDateTime(data.ProtocolType, data.NumberKartProt,
                                                                     data.NumberIsslProt);
    FStudy->Item->LocalDB().SetProtocolDateTimeUpdated(FStudy->LocalDBCurrent ? update.DateTime : 0);
    if (!update.ImageDBVolumes.isEmpty() && OnStudySaved)
        OnStudySaved({data.ProtocolType, data.NumberKartProt, data.NumberIsslProt, update.ImageDBVolumes});
}

void TImageSaver::SaveProperties()
{
    TIsobr &image = *FProgress.Image;
    std::string properties;
    TakeUnmodified(image, [&] { properties = image.ImageProperties(); });
    OrModified(image, [&] {
        const TIsobrDBID &id = image.IsobrDBID();
        if (id.DBVersion != 2 || !FVolumes.UpdateImageProperties(id, properties)) {
            if (!FProperties)
                FProperties =
                    std::make_unique<TdtmDBImageProps>(FRISDatabase.GetImagePropertiesDatabaseName());
            FProperties->UpdateImageProperties(id, FStudy->Item->GetProtocolIDStr(), properties);
        }
        FStudy->Item->LocalDB().UpdateImageProps(image);
    });
}

void TImageSaver::SaveNewImage()
{
    if (!FProgress.Known)
        OrModified(*FProgress.Image, [this] {
            if (!FProgress.Stored)
                WriteToVolume();
            const TImagesProtocolData2 &study = FStudy->Item->ProtocolData();
            for (const int volume : FProgress.Stored->Volumes)
                if (!FStudy->Volumes.contains(volume)) {
                    FRISDatabase.UpdateProtocolAfterSaveImage(study.ProtocolType, study.NumberKartProt,
                                                              study.NumberIsslProt, QString::number(volume));
                    FStudy->Volumes.insert(volume);
                }
            if (FDicomArchive && !FProgress.InArchive)
                EnterIntoArchive();
        });
    FileLocally();
}

void TImageSaver::WriteToVolume()
{
    TIsobr &image = *FProgress.Image;
    const TImgRef pixels(image);
    TFileStream record(FStudy->Item->LocalDB().GetImageArchiveFileName(FProgress.OldID), TFileMode::Create);
    QFile::remove(record.FileName()); // nothing of it shall be left, however this ends
    TImageSaveDBParams params;
    TakeUnmodified(image, [&] {
        const TIsobrDataID id = image.DataID();
        params = {id.NumberSerii, id.NumberIsobr, image.IsKino(), id.DateTime, id.Marker};
        if (FDicomArchive)
            FProgress.Header = CopyHeader(image);
        image.SaveImageToArhiveStream(record);
    });
    FProgress.Stored = FVolumes.SaveImageToDatabase(FStudy->Item->GetProtocolIDStr(), params, record);
}

void TImageSaver::EnterIntoArchive()
{
    std::int64_t entry = -1;
    FDicomArchive->InsertImage(*FProgress.Header, FStudy->Item->GetProtocolIDStr(), entry);
    if (entry >= 0)
        FDicomArchive->UpdateImageDBID(entry, FProgress.Stored->ID.GetIDStr());
    FProgress.InArchive = true;
}

// From here the image is saved, whatever becomes of its local copy.
void TImageSaver::FileLocally()
{
    TIsobr &image = *FProgress.Image;
    image.SetIsobrDBID(FProgress.Stored->ID);
    image.SetIsSavedBD(true);
    FProgress.Known = true;
    FStudy->Item->LocalDB().SaveImageToLocalDBFromTempDB(image, FProgress.OldID);
}

void TImageSaver::GiveUp()
{
    const TProgress progress = std::exchange(FProgress, {});
    if (progress.Known)
        FStudy->LocalDBCurrent = false; // it lacks this image
    else if (progress.Stored)
        TdtbSaveImagesFB::DeleteSavedImage(*progress.Stored);
}
