/*
 * Brings values into the one form in which a column holds them, and turns held values into text,
 * numbers and an order. ToFieldValue goes by FormOf: text becomes a QString, integers and booleans
 * a qlonglong, floats and dates a double, decimals a TDecimal, memos and blobs a QByteArray.
 * Several reading functions look straight into the QVariant and rely on this, so values have to
 * pass ToFieldValue first. An invalid QVariant stands for null. TField passes its reads and writes
 * on to the dataset.
 */
#include "database/field.h"

#include "database/client_dataset.h"
#include "platform/rounding.h"
#include "platform/text/code_page.h"
#include "platform/text/locale_text.h"
#include "platform/text/russian_order.h"

#include <stdexcept>
#include <utility>

namespace {

enum class TForm { Text, Integer, Decimal, Float, Bytes, Object };

// Types not listed count as integers, ftBoolean and ftAutoInc among them, so a new type of another
// kind needs its own case.
TForm FormOf(TFieldType type)
{
    switch (type) {
    case ftString:
    case ftFixedChar:
    case ftWideString:
        return TForm::Text;
    case ftFloat:
    case ftCurrency:
    case ftDate:
    case ftTime:
    case ftDateTime:
        return TForm::Float;
    case ftBCD:
    case ftFMTBcd:
        return TForm::Decimal;
    case ftMemo:
    case ftFmtMemo:
    case ftBlob:
        return TForm::Bytes;
    case ftObject:
        return TForm::Object;
    default:
        return TForm::Integer;
    }
}

bool IsDateField(TFieldType type)
{
    return type == ftDate || type == ftTime || type == ftDateTime;
}

[[noreturn]] void RaiseBadValue(const TFieldDef &def, const QString &value)
{
    throw std::invalid_argument(
        QString("Недопустимое значение \"%1\" для поля \"%2\".").arg(value, def.Name).toStdString());
}

// The default covers 64-bit integers, which cannot be out of range here, and ftBoolean, of which
// IntegerFrom makes 0 or 1.
bool FitsType(TFieldType type, std::int64_t value)
{
    switch (type) {
    case ftShortint:
        return std::in_range<std::int8_t>(value);
    case ftByte:
        return std::in_range<std::uint8_t>(value);
    case ftSmallint:
        return std::in_range<std::int16_t>(value);
    case ftWord:
        return std::in_range<std::uint16_t>(value);
    case ftInteger:
    case ftAutoInc:
        return std::in_range<std::int32_t>(value);
    case ftLongWord:
        return std::in_range<std::uint32_t>(value);
    default:
        return true;
    }
}

double PowerOfTen(int places)
{
    double power = 1;
    for (int i = 0; i < places; ++i)
        power *= 10;
    return power;
}

QString DecimalText(const TDecimal &value)
{
    const bool negative = value.Units < 0;
    // The sign is set aside so that the zeros go behind it, and padding to Places + 1 leaves a
    // digit before the point. Units of -5 with two places go from "5" to "005", "0.05" and
    // "-0.05".
    QString digits = QString::number(value.Units).mid(negative ? 1 : 0).rightJustified(value.Places + 1, '0');
    if (value.Places > 0)
        digits.insert(digits.size() - value.Places, '.');
    return PlainToLocal(negative ? "-" + digits : digits);
}

// Blank text becomes null. Other text has to be a whole number, so "1.5" raises, while a decimal
// or floating value is rounded.
QVariant IntegerFrom(const TFieldDef &def, const QVariant &value)
{
    bool ok = true;
    std::int64_t number = 0;
    if (value.typeId() == QMetaType::QString) {
        const QString text = value.toString().trimmed();
        if (text.isEmpty())
            return {};
        if (def.Type == ftBoolean && (text.toLower() == "true" || text.toLower() == "false"))
            return qlonglong{text.toLower() == "true"};
        number = text.toLongLong(&ok);
    } else if (value.typeId() == qMetaTypeId<TDecimal>()) {
        const auto decimal = value.value<TDecimal>();
        number = RoundTo<std::int64_t>(static_cast<double>(decimal.Units) / PowerOfTen(decimal.Places));
    } else if (value.typeId() == QMetaType::Double || value.typeId() == QMetaType::Float) {
        number = RoundTo<std::int64_t>(value.toDouble());
    } else {
        number = value.toLongLong(&ok);
    }
    // Checked before the value is stored, so 300 for an ftByte column raises and does not wrap
    // round to 44.
    if (!ok || !FitsType(def.Type, number))
        RaiseBadValue(def, value.toString());
    return qlonglong{def.Type == ftBoolean ? number != 0 : number};
}

QVariant DecimalFromText(const TFieldDef &def, const QString &source)
{
    QString text = LocalToPlain(source);
    if (text.isEmpty())
        return {};
    const qsizetype point = text.indexOf('.');
    const qsizetype places = point < 0 ? 0 : text.size() - point - 1;
    // Text with more places than the column has raises; it is not rounded as a floating number is
    // in DecimalFrom.
    if (places > def.Size)
        RaiseBadValue(def, source);
    bool ok = false;
    // Taking out the point and padding with zeros gives the units without any floating arithmetic:
    // "12.5" with Size 2 becomes "125", then 1250. Without a point the removal starts at the end
    // of the text and does nothing.
    const qlonglong units = text.remove(point < 0 ? text.size() : point, 1)
                                .append(QString(def.Size - places, '0'))
                                .toLongLong(&ok);
    if (!ok)
        RaiseBadValue(def, source);
    return QVariant::fromValue(TDecimal{units, def.Size});
}

QVariant DecimalFrom(const TFieldDef &def, const QVariant &value)
{
    if (value.typeId() == qMetaTypeId<TDecimal>()) {
        if (value.value<TDecimal>().Places == def.Size)
            return value;
        // Another number of places goes through text and so stays exact. Going to fewer places
        // raises even if the digits to be lost are zeros.
        return DecimalFromText(def, DecimalText(value.value<TDecimal>()));
    }
    if (value.typeId() == QMetaType::QString)
        return DecimalFromText(def, value.toString());
    bool ok = false;
    // Scaled first, then rounded with halves going to the even neighbour: 0.125 with Size 2 gives
    // 12.5 and so 12 units.
    const double units = RoundEven(value.toDouble(&ok) * PowerOfTen(def.Size));
    // Written as a negation so that NaN fails too, as it compares false with everything. The bound
    // lies just under the largest 64-bit integer, so the cast below stays in range.
    if (!ok || !(std::fabs(units) < 9.2e18))
        RaiseBadValue(def, value.toString());
    return QVariant::fromValue(TDecimal{static_cast<std::int64_t>(units), def.Size});
}

double FloatFrom(const TFieldDef &def, const QVariant &value)
{
    if (value.typeId() == qMetaTypeId<TDecimal>()) {
        const auto decimal = value.value<TDecimal>();
        return static_cast<double>(decimal.Units) / PowerOfTen(decimal.Places);
    }
    bool ok = true;
    double number = 0;
    if (value.typeId() == QMetaType::QString) {
        const auto parsed = StrToFloat(value.toString());
        ok = parsed.has_value();
        number = parsed.value_or(0);
    } else {
        number = value.toDouble(&ok);
    }
    if (!ok)
        RaiseBadValue(def, value.toString());
    return number;
}

// Text is parsed by the column type, and Qt dates are converted. Any other value is taken as a day
// count already.
TDateTime DateFrom(const TFieldDef &def, const QVariant &value)
{
    if (value.typeId() == QMetaType::QDateTime)
        return FromQDateTime(value.toDateTime());
    // UTC has no clock changes, so midnight exists on each day.
    if (value.typeId() == QMetaType::QDate)
        return FromQDateTime(QDateTime(value.toDate(), QTime(0, 0), Qt::UTC));
    if (value.typeId() != QMetaType::QString)
        return FloatFrom(def, value);
    const QString text = value.toString();
    const auto date = def.Type == ftTime ? StrToTime(text) : StrToDateTime(text);
    if (!date)
        RaiseBadValue(def, text);
    return *date;
}

QVariant DateOrFloatFrom(const TFieldDef &def, const QVariant &value)
{
    // Blank text is a null for dates and floats alike, and has to be caught before the parsers,
    // which get no say in it.
    if (value.typeId() == QMetaType::QString && value.toString().trimmed().isEmpty())
        return {};
    if (!IsDateField(def.Type))
        return FloatFrom(def, value);
    const TDateTime date = DateFrom(def, value);
    if (def.Type == ftDate)
        return std::trunc(date);
    // A time keeps only the fraction of the day. Before day 0 the fraction carries the minus sign
    // of the whole, so -1.25 gives -0.25 and then 0.25.
    return def.Type == ftTime ? std::fabs(date - std::trunc(date)) : date;
}

QString DateText(TFieldType type, TDateTime value)
{
    if (type == ftTime)
        return TimeToStr(value);
    // A moment at exactly midnight is shown as a date alone, even in an ftDateTime column.
    return type == ftDate || value == std::trunc(value) ? DateToStr(value) : DateTimeToStr(value);
}

// Reads in place, without a copy and without a check: T has to be exactly the type held, and the
// reference is good only as long as the QVariant keeps its content.
template <class T>
const T &Held(const QVariant &value)
{
    return *static_cast<const T *>(value.constData());
}

QString FromAnsiBytes(const QByteArray &bytes)
{
    return FromAnsi({bytes.constData(), static_cast<std::size_t>(bytes.size())});
}

// The text of any value, for a text column.
QString PlainText(const QVariant &value)
{
    if (value.typeId() == QMetaType::QByteArray)
        return FromAnsiBytes(Held<QByteArray>(value));
    if (value.typeId() == qMetaTypeId<TDecimal>())
        return DecimalText(value.value<TDecimal>());
    // Handled as a float column without a name, so a number reads the same in a text column as in
    // its own.
    if (value.typeId() == QMetaType::Double)
        return FieldValueText({{}, ftFloat}, value);
    return value.toString();
}

template <class T>
int Compare(const T &a, const T &b)
{
    return a < b ? -1 : b < a ? 1 : 0;
}

} // namespace

