/*
 * Takes stored images out of the current volume, the properties database that serves closed
 * volumes, the DICOM archive and the local copy of their study. DeleteProtocolImages clears a
 * whole protocol while it holds the lock of the local copy. DeleteIsobrFromBD goes image by image
 * through TImageDeleter, which keeps its databases and the update of the study open for the images
 * that follow. On both ways the volume is committed only after the archive has done its part. The
 * update of a study ends when an image of another study comes, so FinishStudy has to follow the
 * last image.
 */
#include "archive/delete_images.h"

#include "archive/databases/dicom_archive_database.h"
#include "archive/databases/image_properties_database.h"
#include "archive/databases/image_volume.h"
#include "archive/local_images.h"
#include "archive/local_images_cleanup.h"
#include "archive/study_update.h"
#include "image_model/image/image_name.h"
#include "image_model/study/study_item.h"
#include "platform/errors.h"
#include "platform/text/exception_text.h"

#include <QScopeGuard>
#include <QStringList>

#include <optional>

namespace {

// Numbers are compared, not text: for volume 3 the list "12; 03;" gives true at its second item,
// and "13" alone gives false. An item that is no number raises only if it is reached: "3;x" is
// true, "x;3" raises.
bool NamesVolume(const QString &volumes, int volumeID)
{
    for (const QString &item : volumes.split(';')) {
        const QString volume = item.trimmed();
        if (volume.isEmpty())
            continue;
        bool valid = false;
        const int number = volume.toInt(&valid);
        if (!valid)
            throw std::runtime_error(
                QString("Неверный номер тома базы данных изображений: \"%1\".").arg(volume).toStdString());
        if (number == volumeID)
            return true;
    }
    return false;
}

// Volumes and archive file images under numbers of their own. When these are another protocol's,
// this one only shows its images: empty.
QString OwnImages(TDatabaseRIS &host, const TProtocolLoadDB_ID &protocol, const TLoadImageProtocolData &known)
{
    const auto storedUnder = [](TProtocolLoadDB_ID id, const TLoadImageProtocolData &data) {
        id.CardID = data.NumberKartImg;
        id.ProtocolID = data.NumberIsslImg;
        return id;
    };
    const auto key = [](const TProtocolLoadDB_ID &id) {
        return ProtocolIDToStr(id.ProtocolType, id.CardID, id.ProtocolID);
    };
    const TProtocolLoadDB_ID images = storedUnder(protocol, known);
    // Say protocol 5/10 keeps its images under 7/20. If the host knows a protocol 7/20 whose own
    // images are under 7/20 as well, the images are that one's and the result is empty. If it
    // knows none, or one that points elsewhere, the key of 7/20 is returned and its images may go.
    if (key(images) != key(protocol))
        if (const auto other = host.FindLoadImagesProtocolData(images);
            other && key(storedUnder(images, *other)) == key(images))
            return {};
    return key(images);
}

// Images of one study should come together: the order A, A, B ends two study updates, A, B, A ends
// three.
class TImageDeleter {
public:
    TImageDeleter(TIBDatabase &host, const QString &dicomArchive)
        : FRISDatabase(host), FCurrentVolume(FRISDatabase.GetNameCurrentDatabaseImages())
    {
        if (!dicomArchive.isEmpty())
            FDicomArchive.emplace(dicomArchive);
    }

    void Delete(TIsobr &image)
    {
        const IProtocolItem study = image.Protocol();
        // The previous study is finished before the image in hand is touched, so a failure there
        // leaves this image as it was.
        if (!FStudy || FStudy->Study() != study) {
            FinishStudy();
            FStudy.emplace(FRISDatabase, study);
        }
        // The archive knows an image by its ID alone, which may be a stranger's by now.
        if (image.IsSavedBD() && !image.IsSavedLocalDBOnly() && DeleteFromVolume(image))
            FDicomArchive->DeleteImage(image.IsobrDBID().GetIDStr());
        if (FVolume)
            FVolume->CommitTransaction(); // after the archive: a failure there keeps the image
        // Images that are not in the database, or only in the local one, skip the steps above and
        // lose just this copy.
        FStudy->ChangeLocalDB([&](TldbProtocolImages &copy) { copy.DeleteImage(image); });
        // Comes last: when a step above raises, the image still counts as saved and can be deleted
        // again.
        image.SetIsSavedBD(false);
    }

    const QStringList &Missing() const { return FMissing; } // which the current volume no longer had

    void FinishStudy()
    {
        if (!FStudy)
            return;
        // Lets go of the study even when Finish raises. A second call then returns at once, which
        // the cleanup in DeleteIsobrFromBD relies on when the failure came from here.
        const auto letGo = qScopeGuard([this] { FStudy.reset(); });
        try {
            FStudy->Finish();
        } catch (const std::exception &) { // stopped by the user, too
            throw std::runtime_error(
                ("Изображения удалены, но на других рабочих местах они могут быть ещё видны.\r\n"
                 + CurrentExceptionText())
                    .toStdString());
        }
    }

private:
    // True: the archive has an entry of it to delete.
    bool DeleteFromVolume(const TIsobr &image)
    {
        const TIsobrDBID id = image.IsobrDBID();
        const QString protocolID = image.Protocol()->GetProtocolIDStr();
        if (id.DBNumber == FCurrentVolume.ID) {
            if (!FVolume)
                FVolume.emplace(FCurrentVolume.DatabaseName, false);
            const bool wasThere = FVolume->DeleteImage(id, protocolID);
            // A row that was already gone does not stop the run. The image is noted for the
            // message at the end, and false keeps its ID from being deleted in the archive.
            if (!wasThere)
                FMissing += ImageName(image);
            return FDicomArchive && wasThere;
        }
        // Without an archive the closed volume is not even opened. When looking into it fails, the
        // image has not been listed as deleted yet.
        const bool isInArchive = FDicomArchive && IsInClosedVolume(id, protocolID);
        if (!FProperties)
            FProperties.emplace(FRISDatabase.GetImagePropertiesDatabaseName());
        FProperties->DeleteImage(id, protocolID);
        return isInArchive;
    }

