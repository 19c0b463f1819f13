/*
 * Gives connections and transactions their common settings, repeats failing statements and moves
 * whole BLOBs to and from memory. The login is shared state: what TakeDefaultLogin stores is
 * copied into a database's parameters when SetDefaultDatabaseParams runs, so a later change
 * doesn't reach databases already set up. The BLOB readers share one template and differ in the
 * container they fill.
 */
#include "database/ib_utils.h"

#include "platform/retry_pause.h"
#include "platform/text/exception_text.h"
#include "platform/ticks.h"

namespace {

template <class TBytes>
TBytes ReadBlob(TIBDatabase &database, TIBTransaction &transaction, TBlobID blobID, int charset,
                TBytes (*allocate)(std::int64_t))
{
    if (blobID == TBlobID())
        return {};
    TIBBlobReader reader(database, transaction, blobID, charset);
    TBytes bytes = allocate(reader.Size());
    // The count really read decides the final length; the size only sets the room.
    const std::size_t length = reader.Read(bytes.data(), static_cast<std::size_t>(reader.Size()));
    bytes.resize(static_cast<decltype(bytes.size())>(length));
    return bytes;
}

} // namespace

void TakeDefaultLogin(const TIBDatabase &host)
{
    DefaultDBUserName = host.Param("user_name");
    DefaultDBPassword = host.Param("password");
}

void SetDefaultDatabaseParams(TIBDatabase &database, const QString &databaseName)
{
    database.Params.append("user_name=" + DefaultDBUserName);
    database.Params.append("password=" + DefaultDBPassword);
    database.Params.append("lc_ctype=WIN1251");
    if (!databaseName.isEmpty())
        database.DatabaseName = databaseName;
}

void SetTransactionParams(QStringList &params, bool readOnly)
{
    // Replaces whatever the list held. With "nowait" a lock conflict fails at once instead of
    // blocking, and ExecQueryRetry can then try again.
    params = QStringList{"read_committed", "rec_version", "nowait"};
    if (readOnly)
        params.append("read");
}

void ExecQueryRetry(TIBSQL &statement, const QString &errorText, std::uint32_t timeLimit, std::uint32_t pause)
{
    std::uint32_t start = TickCount();
    while (true) {
        try {
            statement.ExecQuery();
            return;
        } catch (const std::exception &) {
            // The limit is looked at only after a failure: the statement runs at least once, even
            // with a limit of 0, and a running attempt isn't cut short. Errors of every kind
            // derived from std::exception are repeated, also those that waiting can't cure.
            if (TicksElapsed(start, timeLimit))
                throw std::runtime_error((errorText + ' ' + CurrentExceptionText()).toStdString());
        }
        PauseBeforeRetry(std::chrono::milliseconds(pause));
    }
}

std::string ReadBlobToString(const TIBSQL &statement, const TIBField &blobField)
{
    return ReadBlobToString(statement.Database(), statement.Transaction(), blobField.AsBlobID());
}

std::string ReadBlobToString(TIBDatabase &database, TIBTransaction &transaction, TBlobID blobID)
{
    return ReadBlob<std::string>(database, transaction, blobID, csNone, [](std::int64_t size) {
        return std::string(static_cast<std::size_t>(size), '\0');
    });
}

QByteArray ReadBlobToBytes(TIBDatabase &database, TIBTransaction &transaction, TBlobID blobID, int charset)
{
    return ReadBlob<QByteArray>(database, transaction, blobID, charset,
                                [](std::int64_t size) { return QByteArray(size, Qt::Uninitialized); });
}

TBlobID WriteBlobFromString(const TIBSQL &statement, std::string_view data)
{
    // The statement only lends its database and transaction. The new BLOB lasts beyond the
    // transaction only if its ID is stored in a row.
    TIBBlobWriter writer(statement.Database(), statement.Transaction());
    writer.Write(data.data(), data.size());
    return writer.Finish();
}