bool IsTextField(TFieldType type)
{
    return FormOf(type) == TForm::Text;
}

// Booleans are held as integers but are not counted as such here.
bool IsIntegerField(TFieldType type)
{
    return FormOf(type) == TForm::Integer && type != ftBoolean;
}

bool IsBlobField(TFieldType type)
{
    return FormOf(type) == TForm::Bytes;
}

QString WithoutTrailingBlanks(const QString &text)
{
    qsizetype length = text.size();
    // Only blanks at the end go; tabs and line ends stay, unlike with trimmed.
    while (length > 0 && text[length - 1] == ' ')
        --length;
    return text.left(length);
}

QByteArray ToAnsiBytes(QStringView text)
{
    // In pieces, so that a long text exists only once in its new form.
    constexpr qsizetype kPiece = 1 << 16;
    QByteArray bytes;
    bytes.reserve(text.size());
    for (qsizetype i = 0; i < text.size(); i += kPiece) {
        const std::string piece = ToAnsi(text.mid(i, kPiece));
        bytes.append(piece.data(), static_cast<qsizetype>(piece.size()));
    }
    return bytes;
}

QVariant ToFieldValue(const TFieldDef &def, const QVariant &value)
{
    if (!value.isValid())
        return {};
    switch (FormOf(def.Type)) {
    case TForm::Text: {
        const QString text = PlainText(value);
        // A Size of 0 sets no limit. Text that is too long is cut without an error, whereas a
        // number out of range raises.
        return def.Size > 0 && text.size() > def.Size ? text.left(def.Size) : text;
    }
    case TForm::Integer:
        return IntegerFrom(def, value);
    case TForm::Decimal:
        return DecimalFrom(def, value);
    case TForm::Float:
        return DateOrFloatFrom(def, value);
    case TForm::Bytes:
        // Bytes are kept as they are; any other value is first made text and then code page bytes.
        return value.typeId() == QMetaType::QByteArray ? value : QVariant(ToAnsiBytes(PlainText(value)));
    case TForm::Object:
        break;
    }
    return value;
}

