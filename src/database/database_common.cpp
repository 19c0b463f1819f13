/*
 * Opens connections and runs statements, each piece of work in one transaction and under the
 * wrapper's lock. A TDatabaseWork connects if need be and uses the reading or the writing
 * statement of its wrapper. Only the work that started a transaction ends it, so inner work leaves
 * commit and rollback to the outer one.
 */
#include "database/database_common.h"

#include "database/database_error.h"
#include "platform/text/exception_text.h"
#include "platform/ticks.h"

#include <chrono>
#include <thread>

namespace {

constexpr std::chrono::milliseconds ConnectPause{500};

std::unique_ptr<TIBDatabase> NewDatabase(const QString &name)
{
    auto database = std::make_unique<TIBDatabase>();
    SetDefaultDatabaseParams(*database, name);
    return database;
}

} // namespace

TDatabaseCommon::TDatabaseCommon(TIBDatabase &database) : FDatabase(database) {}

// FOwnDatabase is declared before FDatabase and so exists when the reference is bound to it.
TDatabaseCommon::TDatabaseCommon(const QString &databaseName)
    : FOwnDatabase(NewDatabase(databaseName)), FDatabase(*FOwnDatabase)
{
}

TDatabaseCommon::TDatabaseCommon(const QString &databaseName, std::uint32_t connectTimeOut)
    : TDatabaseCommon(databaseName)
{
    if (connectTimeOut == 0) {
        FDatabase.Connect();
        return;
    }
    // The start is taken once, so the limit covers all attempts together. It is checked only after
    // a failure, so at least one attempt is made.
    for (std::uint32_t start = TickCount();;) {
        try {
            FDatabase.Connect();
            return;
        } catch (const std::exception &) {
            if (TicksElapsed(start, connectTimeOut))
                RaiseDatabaseError("Ошибка подключения к БД \"%1\".\r\n%2", databaseName,
                                   CurrentExceptionText());
        }
        std::this_thread::sleep_for(ConnectPause);
    }
}

// The recursive mutex lets one thread nest its work, while other threads wait until the outermost
// has ended.
TDatabaseWork::TDatabaseWork(TDatabaseCommon &database, bool readOnly)
    : FLock(database.FCriticalSection), FStatement(readOnly ? database.FReadOnly : database.FReadWrite)
{
    if (!database.Database().TestConnected())
        database.Database().Connect();
    if (!FStatement.Transaction.Active()) {
        FStatement.Transaction.StartTransaction();
        FOwnTransaction = true;
    }
}

TDatabaseWork::~TDatabaseWork()
{
    FStatement.Query.Close();
    // After a Commit the transaction is no longer active, and nothing is rolled back.
    if (!FOwnTransaction || !FStatement.Transaction.Active())
        return;
    try {
        FStatement.Transaction.Rollback();
    } catch (const std::exception &) {
        // The connection is lost, and the transaction with it.
    }
}

void TDatabaseWork::Prepare(const QString &sql, std::initializer_list<QVariant> params)
{
    FStatement.Query.SetSQL(sql);
    for (int i = 0; const QVariant &param : params)
        FStatement.Query.SetParam(i++, param);
}

TIBSQL &TDatabaseWork::Exec(const QString &sql, std::initializer_list<QVariant> params)
{
    Prepare(sql, params);
    FStatement.Query.ExecQuery();
    return FStatement.Query;
}

TIBSQL &TDatabaseWork::ExecRetry(const QString &sql, std::initializer_list<QVariant> params,
                                 const QString &errorText)
{
    Prepare(sql, params);
    ExecQueryRetry(FStatement.Query, errorText, DBRetryTimeOut, DBRetryPause);
    return FStatement.Query;
}

void TDatabaseWork::Commit()
{
    // Inner work only closes its query here; its changes wait for the outer Commit.
    FStatement.Query.Close();
    if (FOwnTransaction)
        FStatement.Transaction.Commit();
}
