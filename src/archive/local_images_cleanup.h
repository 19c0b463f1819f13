#pragma once

#include "archive/protocol_record.h"

#include <vector>

enum TClearMode : std::uint8_t {
    cmDate,      // what nobody has used for LocalDBImagesSaveDays
    cmHalf,      // the half that was used the longest ago
    cmDeleteAll, // all that is not in use
};

// Removes studies from the folder of the local image databases: those in use stay, here and in
// other programs, and so does all that is no study. cmDeleteAll returns when it is done, the
// others run on a thread of their own. cmDate goes on with cmHalf when the disk is short of
// MinDiskSizeImageDBLocalMB.
void CheckLocalImagesDB(TClearMode mode);
void DeleteLocalDBProtocol(const TProtocolLoadDB_ID &protocol);

struct TStoredProtocol {
    TldbProtocolRecord Record; // of the older form: the database is -1
    QString FileName;          // its "protocol.dat"
};
// The studies that are not being loaded or saved just now.
std::vector<TStoredProtocol> EnumLocalDBProtocols();
