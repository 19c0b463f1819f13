/*
 * Saves images in steps and notes in FProgress how far the one in hand has come, so that Save can
 * be repeated after a failure. The order of calls is Begin, then Save until it succeeds or GiveUp,
 * and FinishStudy after the last image. A new image goes to a volume, then into the DICOM archive
 * if there is one, then into the local copy; an image already saved only has its properties
 * updated. FStudy and FStudyVolumes live on over successive images of the same study.
 */
#include "archive/image_saver.h"

#include "archive/local_images.h"
#include "dicom/dataset.h"
#include "image_model/study/study_item.h"
#include "platform/files/byte_stream.h"
#include "platform/main_thread.h"

#include <QFile>

namespace {

// Where the user draws: what is changed afterwards counts as not saved.
template <class TWork>
void TakeUnmodified(TIsobr &image, TWork &&work)
{
    // Reading and resetting are one run on the main thread: a change drawn between the two would
    // be taken for saved.
    RunOnMainThread([&] {
        work();
        image.SetModified(false);
    });
}

// Puts back the mark that TakeUnmodified cleared when a later step of saving fails; otherwise the
// user's changes would look saved.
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

} // namespace

// Without an archive name FDicomArchive stays null, and the archive steps test just that.
TImageSaver::TImageSaver(const TSaveImagesDatabases &databases, std::function<bool()> cancelled)
    : FRISDatabase(databases.Host),
      FVolumes(FRISDatabase, std::move(cancelled)),
      FDicomArchive(databases.DicomArchive.isEmpty()
                        ? nullptr
                        : std::make_unique<TDatabasePACS>(databases.DicomArchive))
{
}

// OnStudySaved is not called from here; FinishStudy has to come before.
TImageSaver::~TImageSaver() = default;

void TImageSaver::Begin(const IIsobr &image)
{
    // Replaces the whole record, so ReplaceOthers and the finished steps of the previous image do
    // not carry over. OldID is kept because the local copy knows the image by it until
    // FileLocally.
    FProgress = {.Image = image, .OldID = image->IsobrDBID()};
}

void TImageSaver::TakeStudy()
{
    const IProtocolItem study = FProgress.Image->Protocol();
    // FStudy is still set after an exception inside FinishStudy. A finished one takes no more
    // images, even of the same study, so it is replaced.
    if (!FStudy || FStudy->Study() != study || FStudy->Finished()) {
        FinishStudy();
        FStudy.emplace(FRISDatabase, study);
    }
}

void TImageSaver::Save()
{
    TakeStudy();
    if (FProgress.Image->IsSavedBD())
        SaveProperties();
    else
        SaveNewImage();
}

void TImageSaver::FinishStudy()
{
    if (!FStudy)
        return;
    const TDatabaseRIS::TImagesUpdate update = FStudy->Finish();
    const TImagesProtocolData2 &data = FStudy->Study()->ProtocolData();
    if (!update.ImageDBVolumes.isEmpty() && OnStudySaved)
        OnStudySaved({data.ProtocolType, data.NumberKartProt, data.NumberIsslProt, update.ImageDBVolumes});
    // Reached only when all went well: after an exception above FStudy remains and the call can be
    // repeated. The volumes are forgotten with the study, as they were told for that one alone.
    FStudy.reset();
    FStudyVolumes.clear();
}

void TImageSaver::LetGoOfStudy()
{
    try {
        FinishStudy();
    } catch (const std::exception &) {
        // The study is free; the host is told when the next one is finished.
    }
}

void TImageSaver::SaveProperties()
{
    TIsobr &image = *FProgress.Image;
    TPropertiesChange change{image.IsobrDBID(),
                             FStudy->Study()->GetProtocolIDStr(),
                             FStudy->Study()->LocalDB().KnownProperties(image.IsobrDBID()),
                             {},
                             FProgress.ReplaceOthers};
    TakeUnmodified(image, [&] { change.New = image.ImageProperties(); });
    OrModified(image, [&] {
        // The current volumes are tried first. Where they do not take the change, or the ID is of
        // another version than 2, it goes to the properties database.
        if (change.Image.DBVersion != 2 || !FVolumes.UpdateImageProperties(change))
            SavePropertiesOfClosedVolume(change);
    });
    // Outside OrModified: the databases have the new properties by now, so a failure here does not
    // mark the image as modified.
    FStudy->ChangeLocalDB([&](TldbProtocolImages &copy) { copy.UpdateImageProps(change.Image, change.New); });
}

