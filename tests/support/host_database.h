#pragma once

#include "database/ib_utils.h"
#include "support/documented_tables.h"
#include "support/firebird_database.h"

inline constexpr TDocumentedTables HostTables{"host"};

// A host's database with an open connection, as the host hands it to the module.
class THostDatabase {
public:
    // rows: the test's own, as SQL. Sequences start behind the IDs that it inserts.
    explicit THostDatabase(const QString &rows = {}) : File(HostTables + rows)
    {
        SetDefaultDatabaseParams(Connection, File.FileName());
        Connection.Connect();
    }

    // By Firebird's own shell, as TTestDatabase::RunSQL.
    QString RunSQL(const QString &script)
    {
        Connection.Disconnect();
        const QString output = File.RunSQL(script);
        Connection.Connect();
        return output;
    }

    const TTestDatabase File;
    TIBDatabase Connection;
};
