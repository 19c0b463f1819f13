/*
 * Keeps a folder per study with the images' data, an index of where they lie, and a record of
 * whose they are and how current. A Start or Prepare call locks the folder against other objects
 * and processes, images are then saved or read, and the matching Finish or UnPrepare call writes
 * what is due and unlocks. FCriticalSection orders the threads that share one object. A record
 * with date 0 marks a copy that is not to be relied on as complete. Images not yet stored
 * elsewhere go to a separate temporary file and need no folder lock.
 */
#include "archive/local_images.h"

#include "archive/images_file.h"
#include "archive/protocol_record.h"
#include "image_model/image/image_name.h"
#include "image_model/study/mammography.h"
#include "image_model/study/study_item.h"
#include "platform/errors.h"
#include "platform/files/folders.h"
#include "platform/files/temp_folder.h"
#include "platform/retry_pause.h"
#include "platform/text/exception_text.h"

#include <QDir>
#include <QScopeGuard>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <stdexcept>

#include <unistd.h>

namespace {

std::mutex RootLock;
QString Root;

[[noreturn]] void Raise(const QString &text)
{
    throw std::runtime_error(text.toStdString());
}

// What fails leaves no study locked.
template <class TWork>
auto OrUnlock(TFileLock &lock, TWork &&work)
{
    // After success the lock stays held; giving it up is left to the caller or to a later Finish
    // call.
    try {
        return work();
    } catch (...) {
        lock.Unlock();
        throw;
    }
}

} // namespace

QString LocalDBImagesRoot()
{
    const std::scoped_lock lock(RootLock);
    return Root.isEmpty() ? TempFolder() + "/kzTempDBIMG" : Root;
}

void SetLocalDBImagesRoot(const QString &folder)
{
    const std::scoped_lock lock(RootLock);
    Root = folder;
}

QString GetLocalDBProtocolPath(const TProtocolLoadDB_ID &protocol)
{
    const QString study =
        QString::asprintf("%d.%d.%d", protocol.ProtocolType, protocol.CardID, protocol.ProtocolID);
    const QString database =
        protocol.DatabaseID == -1 ? QString() : QString::number(protocol.DatabaseID) + '.';
    return LocalDBImagesRoot() + '/' + database + study;
}

TldbProtocolImages::TldbProtocolImages(const TProtocolLoadDB_ID &protocol, std::uint64_t hostRow)
    : FProtocolID(protocol),
      FHostRow(hostRow),
      FPathDBFiles(GetLocalDBProtocolPath(protocol)),
      FProtocolDataFile(FPathDBFiles + "/protocol.dat"),
      FImagesDataFile(FPathDBFiles + "/images.dat"),
      FImages(FPathDBFiles + "/images.idx")
{
    if (!QDir().mkpath(FPathDBFiles))
        Raise(QString("Ошибка создания папки локальной БД изображений \"%1\".").arg(FPathDBFiles));
    // One round of locking opens the data file, reads the index and empties a folder that holds
    // another study.
    LockDatabase();
    UnLockDatabase();
}

TldbProtocolImages::~TldbProtocolImages()
{
    // In use elsewhere: whoever closes it last tidies it up.
    try {
        // A single attempt without waiting, so closing is not held up by somebody else's load; if
        // it fails, the tidying is skipped.
        if (!FLockFile.Locked())
            TryLockDatabase();
        CloseDatabase();
    } catch (const std::exception &) {
    }
}

void TldbProtocolImages::CloseDatabase()
{
    std::int64_t end = 0;
    // The data of these lies in the temporary file. Their positions mean nothing in images.dat, so
    // they must be gone before `end` is worked out.
    std::erase_if(FImages.Items(),
                  [](const auto &item) { return item.second.ImageState == isImportedTemporary; });
    for (const auto &[id, entry] : FImages.Items())
        end = std::max(end, entry.ImageDataStartPos + entry.ImageDataSize);
    // Only the tail is cut. With images at 0 to 100 and 100 to 150, deleting the second shrinks
    // the file to 100; deleting the first leaves it at 150.
    if (FDeleteImages && FImagesData->Size() > end && FImagesData->TakeAlone())
        FImagesData->SetSize(end);

    if (FImages.Changed())
        FImages.SaveToIndexFile();
    // Without images the folder goes as well, provided that TakeAlone() agrees.
    if (!FImages.Items().empty() || !FImagesData->TakeAlone())
        return;
    for (const char *name : {"protocol.dat", "images.dat", "images.idx", "lock"})
        QFile::remove(FPathDBFiles + '/' + name);
    QDir().rmdir(FPathDBFiles); // stays when archive or cine files are in it
}

