/*
 * Opens and closes connections and transactions of the client library, and turns its error reports
 * into exceptions. Text parameters are packed into the byte blocks the library expects. A
 * connection counts up its number whenever it is closed or found lost; a transaction remembers the
 * number it was started under and is active only while the two agree. So handles from an earlier
 * connection are recognised without the connection knowing who holds them.
 */
#include "database/ib_database.h"

#include "database/database_error.h"
#include "database/ib_status.h"
#include "platform/text/code_page.h"

#include <QStringDecoder>

#include <utility>

// The header keeps handles as plain integers; the library writes through their addresses, so the
// types must be the same.
static_assert(std::is_same_v<isc_db_handle, std::uint32_t> && std::is_same_v<isc_tr_handle, std::uint32_t>);

namespace {

// Parts of a message come in the connection's character set, others in UTF-8.
QString MessageText(const char *message)
{
    // Text in a one-byte Cyrillic code page is seldom valid UTF-8, so a decoding error tells the
    // two apart.
    QStringDecoder decoder(QStringDecoder::Utf8);
    const QString text = decoder.decode(QByteArrayView(message));
    return decoder.hasError() ? FromAnsi(message) : text;
}

// Names must match exactly, in case too; an unknown one raises instead of being left out.
template <std::size_t N>
char CodeOf(const std::pair<const char *, int> (&codes)[N], const QString &name)
{
    for (const auto &[known, code] : codes) {
        if (name == known)
            return static_cast<char>(code);
    }
    RaiseDatabaseError("Неизвестный параметр базы данных \"%1\".", name);
}

std::string ConnectionParameters(const QStringList &params)
{
    static constexpr std::pair<const char *, int> kCodes[] = {
        {"user_name", isc_dpb_user_name}, {"password", isc_dpb_password}, {"lc_ctype", isc_dpb_lc_ctype}};
    // The UTF-8 mark, a clause of length 0, makes the library read the file name and these strings
    // as UTF-8, which is what toStdString gives.
    std::string block{isc_dpb_version1, isc_dpb_utf8_filename, 0};
    for (const QString &param : params) {
        const char code = CodeOf(kCodes, param.section('=', 0, 0));
        // Everything after the first "=" is the value, so a password may contain that sign. Its
        // length has to fit one byte: "lc_ctype=WIN1251" becomes the code, 7 and the seven
        // letters.
        const std::string value = param.section('=', 1).toStdString();
        if (value.size() > 255)
            RaiseDatabaseError("Слишком длинный параметр базы данных \"%1\".", param.section('=', 0, 0));
        if (!value.empty())
            block += std::string{code, static_cast<char>(value.size())} + value;
    }
    return block;
}

std::string TransactionParameters(const QStringList &params)
{
    static constexpr std::pair<const char *, int> kCodes[] = {{"read_committed", isc_tpb_read_committed},
                                                              {"concurrency", isc_tpb_concurrency},
                                                              {"rec_version", isc_tpb_rec_version},
                                                              {"no_rec_version", isc_tpb_no_rec_version},
                                                              {"nowait", isc_tpb_nowait},
                                                              {"wait", isc_tpb_wait},
                                                              {"read", isc_tpb_read},
                                                              {"write", isc_tpb_write}};
    // Here an option is a single byte without length or value. With no Params the block is the
    // version byte alone, and the library's defaults apply.
    std::string block{isc_tpb_version3};
    for (const QString &param : params)
        block += CodeOf(kCodes, param);
    return block;
}

} // namespace

void TIBStatus::Raise() const
{
    QStringList lines;
    char line[1024];
    const ISC_STATUS *status = FVector;
    // Each call gives one line and moves the pointer on through the status vector, until nothing
    // is left.
    while (fb_interpret(line, sizeof line, &status))
        lines.append(MessageText(line));
    throw EIBError(lines.join("\n").toStdString(), ErrorCode());
}

TIBDatabase::~TIBDatabase()
{
    TIBStatus status;
    if (FHandle)
        isc_detach_database(status, &FHandle);
}

QString TIBDatabase::Param(const QString &name) const
{
    for (const QString &param : Params)
        if (param.section('=', 0, 0) == name)
            return param.section('=', 1);
    return {};
}

void TIBDatabase::Connect()
{
    if (Connected())
        return;
    const std::string name = DatabaseName.toStdString(), params = ConnectionParameters(Params);
    TIBStatus status;
    isc_attach_database(status, static_cast<short>(name.size()), name.c_str(), &FHandle,
                        static_cast<short>(params.size()), params.data());
    status.Check();
}

void TIBDatabase::Disconnect()
{
    if (!Connected())
        return;
    TIBStatus status;
    // A detach that fails raises before the number changes, so transactions on this connection
    // still count as active.
    isc_detach_database(status, &FHandle);
    status.Check();
    ++FConnectionNumber;
}

bool TIBDatabase::TestConnected()
{
    if (!Connected())
        return false;
    const char item = isc_info_base_level;
    char info[16];
    TIBStatus status;
    isc_database_info(status, &FHandle, 1, &item, sizeof info, info);
    if (!status.Failed())
        return true;
    // The detach may fail too on a broken connection, so its result is ignored and the handle is
    // cleared by hand; otherwise Connected would go on saying true.
    isc_detach_database(status, &FHandle);
    FHandle = 0;
    ++FConnectionNumber;
    return false;
}

std::uint32_t &TIBDatabase::Handle()
{
    if (!Connected())
        RaiseDatabaseError("Нет соединения с базой данных \"%1\".", DatabaseName);
    return FHandle;
}

TIBTransaction::~TIBTransaction()
{
    TIBStatus status;
    // After a reconnect the old handle means nothing to the library; Active keeps it from being
    // used.
    if (Active())
        isc_rollback_transaction(status, &FHandle);
}

void TIBTransaction::StartTransaction()
{
    if (Active())
        RaiseDatabaseError("Транзакция уже начата.");
    const std::string params = TransactionParameters(Params);
    TIBStatus status;
    // May run twice. The handle is cleared because the library demands 0 for a new transaction,
    // and one from a lost connection may still stand there. The connection number is taken after
    // Connect, so that it is the one the transaction belongs to.
    const auto start = [&] {
        FDatabase.Connect();
        FHandle = 0;
        FConnection = FDatabase.ConnectionNumber();
        isc_start_transaction(status, &FHandle, 1, &FDatabase.Handle(),
                              static_cast<unsigned short>(params.size()), params.data());
    };
    start();
    // A lost connection often shows only at its next use. TestConnected then closes it and the
    // second start connects anew; if the connection is alive, the first error stands and is raised
    // below.
    if (status.Failed() && !FDatabase.TestConnected())
        start();
    status.Check();
}

void TIBTransaction::Commit()
{
    TIBStatus status;
    // Success sets the handle to 0 and so ends Active. After a failure the transaction is still
    // active and can be rolled back.
    isc_commit_transaction(status, &Handle());
    status.Check();
}

void TIBTransaction::Rollback()
{
    TIBStatus status;
    isc_rollback_transaction(status, &Handle());
    status.Check();
}

std::uint32_t &TIBTransaction::Handle()
{
    if (!Active())
        RaiseDatabaseError("Транзакция не начата.");
    return FHandle;
}
