#pragma once

#include "platform/date_time.h"

#include <QByteArray>
#include <QString>
#include <QVariant>

#include <cstdint>
#include <functional>
#include <vector>

class TkivClientDataSet;

enum TFieldType : std::uint8_t {
    ftString,
    ftFixedChar,
    ftWideString,
    ftShortint,
    ftByte,
    ftSmallint,
    ftWord,
    ftInteger,
    ftLongWord,
    ftAutoInc,
    ftLargeint,
    ftBoolean,
    ftFloat,
    ftCurrency,
    ftBCD,
    ftFMTBcd, // exact decimals
    ftDate,
    ftTime,
    ftDateTime,
    ftMemo,
    ftFmtMemo, // texts of any length, kept as bytes in code page 1251
    ftBlob,
    ftObject // any value a QVariant can hold, counted references to objects above all
};

// Only data columns are written to a database. An internal column is stored in
// the table and its files; a calculated one exists while OnCalcFields fills it.
enum TFieldKind : std::uint8_t { fkData, fkInternalCalc, fkCalculated };

enum TFieldAttribute : std::uint16_t { faHidden = 1, faReadOnly = 2, faRequired = 4 };

struct TFieldDef {
    QString Name;
    TFieldType Type = ftString;
    int Size = 0; // the most characters of a text, the decimal places of a decimal
    TFieldKind Kind = fkData;
    std::uint16_t Attributes = 0; // bits of TFieldAttribute and others that files carry

    bool Required() const { return Attributes & faRequired; }
};

using TRecordValues = std::vector<QVariant>; // one for each field

bool IsTextField(TFieldType type);
bool IsIntegerField(TFieldType type); // Boolean and decimals are not
bool IsBlobField(TFieldType type);    // memos too

// An exact decimal: Units / 10^Places.
struct TDecimal {
    std::int64_t Units = 0;
    int Places = 0;
    bool operator==(const TDecimal &) const = default;
};
Q_DECLARE_METATYPE(TDecimal)

// A value in the one form in which a column of that type keeps it: qlonglong
// (integers, and Boolean as 0 or 1), TDecimal, double (floats and dates), QString
// (texts), QByteArray (memos and blobs), or no value for null.
// Texts are cut to their size; what cannot be converted raises.
QVariant ToFieldValue(const TFieldDef &def, const QVariant &value);
QString FieldValueText(const TFieldDef &def, const QVariant &value);
std::int64_t FieldValueInteger(const TFieldDef &def, const QVariant &value);
double FieldValueFloat(const TFieldDef &def, const QVariant &value);
QString WithoutTrailingBlanks(const QString &text);
QByteArray ToAnsiBytes(QStringView text); // in code page 1251

// Null comes first, texts stand as in a Russian list; only equal values give 0. Both must be in the
// form of the same column.
int CompareFieldValues(const QVariant &a, const QVariant &b);

// One column of a dataset, showing the value of its current row. Values can be set
// while the row is being edited or inserted.
class TField {
public:
    TField(TkivClientDataSet &dataSet, TFieldDef def, int index)
        : ReadOnly(def.Attributes & faReadOnly), FDataSet(dataSet), FDef(std::move(def)), FIndex(index)
    {
    }
    TField(const TField &) = delete;
    TField &operator=(const TField &) = delete;

    TkivClientDataSet &DataSet() const { return FDataSet; }
    const TFieldDef &Def() const { return FDef; }
    const QString &Name() const { return FDef.Name; }
    TFieldType DataType() const { return FDef.Type; }
    int Size() const { return FDef.Size; }
    int Index() const { return FIndex; }

    // Null reads as 0, no date, or empty.
    QVariant Value() const;
    bool IsNull() const { return !Value().isValid(); }
    std::int64_t AsInt64() const { return FieldValueInteger(FDef, Value()); }
    int AsInteger() const { return static_cast<int>(AsInt64()); }
    bool AsBoolean() const { return AsInt64() != 0; }
    double AsFloat() const { return FieldValueFloat(FDef, Value()); }
    TDateTime AsDateTime() const { return AsFloat(); }
    QString AsString() const { return FieldValueText(FDef, Value()); }
    QByteArray AsBytes() const; // texts in code page 1251
    template <class T>
    T AsObject() const
    {
        return Value().value<T>();
    }

    void SetValue(const QVariant &value);
    void Clear() { SetValue({}); }

    // What a grid cell shows, and what was typed into it.
    QString DisplayText() const { return OnGetText ? OnGetText(*this) : AsString(); }
    void SetText(const QString &text);
    // What the user knows the field by.
    const QString &Title() const { return DisplayLabel.isEmpty() ? Name() : DisplayLabel; }

    bool ReadOnly;
    QString DisplayLabel; // column title; empty: the name
    std::function<void()> OnChange;
    std::function<QString(const TField &)> OnGetText;
    std::function<void(TField &, const QString &)> OnSetText;

private:
    TkivClientDataSet &FDataSet;
    const TFieldDef FDef;
    const int FIndex;
};
