#pragma once

#include "archive/databases/database_ris.h"
#include "image_model/image/isobr.h"

#include <functional>

class TldbProtocolImages;

// Holds a study while its stored images change: nobody else fills or reads its local database.
// From the start all older copies of the study count as outdated, here and on other workstations,
// so that it does no harm when the program ends before Finish.
class TStudyUpdate {
public:
    TStudyUpdate(TDatabaseRIS &risDatabase, const IProtocolItem &study);
    ~TStudyUpdate() { UnlockLocalDB(); }
    TStudyUpdate(const TStudyUpdate &) = delete;
    TStudyUpdate &operator=(const TStudyUpdate &) = delete;

    const IProtocolItem &Study() const { return FStudy; }
    // What the databases have is stored. When its local copy fails, on a full disk for one, the next
    // opening makes a new one.
    void ChangeLocalDB(const std::function<void(TldbProtocolImages &)> &change) noexcept;

    // Tells the host that the images have changed, and lets go of the study even when that fails.
    // It can be tried again.
    TDatabaseRIS::TImagesUpdate Finish();
    bool Finished() const { return !FLocked; }

private:
    void UnlockLocalDB() noexcept;

    TDatabaseRIS &FRISDatabase;
    const IProtocolItem FStudy;
    TDateTime FStarted = 0;       // as the host has it
    bool FLocalDBCurrent = false; // it has all images that the host knows
    bool FLocked = false;
};
