#pragma once

#include "database/ib_sql.h"

#include <string>
#include <string_view>

// The account of the system's own connections, in memory alone; empty ones are left to the client
// library.
inline QString DefaultDBUserName, DefaultDBPassword;
// Before the first of them opens.
void TakeDefaultLogin(const TIBDatabase &host);

// An empty name keeps the database's own.
void SetDefaultDatabaseParams(TIBDatabase &database, const QString &databaseName = {});
// Every transaction of the system sees what others have committed and never waits.
void SetTransactionParams(QStringList &params, bool readOnly);

// Runs the statement again after each failure, with the pause (both in milliseconds)
// between, until the time limit has passed; then raises the text and the last
// failure's message.
void ExecQueryRetry(TIBSQL &statement, const QString &errorText, std::uint32_t timeLimit,
                    std::uint32_t pause);

// A null BLOB reads as empty.
std::string ReadBlobToString(const TIBSQL &statement, const TIBField &blobField);
std::string ReadBlobToString(TIBDatabase &database, TIBTransaction &transaction, TBlobID blobID);
// charset: of a text, which comes in code page 1251
QByteArray ReadBlobToBytes(TIBDatabase &database, TIBTransaction &transaction, TBlobID blobID,
                           int charset = csNone);
TBlobID WriteBlobFromString(const TIBSQL &statement, std::string_view data);