    bool IsInClosedVolume(const TIsobrDBID &id, const QString &protocolID)
    {
        const std::vector<QString> volume = FRISDatabase.VolumeNames(QString::number(id.DBNumber));
        if (id.DBVersion != 2 || volume.empty())
            return true; // nobody gives its IDs any more
        // One closed volume is kept open at a time; an image from another one replaces it.
        if (!FClosedVolume || FClosedVolume->dtbImages().DatabaseName != volume.front())
            FClosedVolume.emplace(volume.front(), true);
        try {
            // Read only to see whether it raises; the properties themselves are dropped. Errors
            // other than EDeletedByOthers pass through and stop the deletion.
            FClosedVolume->ReadImageProperties(id, protocolID);
            return true;
        } catch (const EDeletedByOthers &) {
            return false;
        }
    }

    // Has to stand before FCurrentVolume, whose initial value is asked from it: members are
    // initialised in the order of declaration.
    TDatabaseRIS FRISDatabase;
    // Read once, so that all images of a run are compared with the same volume.
    const TDatabaseRIS::TVolume FCurrentVolume;
    std::optional<TdtbImagesFB> FVolume, FClosedVolume; // these open when needed
    std::optional<TdtmDBImageProps> FProperties;
    std::optional<TDatabasePACS> FDicomArchive;
    std::optional<TStudyUpdate> FStudy;
    QStringList FMissing;
};

} // namespace

void DeleteProtocolImages(TIBDatabase &host, const QString &dicomArchive, const TProtocolLoadDB_ID &protocol,
                          const QString &imageDBVolumes)
{
    TDatabaseRIS database(host);
    const TDatabaseRIS::TVolume current = database.GetNameCurrentDatabaseImages();
    // Without an entry at the host the images are looked for under the protocol's own numbers, and
    // there is no update time to set.
    const auto data = database.FindLoadImagesProtocolData(protocol);
    const QString images = data
                               ? OwnImages(database, protocol, *data)
                               : ProtocolIDToStr(protocol.ProtocolType, protocol.CardID, protocol.ProtocolID);
    // Read before anything is locked or deleted: a malformed list stops the call while all is
    // still in place.
    const bool inCurrent = NamesVolume(imageDBVolumes, current.ID);
    if (!images.isEmpty()) {
        // Who saves images of the protocol here would go on behind the deletion.
        TldbProtocolImages copy(protocol);
        copy.LockDatabase();
        const auto unlock = qScopeGuard([&] { copy.UnLockDatabase(); });
        // Copies on other workstations are outdated from the commit on, also those that are made meanwhile.
        TDatabaseWork update(database);
        if (data)
            database.SetProtocolImagesUpdateDateTime(protocol.ProtocolType, protocol.CardID,
                                                     protocol.ProtocolID);
        TdtbImagesFB volume(current.DatabaseName, false);
        if (inCurrent)
            volume.DeleteProtocolImages(images);
        if (!dicomArchive.isEmpty())
            TDatabasePACS::DeleteProtocolImagesFromDicomDB(dicomArchive, images);
        // The archive comes before both commits, so its failure leaves volume and host
        // uncommitted. The host follows the volume, so a failed commit of the volume does not
        // announce a change.
        volume.CommitTransaction();
        update.Commit();
    }
    // Stands outside the block because the guard there has to unlock the copy first. It also runs
    // when the images are another protocol's: the local copy goes in any case.
    DeleteLocalDBProtocol(protocol);
}

void DeleteIsobrFromBD(TIBDatabase &host, const QString &dicomArchive, const std::vector<IIsobr> &images,
                       const std::function<void(const IIsobr &)> &deleted)
{
    QStringList missing;
    try {
        TImageDeleter deleter(host, dicomArchive);
        try {
            for (const IIsobr &image : images) {
                deleter.Delete(*image);
                // Called for images that were already missing, too. An exception from it ends the
                // run like a failed deletion.
                deleted(image);
            }
        } catch (...) {
            try {
                // Has a handler of its own, so that the plain throw below passes on the first
                // exception and not one from here.
                deleter.FinishStudy(); // some images may be gone
            } catch (const std::exception &) {
                // What came first is told.
            }
            throw;
        }
        // Outside the inner try: a failure here is reported itself instead of being swallowed by
        // the cleanup.
        deleter.FinishStudy();
        missing = deleter.Missing();
    } catch (const std::exception &) {
        RaiseAgain("Ошибка удаления изображений из БАЗЫ ДАННЫХ.\r\n");
    }
    // Outside the try, so the caller gets EDeletedByOthers as it is, and only after all images
    // have had their turn.
    if (!missing.isEmpty())
        throw EDeletedByOthers(
            ("Этих изображений в базе данных уже не было:\r\n" + missing.join("\r\n")).toStdString());
}