QString FieldValueText(const TFieldDef &def, const QVariant &value)
{
    if (!value.isValid())
        return {};
    // Has to come before the switch, where a boolean would pass as an integer and read "1" or "0".
    if (def.Type == ftBoolean)
        return value.toBool() ? "True" : "False";
    switch (FormOf(def.Type)) {
    case TForm::Float:
        if (IsDateField(def.Type))
            return DateText(def.Type, value.toDouble());
        return FloatToStr(value.toDouble());
    case TForm::Decimal:
        return DecimalText(value.value<TDecimal>());
    case TForm::Bytes:
        return FromAnsiBytes(Held<QByteArray>(value));
    default:
        return value.toString();
    }
}

std::int64_t FieldValueInteger(const TFieldDef &def, const QVariant &value)
{
    if (value.typeId() == QMetaType::LongLong)
        return Held<qlonglong>(value);
    // Converted as ftLargeint, so the column's own range does not apply; the name is passed only
    // for the error text. Null and blank text give 0.
    return value.isValid() ? IntegerFrom({def.Name, ftLargeint}, value).toLongLong() : 0;
}

// A null gives 0, so a caller who has to tell the two apart must check the value itself.
double FieldValueFloat(const TFieldDef &def, const QVariant &value)
{
    if (value.typeId() == QMetaType::Double)
        return Held<double>(value);
    return value.isValid() ? FloatFrom(def, value) : 0;
}

