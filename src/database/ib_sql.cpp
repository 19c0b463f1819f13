/*
 * Runs SQL statements through the client library's descriptor areas and converts values both ways.
 * SetSQL keeps the text and parameter names; Prepare allocates the statement, has the database
 * describe parameters and columns, and lays out one buffer for a row. ExecQuery binds the
 * parameters, executes and moves to the first row, and Next fetches the following ones into the
 * same buffer. The fields point straight into it, so their values change with each fetch and they
 * must not outlive the prepared statement. A statement prepared under an earlier connection number
 * is prepared again.
 */
#include "database/ib_sql.h"

#include "database/database_error.h"
#include "database/field.h"
#include "database/ib_sql_text.h"
#include "database/ib_status.h"
#include "platform/text/code_page.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

constexpr int kDialect = 3;
// With the two-byte length in front this makes 32767, the most a signed 16-bit length can hold.
constexpr int kLongestText = 32765;

constexpr int kCharsetBits = 0xFF; // of a text's subtype

constexpr std::int64_t kFirstDay = 15018; // 1899-12-30 as the database counts days
// Times of day come in units of 1/10000 second.
constexpr int kTicksPerMs = 10;

template <class T>
T Read(const char *data)
{
    // Copied rather than cast, so the bytes need no particular alignment.
    T value;
    std::memcpy(&value, data, sizeof value);
    return value;
}

TDateTime FromTimestamp(ISC_TIMESTAMP value)
{
    // Day 15019 with 432000000 ticks is 1 day and 43200000 ms, noon of 1899-12-31. Anything finer
    // than a millisecond is dropped.
    return DateTimeFromMs((value.timestamp_date - kFirstDay) * kMsPerDay
                          + value.timestamp_time / kTicksPerMs);
}

ISC_TIMESTAMP ToTimestamp(TDateTime value)
{
    const std::int64_t ms = DateTimeToMs(value) + kFirstDay * kMsPerDay;
    // The limits are in the database's day count, after the shift, and keep the day well within
    // ISC_DATE.
    if (ms < -700000 * kMsPerDay || ms > 3000000 * kMsPerDay)
        RaiseDatabaseError("Недопустимая дата.");
    const std::int64_t day = DayOfMs(ms);
    return {static_cast<ISC_DATE>(day), static_cast<ISC_TIME>((ms - day * kMsPerDay) * kTicksPerMs)};
}

// Texts travel in code page 1251, whatever the character set of the connection.
void ExchangeAsAnsi(XSQLVAR &column)
{
    // The lowest bit of a type says that null is allowed and is masked off for comparing. A text's
    // subtype has its character set in the low byte and the collation above it.
    const int type = column.sqltype & ~1, charset = column.sqlsubtype & kCharsetBits;
    if ((type != SQL_TEXT && type != SQL_VARYING) || !IsConvertedCharset(charset))
        return;
    // The length is in bytes at the widest character: ten characters of UTF-8 are described as 40
    // and become 10. Changing the description makes the database convert.
    const int bytesPerCharacter = charset == csUTF8 ? 4 : charset == csUnicodeFSS ? 3 : 1;
    column.sqllen = static_cast<ISC_SHORT>(column.sqllen / bytesPerCharacter);
    column.sqlsubtype = csWin1251;
}

bool IsDateType(int type)
{
    return type == SQL_TIMESTAMP || type == SQL_TYPE_DATE || type == SQL_TYPE_TIME;
}

QVariant IntegerOrDecimal(std::int64_t number, int scale)
{
    // The scale is a negative power of ten: 12.34 comes as 1234 with scale -2 and gives Units
    // 1234, Places 2.
    return scale == 0 ? QVariant(qlonglong{number}) : QVariant::fromValue(TDecimal{number, -scale});
}

// The client library's description of a row, for any number of columns.
class TColumnArea {
public:
    TColumnArea() { Resize(1); }

