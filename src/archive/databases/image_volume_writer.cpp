/*
 * Writes images into the database of the current volume and changes the stored properties of
 * images there. A save reserves room for a part, writes its data as a blob, and repeats this until
 * the stream ends; then it inserts the rows and commits. Reservations run in a transaction of
 * their own, while blobs and rows share the volume's main one, which stays open from the first
 * blob to the commit. When a volume is full, the next one is requested and the remaining parts go
 * there, each part holding on to its own volume. After an error the volume is dropped, and the
 * next call opens it anew.
 */
#include "archive/databases/image_volume_writer.h"

#include "archive/databases/database_ris.h"
#include "archive/databases/image_server.h"
#include "database/database_error.h"
#include "platform/errors.h"
#include "platform/files/byte_stream.h"
#include "platform/ticks.h"

#include <algorithm>
#include <thread>

#include <ibase.h>

namespace {

// An image of 150 MiB becomes parts of 64, 64 and 22 MiB.
constexpr std::int64_t LargestPart = 64 << 20; // all programs of the family cut here
constexpr std::size_t CopyBufferSize = 1 << 20;
constexpr std::uint32_t ReservePause = 5;
constexpr std::chrono::milliseconds SavePause{10}, BusyPause{100};
constexpr int DefaultImageServerPort = 1139;

// What RESERV_SAVE_IMG answers.
enum TReserveStatus : int {
    rsReserved = 0,
    rsNoVolumeNumber = -1,
    rsBusy = -2,
    rsVolumeFull = -3,
    rsUnknownVersion = -4
};

// BusyTimeout can be changed while the program runs, so it is read afresh at each check.
std::uint32_t BusyLimit()
{
    return static_cast<std::uint32_t>(TdtbSaveImagesFB::BusyTimeout.count());
}

// By somebody who saves at the same time.
bool IsRowLocked(const EIBError &error)
{
    return error.ErrorCode() == isc_lock_conflict || error.ErrorCode() == isc_deadlock;
}

} // namespace

class TdtbSaveImagesFB::TVolume : public TdtbImagesFB {
public:
    // Throws when the database carries another number than the list of volumes gives it, so an
    // object that exists has passed this check.
    explicit TVolume(const TDatabaseRIS::TVolume &volume)
        : TdtbImagesFB(volume.DatabaseName, false), ID(volume.ID)
    {
        SetTransactionParams(FReservation.Params, false);
        StartTransaction();
        CheckNumber();
    }

    const QString &Name() { return dtbImages().DatabaseName; }

    struct TReservation {
        int Status = 0, VolumeID = 0;
    };
    // In a transaction of its own: the image's data is under way in the other one.
    TReservation Reserve(std::int64_t size)
    {
        // Committed at once, so that other writers need not wait while the blob is being written.
        FReservation.StartTransaction();
        TIBSQL query(dtbImages(), FReservation, "select * from RESERV_SAVE_IMG(:ImgS)");
        query.SetParam(0, static_cast<qlonglong>(size));
        try {
            ExecQueryRetry(query,
                           "Запись изображения в базу данных заблокирована. Превышен интервал ожидания.\r\n",
                           BusyLimit(), ReservePause);
            const TReservation answer{query.Fields(0).AsInteger(), query.Fields(1).AsInteger()};
            query.Close();
            FReservation.Commit();
            return answer;
        } catch (...) {
            // A failed commit can also lead here, so the state is asked before rolling back.
            if (FReservation.Active())
                FReservation.Rollback();
            throw;
        }
    }

    // Reads on from the stream's present position, which is how successive calls get successive
    // parts. The transaction stays open on return: until a row refers to the blob, only this
    // transaction holds it, and a rollback discards it.
    TBlobID WriteBlob(TByteStream &source, std::int64_t size)
    {
        StartTransaction();
        TIBBlobWriter blob(dtbImages(), trnImages());
        // A part of 2.5 MiB goes in pieces of 1, 1 and 0.5 MiB; a small image gets a buffer of
        // just its own size.
        std::vector<char> buffer(std::min<std::size_t>(CopyBufferSize, static_cast<std::size_t>(size)));
        while (size > 0) {
            const std::size_t count = std::min<std::size_t>(buffer.size(), static_cast<std::size_t>(size));
            source.ReadExactly(buffer.data(), count);
            blob.Write(buffer.data(), count);
            size -= static_cast<std::int64_t>(count);
        }
        return blob.Finish();
    }

    // The new row's ID.
    int SaveNewImage(const QString &protocolID, const TImageSaveDBParams &params, TBlobID data)
    {
        return ExecSave("select * from SAVE_NEW_IMAGE(:Prot_ID,:SerN,:ImgN,:Kino,:ImgDT,:Img,:M)",
                        {protocolID, params.SeriesNumber, params.ImageNumber, int{params.IsKino},
                         params.DateTime, QVariant::fromValue(data), params.Marker});
    }

