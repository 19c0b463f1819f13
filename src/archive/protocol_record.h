#pragma once

#include "image_model/image/image_types.h"

// "protocol.dat": whose images a local database holds, and how old they are.
struct TldbProtocolRecord {
    TProtocolLoadDB_ID Protocol; // without its index
    TDateTime Updated = 0, LastUse = 0;
    bool OlderForm = false; // which does not tell the database

    bool LoadFromFile(const QString &fileName); // false for a missing or foreign file; a failing disk raises
    void SaveToFile(const QString &fileName) const;
};