void TldbProtocolImages::LockDatabase()
{
    const auto start = std::chrono::steady_clock::now();
    for (;;) {
        try {
            TryLockDatabase();
            return;
        } catch (const std::exception &) {
            // Any failure of an attempt is repeated until the time is up, not just a busy lock,
            // and the text of the last one is added to the message.
            if (std::chrono::steady_clock::now() - start >= BusyTimeout)
                Raise("Локальная БД изображений занята другой формой или приложением.\r\n"
                      "Пожалуйста, подождите и повторите.\r\n"
                      + CurrentExceptionText());
        }
        PauseBeforeRetry(std::chrono::milliseconds(50));
    }
}

void TldbProtocolImages::TryLockDatabase()
{
    const std::scoped_lock lock(FCriticalSection);
    // The lock belongs to the object, not to a thread: a second thread waits in LockDatabase just
    // as another process would.
    if (FLockFile.Locked())
        Raise("БД уже заблокирована");
    QDir().mkpath(FPathDBFiles); // another object may have removed it when it closed
    if (!FLockFile.TryLock(FPathDBFiles + "/lock", TLockKind::Exclusive))
        Raise(qt_error_string(errno));
    OrUnlock(FLockFile, [this] {
        // Others may have filled or emptied the database since.
        if (!FImagesData || !FImagesData->IsNamed(FImagesDataFile))
            FImagesData = std::make_shared<TImagesFile>(FImagesDataFile);
        // A new folder, or one whose record names another study or host row, fails here and is
        // emptied.
        if (FImages.Refresh() && OwnRecord())
            return;
        WriteProtocolRecord(0, NowDateTime()); // first: else the study would be taken for an empty one
        EmptyDatabase();
    });
}

void TldbProtocolImages::UnLockDatabase()
{
    const std::scoped_lock lock(FCriticalSection);
    // Unlocks even if saving the index throws. The index is written first, while others are still
    // kept out.
    const auto end = qScopeGuard([this] { FLockFile.Unlock(); });
    if (FLockFile.Locked() && FImages.Changed())
        FImages.SaveToIndexFile();
}

void TldbProtocolImages::ChangeImages(const std::function<void()> &change)
{
    const std::scoped_lock lock(FCriticalSection);
    // Inside a Start and Finish pair the change runs under the lock already held, and the closing
    // call saves the index. Locking again would fail in TryLockDatabase until BusyTimeout ran out.
    if (FLockFile.Locked()) {
        change();
        return;
    }
    LockDatabase();
    OrUnlock(FLockFile, change);
    UnLockDatabase();
}

std::optional<TldbProtocolRecord> TldbProtocolImages::OwnRecord() const
{
    TldbProtocolRecord record;
    if (record.LoadFromFile(FProtocolDataFile) && record.IsOf(FProtocolID, FHostRow))
        return record;
    return std::nullopt;
}

// Open images go on reading the old data file, here and in other processes.
void TldbProtocolImages::EmptyDatabase()
{
    FImages.Clear();
    // The empty index is on disk before the data file is replaced, so no saved entry points into
    // the new file.
    FImages.SaveToIndexFile();
    QFile::remove(FImagesDataFile);
    FImagesData = std::make_shared<TImagesFile>(FImagesDataFile);
}

void TldbProtocolImages::WriteProtocolRecord(TDateTime updated, TDateTime lastUse) const
{
    TldbProtocolRecord{FProtocolID, updated, lastUse, FHostRow}.SaveToFile(FProtocolDataFile);
}

void TldbProtocolImages::StartSaveImages(bool fullLoad)
{
    // Taken before FCriticalSection: during the wait another thread must be able to enter this
    // object and unlock it.
    LockDatabase();
    const std::scoped_lock lock(FCriticalSection);
    OrUnlock(FLockFile, [&] {
        if (!fullLoad)
            return;
        // With date 0 from the start, a load that breaks off halfway leaves a copy that IsCurrent
        // refuses.
        WriteProtocolRecord(0, NowDateTime());
        EmptyDatabase();
    });
}

void TldbProtocolImages::FinishSaveImages(TDateTime dateUpdates)
{
    const std::scoped_lock lock(FCriticalSection);
    const auto end = qScopeGuard([this] { FLockFile.Unlock(); });
    FServerImages = false;
    FImages.SaveToIndexFile(); // first: the record vouches for it
    WriteProtocolRecord(dateUpdates, NowDateTime());
}

void TldbProtocolImages::SaveImage(TIsobr &image, TldbImageState state, const std::string &properties)
{
    // Needs the lock from StartSaveImages or PrepareForLoadImages. The entry is added in memory
    // and reaches the disk with the closing call.
    const std::scoped_lock lock(FCriticalSection);
    AddImage(image, image.SaveToLocalDBStream(FImagesData), state, properties);
}

