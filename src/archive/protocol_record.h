#pragma once

#include "image_model/image/image_types.h"

// "protocol.dat": whose images a local database holds, and how old they are.
struct TldbProtocolRecord {
    TProtocolLoadDB_ID Protocol; // without its index
    TDateTime Updated = 0, LastUse = 0;
    std::uint64_t HostRow = 0; // see HostRowOf; 0 in files of older versions

    bool IsOf(const TProtocolLoadDB_ID &protocol, std::uint64_t hostRow) const;
    bool LoadFromFile(const QString &fileName); // false for a missing or foreign file; a failing disk raises
    void SaveToFile(const QString &fileName) const;
};

// Tells the host's row of a protocol from all others that have, or had, the same numbers: in another
// database, or before they were given again.
std::uint64_t HostRowOf(const TLoadImageProtocolData &data);
