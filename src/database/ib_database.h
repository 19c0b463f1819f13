#pragma once

#include <QString>
#include <QStringList>

#include <cstdint>
#include <stdexcept>

// A failure that the database or its client library reported.
class EIBError : public std::runtime_error {
public:
    EIBError(const std::string &text, std::int64_t errorCode) : runtime_error(text), FErrorCode(errorCode) {}
    std::int64_t ErrorCode() const { return FErrorCode; } // of ibase.h, as in isc_lock_conflict

private:
    std::int64_t FErrorCode;
};

// A connection to a Firebird database. "host:path" names one on a server, a path
// alone is opened by the engine inside this process. Whatever uses the connection
// must go before it.
class TIBDatabase {
public:
    explicit TIBDatabase(QString databaseName = {}) : DatabaseName(std::move(databaseName)) {}
    ~TIBDatabase();
    TIBDatabase(const TIBDatabase &) = delete;
    TIBDatabase &operator=(const TIBDatabase &) = delete;

    void Connect();
    void Disconnect();
    bool Connected() const { return FHandle != 0; }
    [[nodiscard]] bool TestConnected(); // asks the database; a lost connection is closed
    std::uint32_t &Handle();            // for the client library; raises when not connected
    // Another one after each Disconnect: what was made before is gone with it.
    int ConnectionNumber() const { return FConnectionNumber; }

    QString DatabaseName;
    QStringList Params;                       // "user_name=", "password=", "lc_ctype="
    QString Param(const QString &name) const; // empty when there is none

private:
    std::uint32_t FHandle = 0;
    int FConnectionNumber = 1;
};

// Any number of them run side by side on one connection. One that is still active
// when it goes is rolled back.
class TIBTransaction {
public:
    explicit TIBTransaction(TIBDatabase &database) : FDatabase(database) {}
    ~TIBTransaction();
    TIBTransaction(const TIBTransaction &) = delete;
    TIBTransaction &operator=(const TIBTransaction &) = delete;

    void StartTransaction(); // connects again when the connection was lost
    void Commit();
    void Rollback();
    bool Active() const { return FHandle != 0 && FConnection == FDatabase.ConnectionNumber(); }
    std::uint32_t &Handle(); // for the client library; raises when not active
    TIBDatabase &Database() const { return FDatabase; }

    // "read_committed", "rec_version", "nowait", "read" and their opposites.
    QStringList Params;

private:
    TIBDatabase &FDatabase;
    std::uint32_t FHandle = 0;
    int FConnection = 0;
};
