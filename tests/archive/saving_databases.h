#pragma once

#include "archive/databases/database_ris.h"
#include "archive/databases/image_volume_writer.h"
#include "support/host_database.h"
#include "support/image_databases.h"

#include <chrono>

// Lets a test make one kind of change fail, for as long as FAILURES has such a row.
inline QString FailingOn(const QString &change, const QString &condition = "ID = 1")
{
    return QString(R"(
    create table FAILURES (ID int);
    create exception REFUSED 'refused by the test';
    set term ^;
    create trigger REFUSE %1 as begin
        if (exists (select 1 from FAILURES where %2)) then exception REFUSED;
    end^
    set term ;^
)")
        .arg(change, condition);
}

// Stays open inside the test's process, where others can connect to it too.
class TOpenDatabase : public TTestDatabase {
public:
    explicit TOpenDatabase(const QString &script)
        : TTestDatabase(script), FConnection(std::make_unique<TIBDatabase>())
    {
        SetDefaultDatabaseParams(*FConnection, FileName());
        FConnection->Connect();
    }

private:
    friend QString Ask(const TOpenDatabase &file, const QString &sql);

    const std::unique_ptr<TIBDatabase> FConnection;
};

// All values of the result.
inline QString Ask(const TOpenDatabase &file, const QString &sql)
{
    TIBDatabase &database = *file.FConnection;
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

    const TOpenDatabase Volume, Next{VolumeTables(2)}, Host;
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