void TldbProtocolImages::AddImage(const TIsobr &image, const TLocalRecordPlace &place, TldbImageState state,
                                  const std::string &properties)
{
    TldbImageData entry;
    entry.ImageDataStartPos = place.Position;
    entry.ImageDataSize = place.Size;
    const IProtocolItem study = image.Protocol();
    entry.ProtocolSerialNumber = study ? study->SerialNumber() : 0;
    entry.ImageDBID = image.IsobrDBID().GetIDStr();
    const TIsobrDataID &id = image.DataID();
    entry.NumberSerii = id.NumberSerii;
    entry.NumberIsobr = id.NumberIsobr;
    entry.Kino = image.IsKino();
    entry.KinoFileName = image.KinoFileName();
    entry.ImageDateTime = id.DateTime;
    // Remembered by ID as well, so that KnownProperties can answer without the index.
    entry.ImageProps = FKnownProperties[entry.ImageDBID] = properties;
    entry.ImageState = state;
    entry.MGIndex = id.MGIndex;
    entry.SeriesUID = image.SeriesUID();
    FImages.AddImage(std::move(entry));
}

bool TldbProtocolImages::StartLoadImages(TDateTime imagesUpdated, int &imagesCount)
{
    LockDatabase();
    const std::scoped_lock lock(FCriticalSection);
    // False leaves the lock held too and `imagesCount` as it was; FinishLoadImages must follow
    // either way.
    return OrUnlock(FLockFile, [&] {
        if (!IsCurrent(imagesUpdated))
            return false;
        // The update date stays the same; this renews the time of last use.
        WriteProtocolRecord(imagesUpdated, NowDateTime());
        FLoadImages.clear();
        // Entries are copied, so LoadNextImage walks a fixed list even if the index changes
        // meanwhile.
        for (const TldbImageData *entry : FImages.SortedItems())
            FLoadImages.push_back(*entry);
        // Counts temporary entries too, which LoadNextImage passes over, so fewer images may come.
        imagesCount = static_cast<int>(FLoadImages.size());
        FImagesCurrIndex = 0;
        return true;
    });
}

bool TldbProtocolImages::LoadNextImage(TIsobr &image)
{
    const std::scoped_lock lock(FCriticalSection);
    if (FImagesCurrIndex >= FLoadImages.size())
        return false;
    // Moves on before reading, so that after an error the next call goes to the next image.
    const TldbImageData &entry = FLoadImages[FImagesCurrIndex++];
    if (entry.ImageState == isImportedTemporary)
        return true;
    try {
        LoadImageFromEntry(image, entry);
    } catch (const std::exception &) {
        RaiseAgain((ImageName(entry.Kino, entry.NumberSerii, entry.NumberIsobr)
                    + ": копия на этом компьютере не читается.\r\n")
                       .toStdString());
    }
    return true;
}

void TldbProtocolImages::FinishLoadImages()
{
    UnLockDatabase();
}

void TldbProtocolImages::LoadImageFromEntry(TIsobr &image, const TldbImageData &entry)
{
    image.LoadFromLocalDBStream(FImagesData, entry.ImageDataStartPos, entry.KinoFileName);
    FKnownProperties[entry.ImageDBID] = entry.ImageProps;
    // Empty properties mean that none were stored with the image; it then gets the same processing
    // as when it first came.
    if (entry.ImageProps.empty())
        MGImageProcessing(image, true);
    else
        image.SetImageProperties(entry.ImageProps);
    image.SetIsSavedBD(true);
    // After the steps above, so that restoring the image's state doesn't count as a user's change.
    image.SetModified(false);
}

void TldbProtocolImages::PrepareForLoadImages(bool fullLoad)
{
    StartSaveImages(fullLoad);
    const std::scoped_lock lock(FCriticalSection);
    // LoadImage serves entries from the copy only after a partial load has been prepared; a full
    // one has just emptied it.
    FServerImages = !fullLoad;
    // Cleared for all entries, then set again by LoadImage for those that are asked for.
    for (auto &[id, entry] : FImages.Items())
        entry.SynchronizeDB = false;
}

bool TldbProtocolImages::LoadImage(TIsobr &image, const TRetrieveImageData &data)
{
    const std::scoped_lock lock(FCriticalSection);
    TldbImageData *entry = FServerImages ? FImages.FindImageData(data.ImageDBID.GetIDStr()) : nullptr;
    if (!entry || entry->ImageState == isImportedTemporary)
        return false;
    entry->SynchronizeDB = true;
    LoadImageFromEntry(image, *entry);
    return true;
}

void TldbProtocolImages::UnPrepareForLoadImages(TDateTime dateUpdates)
{
    FinishSaveImages(dateUpdates);
}

