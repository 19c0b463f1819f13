#pragma once

#include "archive/images_index.h"
#include "archive/protocol_record.h"
#include "image_model/image/isobr.h"
#include "platform/files/file_lock.h"

#include <chrono>
#include <functional>
#include <mutex>
#include <optional>

class TImagesFile;

// The folder with the local image databases of all studies. Unless it is set, they are
// temporary files of this process.
QString LocalDBImagesRoot();
void SetLocalDBImagesRoot(const QString &folder);
inline int MinDiskSizeImageDBLocalMB = 2048; // stays free
inline int LocalDBImagesSaveDays = 15;       // a study is kept after its last use
// The folder of one study in it.
QString GetLocalDBProtocolPath(const TProtocolLoadDB_ID &protocol);

// The images of one study on the local disk. Loaded images are added to it and read
// their pixels back from it; with a host, the next opening of the study takes its images
// from here too. Several windows and processes can have one study open: the folder is
// locked while one of them fills or reads it. Studies of several databases can share a
// folder: whoever locks it finds his own images there or none.
class TldbProtocolImages {
public:
    explicit TldbProtocolImages(const TProtocolLoadDB_ID &protocol, std::uint64_t hostRow = 0);
    ~TldbProtocolImages();
    TldbProtocolImages(const TldbProtocolImages &) = delete;
    TldbProtocolImages &operator=(const TldbProtocolImages &) = delete;

    // Waits for the folder as long as BusyTimeout, then raises.
    void LockDatabase();
    void UnLockDatabase(); // saves what was changed meanwhile

    // Filling the database holds the lock from Start to Finish. A full load begins with an
    // empty one; open images keep the pixels that they had in the old.
    void StartSaveImages(bool fullLoad);
    void SaveImage(TIsobr &image, TldbImageState state, const std::string &properties);
    void FinishSaveImages(TDateTime dateUpdates);

    // Loading from it holds the lock from Start to Finish, whatever Start answers: false
    // unless the database has the study's images as they were changed last.
    bool StartLoadImages(TDateTime imagesUpdated, int &imagesCount);
    bool LoadNextImage(TIsobr &image); // true for an entry passed over, too: the image stays empty
    void FinishLoadImages();

    // Loading a server's list of images, of which LoadImage finds those that are here. What
    // neither it nor SaveImage has named by the end leaves the database.
    void PrepareForLoadImages(bool fullLoad);
    bool LoadImage(TIsobr &image, const TRetrieveImageData &data);
    void UnPrepareForLoadImages(TDateTime dateUpdates);

    // Images that were made or imported here wait in a temporary file, under a temporary
    // identity, until they are saved to a server.
    void SaveImageTemp(TIsobr &image);
    void SaveImageToLocalDBFromTempDB(TIsobr &image, const TIsobrDBID &oldID,
                                      const std::string &propertiesLocalDB);
    std::shared_ptr<TPixelStore> PixelsTempStore();

    // These save the index at once; for many images lock the database around them.
    void DeleteImage(const TIsobr &image);
    void UpdateImageProps(const TIsobrDBID &image, const std::string &properties);
    void SetProtocolDateTimeUpdated(TDateTime dateTimeUpdate);
    bool IsCurrent(TDateTime imagesUpdated) const; // whether it has the images of just that time
    void ClearDatabase();
    // As the host's databases had them when this object last loaded or saved the image.
    std::string KnownProperties(const TIsobrDBID &image);
    QString GetImageArchiveFileName(const TIsobrDBID &id) const;
    QString GetImageKinoFileName(const TIsobrDBID &id) const;

    static inline std::chrono::milliseconds BusyTimeout{5000};

private:
    void TryLockDatabase();
    // Locks the folder, unless this object has it already, and saves the change.
    void ChangeImages(const std::function<void()> &change);
    std::optional<TldbProtocolRecord> OwnRecord() const;
    void EmptyDatabase();
    void AddImage(const TIsobr &image, const TLocalRecordPlace &place, TldbImageState state,
                  const std::string &properties);
    void LoadImageFromEntry(TIsobr &image, const TldbImageData &entry);
    void WriteProtocolRecord(TDateTime updated, TDateTime lastUse) const;
    std::shared_ptr<TImagesFile> TempFile();
    void CloseDatabase();

    const TProtocolLoadDB_ID FProtocolID;
    const std::uint64_t FHostRow;
    const QString FPathDBFiles, FProtocolDataFile, FImagesDataFile;
    TldbImageDataList FImages;
    std::shared_ptr<TImagesFile> FImagesData, FImagesDataTemp;
    std::unordered_map<QString, std::string> FKnownProperties; // others change those in FImages
    std::vector<TldbImageData> FLoadImages;                    // as they were when the load began
    std::size_t FImagesCurrIndex = 0;
    bool FServerImages = false; // LoadImage can find some
    bool FDeleteImages = false; // the data file may be longer than its images
    TFileLock FLockFile;
    // Images ask for the temporary file with their own lock held, and the database
    // locks images under FCriticalSection: so that file has a lock of its own.
    std::recursive_mutex FCriticalSection;
    std::mutex FTempFileLock;
};