    XSQLDA *Get() { return reinterpret_cast<XSQLDA *>(FArea.data()); }
    XSQLVAR &operator[](int index) { return Get()->sqlvar[index]; }
    int Count() { return Get()->sqld; }
    // True when the description did not fit and must be asked for again.
    bool Grow()
    {
        // sqln is the room there is, sqld the number of columns the statement has. With room for 1
        // and 5 columns, the area is made anew for 5.
        const bool isTooSmall = Count() > Get()->sqln;
        if (isTooSmall)
            Resize(Count());
        return isTooSmall;
    }

private:
    void Resize(int count)
    {
        // The length in bytes is rounded up to whole words. Everything is zeroed and may move, so
        // an earlier description and pointers from Get are lost.
        FArea.assign(static_cast<std::size_t>(XSQLDA_LENGTH(count)) / sizeof(std::int64_t) + 1, 0);
        Get()->version = SQLDA_VERSION1;
        Get()->sqln = static_cast<ISC_SHORT>(count);
    }

    std::vector<std::int64_t> FArea; // of this type for its alignment
};

} // namespace

// Memory that the library reads and writes during a call. The descriptors hold addresses into the
// vectors below, so these must have their final size before an address is taken.
struct TIBSQL::TBuffers {
    TColumnArea Input, Output;
    std::vector<XSQLVAR> Wanted; // the parameters as the database describes them
    std::vector<std::string> ParamData;
    std::vector<short> ParamNulls, FieldNulls;
    std::vector<std::int64_t> FieldData;
};

QVariant TIBField::Value() const
{
    if (IsNull())
        return {};
    switch (FType) {
    case SQL_TEXT:
    case SQL_VARYING:
        return FromAnsi(AsBytes());
    case SQL_SHORT:
        return IntegerOrDecimal(Read<std::int16_t>(FData), FScale);
    case SQL_LONG:
        return IntegerOrDecimal(Read<std::int32_t>(FData), FScale);
    case SQL_INT64:
        return IntegerOrDecimal(Read<std::int64_t>(FData), FScale);
    case SQL_BOOLEAN:
        return qlonglong{*FData != 0};
    case kOldBooleanType:
        return qlonglong{Read<std::int16_t>(FData) != 0};
    case SQL_FLOAT:
        return double{Read<float>(FData)};
    case SQL_DOUBLE:
    case SQL_D_FLOAT:
        return Read<double>(FData);
    case SQL_TIMESTAMP:
        return FromTimestamp(Read<ISC_TIMESTAMP>(FData));
    case SQL_TYPE_DATE:
        return FromTimestamp({Read<ISC_DATE>(FData), 0});
    case SQL_TYPE_TIME:
        // Day 0 of a TDateTime is put in, which leaves the time of day alone.
        return FromTimestamp({static_cast<ISC_DATE>(kFirstDay), Read<ISC_TIME>(FData)});
    case SQL_BLOB:
        return QVariant::fromValue(AsBlobID());
    default:
        RaiseDatabaseError("Тип поля \"%1\" не поддерживается.", FName);
    }
}

std::string TIBField::AsBytes() const
{
    if (IsNull())
        return {};
    // A varying text begins with its two-byte length; a fixed one fills the whole column, blanks
    // included.
    if (FType == SQL_VARYING)
        return {FData + sizeof(ISC_USHORT), Read<ISC_USHORT>(FData)};
    if (FType == SQL_TEXT)
        return {FData, static_cast<std::size_t>(FLength)};
    // Texts have returned above, so AsString, which reads them through this method, cannot come
    // back here in a circle.
    return ToAnsi(AsString());
}

std::int64_t TIBField::AsInt64() const
{
    return FieldValueInteger({FName, ftLargeint}, Value());
}

double TIBField::AsFloat() const
{
    return FieldValueFloat({FName, ftFloat}, Value());
}

QString TIBField::AsString() const
{
    // A date's value is a plain double; it goes to the formatter as a date, since turned into a
    // text first it would read as a number.
    const TFieldType type = IsDateType(FType) ? ftDateTime : ftString;
    return FieldValueText({FName, type}, type == ftString ? ToFieldValue({FName, type}, Value()) : Value());
}

TBlobID TIBField::AsBlobID() const
{
    if (FType != SQL_BLOB)
        RaiseDatabaseError("Поле \"%1\" не содержит BLOB.", FName);
    // Null gives the ID with both halves 0.
    return IsNull() ? TBlobID() : std::bit_cast<TBlobID>(Read<ISC_QUAD>(FData));
}

TIBSQL::TIBSQL(TIBDatabase &database, TIBTransaction &transaction, const QString &sql)
    : FDatabase(database), FTransaction(transaction)
{
    SetSQL(sql);
}

