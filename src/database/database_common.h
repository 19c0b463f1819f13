#pragma once

#include "database/ib_utils.h"

#include <initializer_list>
#include <memory>
#include <mutex>

// How long statements that change data are tried again, in milliseconds. Tests shorten it.
inline std::uint32_t DBRetryTimeOut = 60000;
inline constexpr std::uint32_t DBRetryPause = 10;

// One connection with the two transactions and statements that its users need. All that is
// done through one wrapper goes one after the other: see TDatabaseWork.
class TDatabaseCommon {
public:
    explicit TDatabaseCommon(TIBDatabase &database); // the caller's own; never disconnected here
    explicit TDatabaseCommon(const QString &databaseName);
    // Connects at once, trying again until the time limit in milliseconds has passed.
    TDatabaseCommon(const QString &databaseName, std::uint32_t connectTimeOut);
    virtual ~TDatabaseCommon() = default;
    TDatabaseCommon(const TDatabaseCommon &) = delete;
    TDatabaseCommon &operator=(const TDatabaseCommon &) = delete;

    TIBDatabase &Database() const { return FDatabase; }

private:
    friend class TDatabaseWork;

    struct TStatement {
        TStatement(TIBDatabase &database, bool readOnly) : Transaction(database), Query(database, Transaction)
        {
            SetTransactionParams(Transaction.Params, readOnly);
        }
        TIBTransaction Transaction;
        TIBSQL Query;
    };

    std::recursive_mutex FCriticalSection;
    const std::unique_ptr<TIBDatabase> FOwnDatabase;
    TIBDatabase &FDatabase;
    TStatement FReadWrite{FDatabase, false}, FReadOnly{FDatabase, true};
};

// A piece of work on a wrapper's connection, in one transaction. What was not committed by
// its end is rolled back. Work inside other work on the same transaction belongs to that.
class TDatabaseWork {
public:
    explicit TDatabaseWork(TDatabaseCommon &database, bool readOnly = false);
    ~TDatabaseWork();
    TDatabaseWork(const TDatabaseWork &) = delete;
    TDatabaseWork &operator=(const TDatabaseWork &) = delete;

    // The result stays on its first row until the next statement.
    TIBSQL &Exec(const QString &sql, std::initializer_list<QVariant> params = {});
    // Tries again for DBRetryTimeOut, then raises the text and the last failure.
    TIBSQL &ExecRetry(const QString &sql, std::initializer_list<QVariant> params, const QString &errorText);
    void Commit();

    TIBTransaction &Transaction() const { return FStatement.Transaction; }

private:
    void Prepare(const QString &sql, std::initializer_list<QVariant> params);

    const std::scoped_lock<std::recursive_mutex> FLock;
    TDatabaseCommon::TStatement &FStatement;
    bool FOwnTransaction = false;
};