// The file has no name from the start, so that nothing is left of it after a crash.
std::shared_ptr<TImagesFile> TldbProtocolImages::TempFile()
{
    // A lock of its own, so that asking for the temporary store doesn't wait for an image being
    // read under FCriticalSection.
    const std::scoped_lock lock(FTempFileLock);
    if (!FImagesDataTemp) {
        QDir().mkpath(FPathDBFiles); // as for the lock, which new images do without
        const QString name = FPathDBFiles + "/images.tmp";
        FImagesDataTemp = std::make_shared<TImagesFile>(name);
        QFile::remove(name);
    }
    return FImagesDataTemp;
}

std::shared_ptr<TPixelStore> TldbProtocolImages::PixelsTempStore()
{
    return TempFile();
}

void TldbProtocolImages::SaveImageTemp(TIsobr &image)
{
    static std::atomic<int> lastID = 0;
    const std::scoped_lock lock(FCriticalSection);
    // The counter is shared by all studies of the process and the negated process ID sets
    // processes apart: the first image in process 4321 gets 1 and -4321.
    image.SetIsobrDBID(TIsobrDBID::CreateIDIsobrVer1(++lastID, -getpid()));
    AddImage(image, image.SaveToLocalDBStream(TempFile()), isImportedTemporary, {});
}

void TldbProtocolImages::SaveImageToLocalDBFromTempDB(TIsobr &image, const TIsobrDBID &oldID,
                                                      const std::string &propertiesLocalDB)
{
    // The image must carry its new ID already: the film's name and the new entry are made from it,
    // while `oldID` finds the temporary entry.
    ChangeImages([&] {
        if (image.IsKino())
            image.MoveKinoFile(GetImageKinoFileName(image.IsobrDBID()));
        image.SetImageProcessing({}); // the saved pixels are already turned and cut
        AddImage(image, image.SaveToLocalDBStream(FImagesData, propertiesLocalDB), isSavedToServer, {});
        // Last, so that a failed save leaves the temporary entry in place.
        FImages.DeleteImage(oldID.GetIDStr());
    });
}

void TldbProtocolImages::DeleteImage(const TIsobr &image)
{
    ChangeImages([&] {
        FImages.DeleteImage(image.IsobrDBID().GetIDStr());
        // The index forgets the image at once, but its bytes stay in the data file; the flag lets
        // CloseDatabase cut them off if they are at the end.
        FDeleteImages = true;
    });
}

void TldbProtocolImages::UpdateImageProps(const TIsobrDBID &image, const std::string &properties)
{
    // ChangeImages takes the same mutex again on this thread, so FCriticalSection has to be
    // recursive.
    const std::scoped_lock lock(FCriticalSection);
    FKnownProperties[image.GetIDStr()] = properties;
    ChangeImages([&] {
        if (TldbImageData *entry = FImages.FindImageData(image.GetIDStr())) {
            entry->ImageProps = properties;
            // The entry was changed through a pointer, which the index can't notice; without this
            // UnLockDatabase might not save it.
            FImages.SetChanged();
        }
    });
}

std::string TldbProtocolImages::KnownProperties(const TIsobrDBID &image)
{
    const std::scoped_lock lock(FCriticalSection);
    return FKnownProperties[image.GetIDStr()];
}

void TldbProtocolImages::SetProtocolDateTimeUpdated(TDateTime dateTimeUpdate)
{
    ChangeImages([&] {
        if (FImages.Changed())
            FImages.SaveToIndexFile(); // first: the record vouches for it
        WriteProtocolRecord(dateTimeUpdate, NowDateTime());
    });
}

bool TldbProtocolImages::IsCurrent(TDateTime imagesUpdated) const
{
    // The dates must be equal; a later one in the record won't do. Even 0 on both sides is not
    // current.
    const auto record = OwnRecord();
    return record && record->Updated != 0 && record->Updated == imagesUpdated; // 0: not all came
}

void TldbProtocolImages::ClearDatabase()
{
    LockDatabase();
    const std::scoped_lock lock(FCriticalSection);
    const auto end = qScopeGuard([this] { FLockFile.Unlock(); });
    // While somebody holds an image the folder stays, and would be taken for an empty study.
    WriteProtocolRecord(0, NowDateTime());
    // The pattern covers the archives (.hxia) and the films (.hxik).
    for (const QString &file : ListFiles(FPathDBFiles, "*.hxi?"))
        QFile::remove(file);
    EmptyDatabase();
    const std::scoped_lock tempLock(FTempFileLock);
    // Gives up this object's share; images that still hold the file go on using it, and the next
    // TempFile() makes a new one.
    FImagesDataTemp.reset();
}

QString TldbProtocolImages::GetImageArchiveFileName(const TIsobrDBID &id) const
{
    return FPathDBFiles + '/' + id.GetIDStr() + ".hxia";
}

QString TldbProtocolImages::GetImageKinoFileName(const TIsobrDBID &id) const
{
    // Films are opened by name later, perhaps when the folder holds another study.
    return FPathDBFiles + '/' + id.GetIDStr() + '.' + QString::number(FHostRow, 16) + ".hxik";
}