void TImageSaver::SavePropertiesOfClosedVolume(const TPropertiesChange &change)
{
    if (!FProperties)
        FProperties = std::make_unique<TdtmDBImageProps>(FRISDatabase.GetImagePropertiesDatabaseName());
    // The function supplies the properties as the closed volume has them, or those last known here
    // when that volume cannot be asked.
    FProperties->UpdateImageProperties(change, [&] {
        const std::vector<QString> volume = FRISDatabase.VolumeNames(QString::number(change.Image.DBNumber));
        if (change.Image.DBVersion != 2 || volume.empty())
            return change.Known; // closed long before this image was opened
        if (!FClosedVolume || FClosedVolume->dtbImages().DatabaseName != volume.front())
            FClosedVolume = std::make_unique<TdtbImagesFB>(volume.front(), true);
        return FClosedVolume->ReadImageProperties(change.Image, change.ProtocolID);
    });
}

void TImageSaver::SaveNewImage()
{
    OrModified(*FProgress.Image, [this] {
        // Each step is skipped once done. If the archive fails, Stored is already set, and the
        // next Save starts with EnterIntoArchive instead of writing the pixels again.
        if (!FProgress.Stored)
            WriteToVolume();
        if (FDicomArchive && !FProgress.InArchive)
            EnterIntoArchive();
    });
    FileLocally();
}

void TImageSaver::WriteToVolume()
{
    TIsobr &image = *FProgress.Image;
    const TImgRef pixels(image);
    TFileStream record(FStudy->Study()->LocalDB().GetImageArchiveFileName(FProgress.OldID),
                       TFileMode::Create);
    // An open file outlives its name, so the record can still be written and read through the
    // stream.
    QFile::remove(record.FileName()); // nothing of it shall be left, however this ends
    TImageSaveDBParams params;
    TIsobr::TArchiveHead head;
    image.FindIdentity(); // not where the user draws
    // All is copied in one run, so that header, head and properties show the same state of the
    // image. Header and LocalProperties go into FProgress because the steps that need them may run
    // in a later Save.
    TakeUnmodified(image, [&] {
        const TIsobrDataID id = image.DataID();
        params = {id.NumberSerii, id.NumberIsobr, image.IsKino(), id.DateTime, id.Marker};
        if (FDicomArchive)
            FProgress.Header = image.CopyHeader();
        head = image.GetArchiveHead();
        FProgress.LocalProperties = image.GetImagePropertiesLocalDB();
    });
    image.SaveImageToArhiveStream(record, head);
    FProgress.Stored = FVolumes.SaveImageToDatabase(
        FStudy->Study()->GetProtocolIDStr(), params, record,
        [this](const TVolumeImage &stored) { TellHostOfVolumes(stored.Volumes); });
}

// Before the image is there: should the program end in between, a volume is looked through in vain.
// The other way round nobody would find the image, and it would be saved once more.
void TImageSaver::TellHostOfVolumes(const std::vector<int> &volumes)
{
    const TImagesProtocolData2 &study = FStudy->Study()->ProtocolData();
    for (const int volume : volumes)
        if (!FStudyVolumes.contains(volume)) {
            // The volume is noted only after the host has taken it, so a failure is made good next
            // time. With 4 noted and volumes 4 and 5 given, only 5 is sent.
            FRISDatabase.UpdateProtocolAfterSaveImage(study.ProtocolType, study.NumberKartProt,
                                                      study.NumberIsslProt, QString::number(volume));
            FStudyVolumes.insert(volume);
        }
}

// In one piece: an entry without its image would stay for ever.
void TImageSaver::EnterIntoArchive()
{
    TDatabaseWork work(*FDicomArchive);
    // Stays negative when the insert yields no entry; then there is nothing to link with the
    // image's ID. Zero is a valid entry.
    std::int64_t entry = -1;
    FDicomArchive->InsertImage(*FProgress.Header, FStudy->Study()->GetProtocolIDStr(), entry);
    if (entry >= 0)
        FDicomArchive->UpdateImageDBID(entry, FProgress.Stored->ID.GetIDStr());
    work.Commit();
    // Set after the commit: an earlier failure leaves it false, and the next Save enters the image
    // anew.
    FProgress.InArchive = true;
}

void TImageSaver::FileLocally()
{
    TIsobr &image = *FProgress.Image;
    // The image takes its new ID first; the local copy is then given both, the old one to find
    // what it has under it.
    image.SetIsobrDBID(FProgress.Stored->ID);
    image.SetIsSavedBD(true);
    FStudy->ChangeLocalDB([&](TldbProtocolImages &copy) {
        copy.SaveImageToLocalDBFromTempDB(image, FProgress.OldID, FProgress.LocalProperties);
    });
}

void TImageSaver::GiveUp()
{
    FVolumes.DeleteDoubtfulImage();
    // Stored without IsSavedBD means that saving stopped after the volume had the image. One that
    // was saved before is left alone.
    if (FProgress.Stored && !FProgress.Image->IsSavedBD()) {
        TdtbSaveImagesFB::DeleteSavedImage(*FProgress.Stored);
        TakeStudy(); // somebody may have loaded the image meanwhile
    }
    // Leaves no image in hand, so Begin has to come before the next Save.
    FProgress = {};
}