TIBSQL::~TIBSQL()
{
    Unprepare();
}

// A new text drops the prepared statement and sets every parameter to null. Nothing goes to the
// database until Prepare.
void TIBSQL::SetSQL(const QString &sql)
{
    Unprepare();
    FParamNames.clear();
    FText = ToAnsi(ReplaceNamedParams(sql, FParamNames));
    FParams.assign(static_cast<std::size_t>(FParamNames.size()), {});
}

void TIBSQL::Unprepare()
{
    TIBStatus status;
    // Dropped only on the connection it was made on. A failure is ignored, since the destructor
    // comes through here.
    if (FHandle && FConnection == FDatabase.ConnectionNumber())
        isc_dsql_free_statement(status, &FHandle, DSQL_drop);
    FHandle = 0;
    FHasCursor = false;
    FEof = true;
    // The fields point into FBuffers, which Prepare replaces next.
    FFields.clear();
}

void TIBSQL::SetParam(int index, const QVariant &value)
{
    // An index out of range raises, a negative one too, as the cast makes it huge.
    FParams.at(static_cast<std::size_t>(index)) = value;
}

void TIBSQL::SetParam(const QString &name, const QVariant &value)
{
    bool found = false;
    // A name used several times in the text has a place for each use, so the search goes on after
    // a match and fills them all.
    for (int i = 0; i < ParamCount(); ++i) {
        if (FParamNames[i].compare(name, Qt::CaseInsensitive) == 0) {
            SetParam(i, value);
            found = true;
        }
    }
    if (!found)
        RaiseDatabaseError("В запросе нет параметра \"%1\".", name);
}

void TIBSQL::SetParams(const QVariantMap &values)
{
    // Parameters not named here keep their values. An unknown name raises, with those before it
    // already set.
    for (auto it = values.begin(); it != values.end(); ++it)
        SetParam(it.key(), it.value());
}

void TIBSQL::Prepare()
{
    if (FHandle && FConnection == FDatabase.ConnectionNumber())
        return;
    Unprepare();
    FBuffers = std::make_unique<TBuffers>();
    // Noted before the statement is allocated: if describing fails, Unprepare needs the number to
    // drop the handle.
    FConnection = FDatabase.ConnectionNumber();
    TIBStatus status;
    isc_dsql_allocate_statement(status, &FDatabase.Handle(), &FHandle);
    status.Check();
    try {
        DescribeStatement();
    } catch (...) {
        Unprepare();
        throw;
    }
}

// Asks the database what the statement takes and returns. Each area starts with room for one
// column and, if that was too small, is enlarged and described once more.
void TIBSQL::DescribeStatement()
{
    TIBStatus status;
    TColumnArea &output = FBuffers->Output, &input = FBuffers->Input;
    isc_dsql_prepare(status, &FTransaction.Handle(), &FHandle, 0, FText.c_str(), kDialect, output.Get());
    status.Check();
    if (output.Grow()) {
        isc_dsql_describe(status, &FHandle, kDialect, output.Get());
        status.Check();
    }
    do {
        isc_dsql_describe_bind(status, &FHandle, kDialect, input.Get());
        status.Check();
    } while (input.Grow());
    for (int i = 0; i < input.Count(); ++i)
        ExchangeAsAnsi(input[i]);
    // BindParam overwrites the input area with the types of the values sent, so each execution
    // starts from this copy.
    FBuffers->Wanted.assign(&input[0], &input[0] + input.Count());

    const char item = isc_info_sql_stmt_type;
    char info[16];
    isc_dsql_sql_info(status, &FHandle, 1, &item, sizeof info, info);
    status.Check();
    // The answer is a code, a two-byte length and the number.
    FStatementType = isc_vax_integer(info + 3, static_cast<short>(isc_vax_integer(info + 1, 2)));
    DescribeFields();
}