    // The row names the image by its volume, number and study, so the image's own row must have
    // been saved before, even when it lies in another volume.
    void SaveImageNextPart(const TIsobrDBID &image, const QString &protocolID, TBlobID data)
    {
        ExecSave("select * from SAVE_IMAGE_NEXT_PART(:VID,:IID,:INPD,:DS)",
                 {image.DBNumber, image.ID, protocolID, QVariant::fromValue(data)});
    }

    void UpdateImageProperties(const TPropertiesChange &change)
    {
        StartTransaction();
        {
            // The lock keeps the row unchanged between the check and the update. With A known and
            // B new, a stored A or B passes, while a stored C throws unless others are to be
            // replaced.
            TIBSQL stored(dtbImages(), trnImages(), SelectProperties + " with lock");
            stored.SetParam(0, change.Image.ID);
            stored.SetParam(1, change.ProtocolID);
            ExecWhenFree(stored);
            change.Check(StoredProperties(stored));
        }
        Exec("update IMAGES SET IMAGE_PROPS=:IMGP WHERE ID=:ID and PROTOCOL_ID=:PID",
             {QByteArray::fromStdString(change.New), change.Image.ID, change.ProtocolID});
        CommitTransaction();
    }

    const int ID;

private:
    // Image IDs contain the volume number, so a database under a wrong number would give its
    // images wrong IDs.
    void CheckNumber()
    {
        TIBSQL query(dtbImages(), trnImages(), "select ID from N_DISK");
        query.ExecQuery();
        if (query.Eof())
            RaiseDatabaseError("Не установлен номер текущей БД изображений \"%1\".", Name());
        const int number = query.Fields(0).AsInteger();
        if (number != ID)
            throw std::runtime_error(
                QString("Номер текущей БД изображений \"%1\" (%2) не соответствует номеру в БД РИС (%3).")
                    .arg(Name(), QString::number(number), QString::number(ID))
                    .toStdString());
        query.Close();
        CommitTransaction();
    }

    int ExecSave(const QString &sql, std::initializer_list<QVariant> params)
    {
        TIBSQL query(dtbImages(), trnImages(), sql);
        // Values are bound by position: their order must be that of the parameters in the
        // statement.
        for (int i = 0; const QVariant &param : params)
            query.SetParam(i++, param);
        ExecWhenFree(query);
        return query.Eof() ? 0 : query.Fields(0).AsInteger();
    }

    // Tries at least once, then again after each pause while another writer holds the row. Other
    // errors, and a lock that outlasts the limit, go to the caller.
    static void ExecWhenFree(TIBSQL &query)
    {
        for (std::uint32_t start = TickCount();;) {
            try {
                query.ExecQuery();
                return;
            } catch (const EIBError &error) {
                if (!IsRowLocked(error) || TicksElapsed(start, BusyLimit()))
                    throw;
            }
            std::this_thread::sleep_for(SavePause);
        }
    }

    // Needs the connection of the base class, which is built before this member and destroyed
    // after it.
    TIBTransaction FReservation{dtbImages()};
};

TdtbSaveImagesFB::TdtbSaveImagesFB(TDatabaseRIS &risDatabase, std::function<bool()> cancelled)
    : FRISDatabase(risDatabase), FCancelled(std::move(cancelled))
{
}

TdtbSaveImagesFB::~TdtbSaveImagesFB() = default;

void TdtbSaveImagesFB::CheckCancelled() const
{
    if (FCancelled && FCancelled())
        throw ECancelled("Запись изображений в базу данных прервана.");
}

// A volume that is still the current one stays open: parts of an image may be under way in it.
void TdtbSaveImagesFB::OpenCurrentVolume()
{
    const TDatabaseRIS::TVolume current = FRISDatabase.GetNameCurrentDatabaseImages();
    // The old volume lives on while parts of an image refer to it, so its open transaction is not
    // lost by the change.
    if (!FVolume || FVolume->ID != current.ID || FVolume->Name() != current.DatabaseName)
        FVolume = std::make_shared<TVolume>(current);
}

void TdtbSaveImagesFB::RequestNextVolume()
{
    const QString host = FRISDatabase.GetARMConfigString(ImageModuleSection, "ImageServerHost", "Localhost");
    const int port =
        FRISDatabase.GetARMConfigInteger(ImageModuleSection, "ImageServerPort", DefaultImageServerPort);
    RequestNewImageVolume(host, port, FCancelled);
}

