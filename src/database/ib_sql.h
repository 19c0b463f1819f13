#pragma once

#include "database/ib_blob.h"
#include "platform/date_time.h"

#include <QVariant>

#include <memory>
#include <vector>

class TIBSQL;

// Booleans are SQL_BOOLEAN of ibase.h, or this where an older server answers.
inline constexpr int kOldBooleanType = 590;

// A column of the current result row. Null reads as 0, no date, or empty.
class TIBField {
public:
    const QString &Name() const { return FName; }
    int SQLType() const { return FType; } // of ibase.h, without the bit for null
    int SQLSubtype() const { return FSubType; }
    int Scale() const { return FScale; }
    int Length() const { return FLength; } // in bytes
    bool IsRequired() const { return FRequired; }

    bool IsNull() const { return *FNull != 0; }
    // qlonglong, TDecimal, double (floats and TDateTime), QString, TBlobID, or no value.
    QVariant Value() const;
    int AsInteger() const { return static_cast<int>(AsInt64()); }
    std::int64_t AsInt64() const;
    double AsFloat() const;
    TDateTime AsDateTime() const { return AsFloat(); }
    QString AsString() const;    // of a text as it came, blanks included
    std::string AsBytes() const; // of a text
    TBlobID AsBlobID() const;

private:
    friend class TIBSQL;
    QString FName;
    int FType = 0, FSubType = 0, FScale = 0, FLength = 0;
    bool FRequired = false;
    const char *FData = nullptr;
    const short *FNull = nullptr;
};

// One statement with its parameters and its current result row:
//     TIBSQL query(database, transaction, "select NAME from T where ID=:ID");
//     query.SetParam("ID", 5);
//     for (query.ExecQuery(); !query.Eof(); query.Next())
//         Use(query.Fields(0).AsString());
// Outside values go into parameters, never into the text.
class TIBSQL {
public:
    TIBSQL(TIBDatabase &database, TIBTransaction &transaction, const QString &sql = {});
    ~TIBSQL();
    TIBSQL(const TIBSQL &) = delete;
    TIBSQL &operator=(const TIBSQL &) = delete;

    TIBDatabase &Database() const { return FDatabase; }
    TIBTransaction &Transaction() const { return FTransaction; }

    // Parameters are written ":NAME" or "?". Setting a text forgets them.
    void SetSQL(const QString &sql);
    // Dates are TDateTime or QDateTime. Bytes and texts for a BLOB column make a new BLOB.
    void SetParam(int index, const QVariant &value);
    void SetParam(const QString &name, const QVariant &value); // everywhere where it stands
    void SetParams(const QVariantMap &values);
    int ParamCount() const { return static_cast<int>(FParams.size()); }

    // Needs an active transaction. Leaves the statement on the first result row.
    void ExecQuery();
    void Next();
    bool Eof() const { return FEof; }
    void Close(); // ends the result; the statement can run again
    int RowsAffected();

    void Prepare(); // describes the result columns; ExecQuery does it when needed
    int FieldCount() const { return static_cast<int>(FFields.size()); }
    const TIBField &Fields(int index) const { return FFields.at(static_cast<std::size_t>(index)); }
    const TIBField *FindFieldByName(const QString &name) const; // null when there is none

private:
    struct TBuffers;

    void Unprepare();
    void BindParams();
    void BindParam(std::size_t index);
    TBlobID NewBlob(const QVariant &value);
    void DescribeStatement();
    void DescribeFields();

    TIBDatabase &FDatabase;
    TIBTransaction &FTransaction;
    std::string FText; // with "?" for every parameter
    QStringList FParamNames;
    std::vector<QVariant> FParams;

    std::uint32_t FHandle = 0;
    int FConnection = 0; // in which the handle was made
    int FStatementType = 0;
    std::unique_ptr<TBuffers> FBuffers;
    std::vector<TIBField> FFields;
    bool FHasCursor = false;
    bool FEof = true;
};