// Lays out one row and creates the fields. The first pass adds up the places, then the buffers get
// their size, and only then are addresses taken; a later resize could leave them pointing nowhere.
void TIBSQL::DescribeFields()
{
    TColumnArea &output = FBuffers->Output;
    const int count = output.Count();
    std::vector<std::size_t> places;
    std::size_t words = 0;
    for (int i = 0; i < count; ++i) {
        places.push_back(words);
        // Room for the length in front of a varying text is added, and each column starts on an
        // eight-byte word: 10 bytes of text need (10 + 2) / 8 + 1 = 2 words. Lengths are taken
        // before the change to code page 1251, so they can only be too large.
        words += (static_cast<std::size_t>(output[i].sqllen) + sizeof(ISC_USHORT)) / sizeof(std::int64_t) + 1;
    }
    FBuffers->FieldData.resize(words);
    FBuffers->FieldNulls.resize(static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i) {
        XSQLVAR &var = output[i];
        ExchangeAsAnsi(var);
        const auto index = static_cast<std::size_t>(i);
        var.sqldata = reinterpret_cast<char *>(&FBuffers->FieldData[places[index]]);
        var.sqlind = &FBuffers->FieldNulls[index];
        TIBField &field = FFields.emplace_back();
        field.FName = FromAnsi({var.aliasname, static_cast<std::size_t>(var.aliasname_length)});
        field.FType = var.sqltype & ~1;
        field.FSubType = var.sqlsubtype;
        field.FScale = var.sqlscale;
        field.FLength = var.sqllen;
        // Required is a column that forbids null and comes from a table; a computed one has no
        // table name.
        field.FRequired = !(var.sqltype & 1) && var.relname_length > 0;
        field.FData = var.sqldata;
        field.FNull = var.sqlind;
    }
}

void TIBSQL::BindParams()
{
    const std::size_t count = FBuffers->Wanted.size();
    // The names found in the text must agree with the question marks the database counted.
    if (count != FParams.size())
        RaiseDatabaseError("Неверное число параметров запроса.");
    FBuffers->ParamData.resize(count);
    FBuffers->ParamNulls.resize(count);
    for (std::size_t i = 0; i < count; ++i)
        BindParam(i);
}

// Describes the parameter by the value at hand, not by the column, and leaves the conversion to
// the database. The order of the cases matters: a number meant for a date column must be taken as
// a date before the test for floating point.
void TIBSQL::BindParam(std::size_t index)
{
    XSQLVAR &var = FBuffers->Input[static_cast<int>(index)];
    var = FBuffers->Wanted[index];
    const int wanted = var.sqltype & ~1;
    const QVariant &value = FParams[index];
    std::string &data = FBuffers->ParamData[index];
    const auto put = [&](int type, const auto &number, int scale = 0) {
        var.sqltype = static_cast<ISC_SHORT>(type);
        var.sqlscale = static_cast<ISC_SHORT>(scale);
        var.sqllen = sizeof number;
        data = std::string(reinterpret_cast<const char *>(&number), sizeof number);
    };

    const int type = value.typeId();
    if (!value.isValid()) {
        // Null keeps the type the database wants, with a zeroed buffer of its size; the indicator
        // of -1 below is what says null.
        data.assign(static_cast<std::size_t>(var.sqllen) + sizeof(ISC_USHORT), '\0');
    } else if (wanted == SQL_BLOB) {
        // An ID is passed on as it is; any other value is first stored as a new BLOB. For a BLOB
        // the scale carries the character set, so new text is marked as code page 1251.
        const bool isNew = type != qMetaTypeId<TBlobID>();
        put(SQL_BLOB, isNew ? NewBlob(value) : value.value<TBlobID>(),
            isNew && var.sqlsubtype == isc_blob_text ? csWin1251 : csNone);
    } else if (type == QMetaType::QString || type == QMetaType::QByteArray) {
        const QByteArray text = ToFieldValue({{}, ftBlob}, value).toByteArray();
        if (text.size() > kLongestText)
            RaiseDatabaseError("Слишком длинный текст для параметра запроса.");
        // Writes the two-byte length first, then the text. sqllen counts the text without that
        // prefix, 3 for "abc", and is kept at 1 or more for an empty text.
        put(SQL_VARYING, static_cast<ISC_USHORT>(text.size()));
        data.append(text.constData(), static_cast<std::size_t>(text.size()));
        var.sqllen = static_cast<ISC_SHORT>(std::max<qsizetype>(text.size(), 1));
    } else if (type == qMetaTypeId<TDecimal>()) {
        // Units 1234 with 2 places goes as 1234 with scale -2.
        put(SQL_INT64, value.value<TDecimal>().Units, -value.value<TDecimal>().Places);
    } else if (IsDateType(wanted) || type == QMetaType::QDateTime || type == QMetaType::QDate) {
        put(SQL_TIMESTAMP, ToTimestamp(ToFieldValue({{}, ftDateTime}, value).toDouble()));
    } else if (type == QMetaType::Double || type == QMetaType::Float) {
        put(SQL_DOUBLE, value.toDouble());
    } else if (wanted == SQL_BOOLEAN) {
        put(SQL_BOOLEAN, static_cast<FB_BOOLEAN>(value.toBool()));
    } else {
        put(SQL_INT64, static_cast<std::int64_t>(value.toLongLong()));
    }
    // The lowest bit makes the library look at the indicator. The data's address is taken last,
    // because the steps above can move the string's memory.
    var.sqltype |= 1;
    var.sqldata = data.data();
    var.sqlind = &FBuffers->ParamNulls[index];
    *var.sqlind = value.isValid() ? 0 : -1;
}