// The volume that takes the next part; it is FVolume then.
int TdtbSaveImagesFB::ReserveSaveImage(std::int64_t size)
{
    std::uint32_t start = TickCount();
    // Ensures one request per full volume. If volume 7 is full and still current after the
    // request, the loop waits; if 8 has become current and is full too, a new request follows.
    // Holding the pointer also keeps its address from being reused, which the comparison relies
    // on.
    std::shared_ptr<TVolume> full; // for which the next one was made
    for (;;) {
        const auto [status, volumeID] = FVolume->Reserve(size);
        switch (status) {
        case rsReserved:
            return volumeID;
        case rsVolumeFull:
            if (full != FVolume) {
                RequestNextVolume();
                full = FVolume;
                // The time spent on making the new volume does not count towards the limit.
                start = TickCount();
                OpenCurrentVolume();
                continue;
            }
            break; // the host has not changed over yet
        case rsBusy:
            break;
        case rsNoVolumeNumber:
            RaiseDatabaseError("Не установлен № тома базы данных изображений \"%1\".", FVolume->Name());
        case rsUnknownVersion:
            RaiseDatabaseError("Неизвестная версия базы данных изображений \"%1\".", FVolume->Name());
        default:
            RaiseDatabaseError("Неизвестная ошибка записи изображения в базу данных \"%1\".",
                               FVolume->Name());
        }
        if (TicksElapsed(start, BusyLimit()))
            RaiseDatabaseError(
                "Запись в базу данных изображений \"%1\" запрещена. Превышен интервал ожидания",
                FVolume->Name());
        CheckCancelled();
        std::this_thread::sleep_for(BusyPause);
        // Another program may have had the volume changed during the pause.
        OpenCurrentVolume();
    }
}

// An empty stream gives no parts and leaves volumeID as it was.
std::vector<TdtbSaveImagesFB::TPart> TdtbSaveImagesFB::WriteParts(TByteStream &image, int &volumeID)
{
    std::vector<TPart> parts;
    image.SetPosition(0);
    for (std::int64_t left = image.Size(); left > 0;) {
        const std::int64_t size = std::min(left, LargestPart);
        const int reserved = ReserveSaveImage(size);
        if (parts.empty())
            volumeID = reserved;
        // FVolume may be read only after the reservation, which can have replaced it.
        parts.push_back({FVolume, FVolume->WriteBlob(image, size)});
        left -= size;
    }
    return parts;
}

// The data travels first, which takes long and holds no rows. The rows come at the end, that of the
// image last of all: a program that ends in between leaves no cut off image.
TVolumeImage
TdtbSaveImagesFB::SaveImageToDatabase(const QString &protocolID, const TImageSaveDBParams &params,
                                      TByteStream &image,
                                      const std::function<void(const TVolumeImage &)> &beforeCommit)
{
    try {
        // Comes first, so that repeating a save whose commit ended unclearly does not store the
        // image twice. If the removal fails, nothing new is written.
        DeleteDoubtfulImage();
        if (!FVolume)
            OpenCurrentVolume();
        int volumeID = 0;
        const std::vector<TPart> parts = WriteParts(image, volumeID);
        TVolumeImage saved;
        saved.ProtocolID = protocolID;
        for (const auto &[volume, data] : parts) {
            if (saved.Volumes.empty())
                saved.ID =
                    TIsobrDBID::CreateIDIsobrVer2(volume->SaveNewImage(protocolID, params, data), volumeID);
            else
                volume->SaveImageNextPart(saved.ID, protocolID, data);
            // Parts in volumes 7, 7 and 8 give the list 7, 8. Comparing with the last name is
            // enough, as parts of one volume follow each other.
            if (saved.VolumeNames.empty() || saved.VolumeNames.back() != volume->Name()) {
                saved.Volumes.push_back(saved.Volumes.empty() ? volumeID : volume->ID);
                saved.VolumeNames.push_back(volume->Name());
            }
        }
        if (beforeCommit)
            beforeCommit(saved);
        // Set before the first commit, because from there on a failure can leave some volumes
        // committed. If 8 is committed and 7 then fails, this record survives the handler below
        // and tells what to remove.
        FDoubtful = saved;
        for (auto part = parts.rbegin(); part != parts.rend(); ++part)
            part->Volume->CommitTransaction();
        FDoubtful.reset();
        return saved;
    } catch (...) {
        // The parts are already gone with the try block, so this releases the last hold on the
        // volume.
        FVolume.reset(); // and what is under way in it
        throw;
    }
}

// Uses fresh connections, so it works after the writer's own has broken. Each volume is committed
// by itself, the one with the image's row first.
void TdtbSaveImagesFB::DeleteSavedImage(const TVolumeImage &image)
{
    for (const QString &name : image.VolumeNames) {
        TdtbImagesFB volume(name, false);
        if (name == image.VolumeNames.front())
            volume.DeleteImage(image.ID, image.ProtocolID);
        else
            volume.DeleteImageParts(image.ID,
                                    image.ProtocolID); // the image with this number is another one there
        volume.CommitTransaction();
    }
}

void TdtbSaveImagesFB::DeleteDoubtfulImage()
{
    if (FDoubtful)
        DeleteSavedImage(*FDoubtful);
    // Reached only when the deletion succeeded; otherwise the record stays for another attempt.
    FDoubtful.reset();
}

bool TdtbSaveImagesFB::UpdateImageProperties(const TPropertiesChange &change)
{
    try {
        OpenCurrentVolume(); // in one that was closed since the last image nobody looks for changes
        if (change.Image.DBNumber != FVolume->ID)
            return false;
        FVolume->UpdateImageProperties(change);
        return true;
    } catch (...) {
        // Also ends the transaction that may still hold the row's lock, for instance after a
        // failed check.
        FVolume.reset();
        throw;
    }
}