// The type of the first value picks the branch, and Held then reads the second as the same type,
// so both have to come from the same column or from columns of one form.
int CompareFieldValues(const QVariant &a, const QVariant &b)
{
    // Nulls come before all values and are equal to each other: null against 5 is Compare(false,
    // true), which gives -1.
    if (!a.isValid() || !b.isValid())
        return Compare(a.isValid(), b.isValid());
    switch (a.typeId()) {
    case QMetaType::LongLong:
        return Compare(Held<qlonglong>(a), Held<qlonglong>(b));
    case QMetaType::Double:
        return Compare(Held<double>(a), Held<double>(b));
    case QMetaType::QString:
        return CompareRussian(Held<QString>(a), Held<QString>(b));
    case QMetaType::QByteArray:
        return Held<QByteArray>(a).compare(Held<QByteArray>(b));
    default:
        break;
    }
    // Units alone decide, which is right only for equal Places; DecimalFrom brings the values of
    // one column to the same number.
    if (a.typeId() == qMetaTypeId<TDecimal>())
        return Compare(Held<TDecimal>(a).Units, Held<TDecimal>(b).Units);
    // What is left, such as objects, has no order: 1 only says that the two differ, whichever
    // comes first.
    return a == b ? 0 : 1;
}

QVariant TField::Value() const
{
    return FDataSet.FieldValue(*this);
}

// Bytes come back unchanged. Other values give the code page bytes of their displayed text, and a
// null gives an empty array.
QByteArray TField::AsBytes() const
{
    const QVariant value = Value();
    return value.typeId() == QMetaType::QByteArray ? value.toByteArray()
                                                   : ToAnsiBytes(FieldValueText(FDef, value));
}

void TField::SetValue(const QVariant &value)
{
    FDataSet.SetFieldValue(*this, value);
}

// A handler takes over completely: the text reaches the dataset only if the handler stores it.
void TField::SetText(const QString &text)
{
    if (OnSetText)
        OnSetText(*this, text);
    else
        SetValue(text);
}