TBlobID TIBSQL::NewBlob(const QVariant &value)
{
    const QByteArray bytes = ToFieldValue({{}, ftBlob}, value).toByteArray();
    // If writing raises, the writer's destructor cancels the unfinished BLOB.
    TIBBlobWriter writer(FDatabase, FTransaction);
    writer.Write(bytes.constData(), static_cast<std::size_t>(bytes.size()));
    return writer.Finish();
}

// An open cursor must be closed before the statement runs again, and binding needs the description
// that Prepare makes. Afterwards the first row is current, or FEof is true if there is none.
void TIBSQL::ExecQuery()
{
    Close();
    Prepare();
    BindParams();
    TIBStatus status;
    XSQLDA *input = FBuffers->Input.Get(), *output = FBuffers->Output.Get();
    if (FStatementType == isc_info_sql_stmt_exec_procedure) { // its one row comes at once
        isc_dsql_execute2(status, &FTransaction.Handle(), &FHandle, kDialect, input, output);
        status.Check();
        // The row is already in the buffers. There is no cursor, so the following Next goes to the
        // end.
        FEof = FFields.empty();
        return;
    }
    isc_dsql_execute(status, &FTransaction.Handle(), &FHandle, kDialect, input);
    status.Check();
    FHasCursor =
        FStatementType == isc_info_sql_stmt_select || FStatementType == isc_info_sql_stmt_select_for_upd;
    Next();
}

void TIBSQL::Next()
{
    constexpr ISC_STATUS kNoMoreRows = 100;
    // Set first, so that a fetch that raises leaves no row looking current.
    FEof = true;
    if (!FHasCursor)
        return;
    TIBStatus status;
    // The end of the rows is reported by the return value 100, not as an error.
    if (isc_dsql_fetch(status, &FHandle, kDialect, FBuffers->Output.Get()) == kNoMoreRows)
        return;
    status.Check();
    FEof = false;
}

void TIBSQL::Close()
{
    TIBStatus status; // the end of the transaction has closed it already
    // DSQL_close ends the cursor and keeps the statement prepared for the next run, unlike
    // DSQL_drop in Unprepare.
    if (FHasCursor && FConnection == FDatabase.ConnectionNumber())
        isc_dsql_free_statement(status, &FHandle, DSQL_close);
    FHasCursor = false;
    FEof = true;
}

int TIBSQL::RowsAffected()
{
    const char item = isc_info_sql_records;
    char info[64];
    TIBStatus status;
    isc_dsql_sql_info(status, &FHandle, 1, &item, sizeof info, info);
    status.Check();
    int rows = 0;
    if (info[0] != isc_info_sql_records)
        return rows;
    // Inside the answer stands a list of counters, each a code, a two-byte length and a number.
    // Rows merely read are left out: 5 selected and 5 updated give 5.
    for (const char *count = info + 3; *count != isc_info_end;) {
        const auto length = static_cast<short>(isc_vax_integer(count + 1, 2));
        if (*count != isc_info_req_select_count)
            rows += isc_vax_integer(count + 3, length);
        count += 3 + length;
    }
    return rows;
}

const TIBField *TIBSQL::FindFieldByName(const QString &name) const
{
    const auto it = std::find_if(FFields.begin(), FFields.end(), [&](const TIBField &field) {
        return field.Name().compare(name, Qt::CaseInsensitive) == 0;
    });
    // The first match counts if names repeat. The pointer leads into FFields and is valid until
    // the statement is unprepared.
    return it == FFields.end() ? nullptr : &*it;
}
