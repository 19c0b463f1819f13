#pragma once

#include "archive/databases/image_volume.h"
#include "archive/databases/properties_change.h"
#include "database/ib_blob.h"

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

class TByteStream;
class TDatabaseRIS;

// An image as it lies in the volumes. A large one is cut into parts, which can reach into the next
// volumes; it counts as stored in the first.
struct TVolumeImage {
    TIsobrDBID ID;
    QString ProtocolID;
    std::vector<int> Volumes;
    std::vector<QString> VolumeNames; // their databases
};

// Writes to the volume that the host has made the current one, and waits while nobody may write or
// a new one is made. A failure leaves nothing of the image behind.
class TdtbSaveImagesFB {
public:
    // `cancelled` ends a wait with an ECancelled.
    explicit TdtbSaveImagesFB(TDatabaseRIS &risDatabase, std::function<bool()> cancelled = {});
    ~TdtbSaveImagesFB();

    // Takes the whole stream, an archive record of the image. `beforeCommit` hears of the image while
    // nobody else can see it; when that raises, nothing is stored.
    TVolumeImage SaveImageToDatabase(const QString &protocolID, const TImageSaveDBParams &params,
                                     TByteStream &image,
                                     const std::function<void(const TVolumeImage &)> &beforeCommit = {});
    static void DeleteSavedImage(const TVolumeImage &image);
    // A connection can break so that nobody knows whether the last image has arrived. Takes it back;
    // the next save does so too.
    void DeleteDoubtfulImage();
    // False for an image of another volume than the current one.
    bool UpdateImageProperties(const TPropertiesChange &change);

    static inline std::chrono::milliseconds BusyTimeout{60000};

private:
    class TVolume;
    struct TPart {
        std::shared_ptr<TVolume> Volume;
        TBlobID Data;
    };

    void OpenCurrentVolume();
    int ReserveSaveImage(std::int64_t size);
    void RequestNextVolume();
    std::vector<TPart> WriteParts(TByteStream &image, int &volumeID);
    void CheckCancelled() const;

    TDatabaseRIS &FRISDatabase;
    const std::function<bool()> FCancelled;
    std::shared_ptr<TVolume> FVolume; // null: not opened yet, or an error ended its work
    std::optional<TVolumeImage> FDoubtful;
};
