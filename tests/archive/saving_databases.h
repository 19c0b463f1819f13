#pragma once

#include "archive/databases/database_ris.h"
#include "archive/databases/image_volume_writer.h"
#include "support/host_database.h"
#include "support/image_databases.h"

#include <chrono>

// Lets a test make one kind of change fail, for as long as FAILURES has a row.
inline QString FailingOn(const QString &change)
{
    return QString(R"(
    create table FAILURES (ID int);
    create exception REFUSED 'refused by the test';
    set term ^;
    create trigger REFUSE %1 as begin
        if (exists (select 1 from FAILURES)) then exception REFUSED;
    end^
    set term ;^
)")
        .arg(change);
}

// Inside the test's process, where the engine shares a file between connections.
inline QString Ask(const TTestDatabase &file, const QString &sql)
{
    TIBDatabase database;
    SetDefaultDatabaseParams(database, file.FileName());
    database.Connect();
    TIBTransaction transaction(database);
    SetTransactionParams(transaction.Params, false);
    transaction.StartTransaction();
    QStringList values;
    {
        TIBSQL query(database, transaction, sql);
        for (query.ExecQuery(); !query.Eof(); query.Next())
            for (int i = 0; i < query.FieldCount(); ++i)
                values += query.Fields(i).AsString();
    }
    transaction.Commit();
    return values.join(' ');
}

// The databases behind a host program, whose current volume is the first.
struct TSavingDatabases {
    explicit TSavingDatabases(const QString &hostRows = {}, const QString &volumeRows = {})
        : Volume(VolumeTables(1) + volumeRows), Host(HostTables + hostRows)
    {
        Ask(Host, QString("insert into DISK_IMG values ('1', '%1', 1, 1, null)").arg(Volume.FileName()));
    }

    const TTestDatabase Volume, Next{VolumeTables(2)}, Host;
};

// Failing work is given up soon.
class TShortRetries {
public:
    TShortRetries()
    {
        DBRetryTimeOut = 100;
        TdtbSaveImagesFB::BusyTimeout = std::chrono::milliseconds(300);
    }
    ~TShortRetries()
    {
        DBRetryTimeOut = 60000;
        TdtbSaveImagesFB::BusyTimeout = std::chrono::milliseconds(60000);
    }
};
