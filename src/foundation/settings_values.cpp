// The typed values of a settings file.
#include "foundation/settings_file.h"

#include "platform/files/byte_stream.h"
#include "platform/text/locale_text.h"

#include <algorithm>
#include <cctype>
#include <optional>

namespace {

// Decimal, or the 32 bits in hexadecimal digits after "0x" or "$".
std::optional<int> StrToInteger(const QString &text)
{
    // A bare "0x" is not taken as a prefix and then fails as a decimal number.
    const bool prefixed = text.size() > 2 && text.startsWith("0x", Qt::CaseInsensitive);
    const bool hexadecimal = prefixed || text.startsWith('$');
    bool valid = false;
    // Read without a sign and then cast, so that "0xFFFFFFFF" gives -1 instead of being out of
    // range. "$1F" gives 31.
    const int value =
        hexadecimal ? static_cast<int>(text.mid(prefixed ? 2 : 1).toUInt(&valid, 16)) : text.toInt(&valid);
    return valid ? std::optional(value) : std::nullopt;
}

// A negative number is written as its 32 bits: -1 becomes "0XFFFFFFFF", which StrToInteger turns
// back into -1. The capital X does no harm there, as the prefix is compared without regard to
// case.
QString ToHexadecimal(int value)
{
    return "0X" + QString::number(static_cast<std::uint32_t>(value), 16).toUpper();
}

// ReadAs wants a function with exactly one parameter, and QString::number also takes a base.
QString ToDecimal(int value)
{
    return QString::number(value);
}

// The same text that WriteFloat stores, so a default and a written value look alike in the file.
QString WithAllDigits(double value)
{
    return FloatToStr(value);
}

std::optional<double> StrToNumber(const QString &text)
{
    return StrToFloat(text);
}

// A missing value is written from the default, which comes back unrounded.
template <class TValue>
TValue ReadAs(TIniFileKIV &file, const QString &section, const QString &key, TValue defaultValue,
              QString (*toText)(TValue), std::optional<TValue> (*fromText)(const QString &))
{
    // This has to come before ReadString, which adds the missing key; afterwards the key would
    // always seem to have been there.
    const bool exists = file.ValueExists(section, key);
    const QString text = file.ReadString(section, key, toText(defaultValue));
    return exists ? fromText(text).value_or(defaultValue) : defaultValue;
}

// The cast matters for bytes from 0x80 up: as negative numbers they are outside what isxdigit
// accepts.
bool IsHexDigit(char c)
{
    return std::isxdigit(static_cast<unsigned char>(c)) != 0;
}

} // namespace

int TIniFileKIV::ReadInteger(const QString &section, const QString &key, int defaultValue)
{
    return ReadAs(*this, section, key, defaultValue, ToDecimal, StrToInteger);
}

// Reads the same forms as ReadInteger, decimal ones too; the difference is how a missing default
// is written.
int TIniFileKIV::ReadInteger16S(const QString &section, const QString &key, int defaultValue)
{
    return ReadAs(*this, section, key, defaultValue, ToHexadecimal, StrToInteger);
}

// The default is written as 1 or 0. Any other number than 0 is true, while a word such as "true"
// is no number and gives the default.
bool TIniFileKIV::ReadBool(const QString &section, const QString &key, bool defaultValue)
{
    return ReadInteger(section, key, defaultValue) != 0;
}

double TIniFileKIV::ReadFloat(const QString &section, const QString &key, double defaultValue)
{
    return ReadAs(*this, section, key, defaultValue, WithAllDigits, StrToNumber);
}

TDateTime TIniFileKIV::ReadDate(const QString &section, const QString &key, TDateTime defaultValue)
{
    return ReadAs(*this, section, key, defaultValue, DateToStr, StrToDate);
}

TDateTime TIniFileKIV::ReadTime(const QString &section, const QString &key, TDateTime defaultValue)
{
    return ReadAs(*this, section, key, defaultValue, TimeToStr, StrToTime);
}

TDateTime TIniFileKIV::ReadDateTime(const QString &section, const QString &key, TDateTime defaultValue)
{
    return ReadAs(*this, section, key, defaultValue, DateTimeToStr, StrToDateTime);
}

int TIniFileKIV::ReadBinaryStream(const QString &section, const QString &key, TByteStream &stream)
{
    // A missing key is added with an empty value and gives no bytes.
    const QByteArray text = ReadString(section, key, {}).toLatin1();
    // fromHex would skip foreign characters and go on, so the text is cut at the first one.
    const auto digits = std::find_if_not(text.begin(), text.end(), IsHexDigit) - text.begin();
    // A last digit without a partner is dropped: "0A1F3" has five digits, four are used, and the
    // bytes are 0A and 1F.
    const QByteArray bytes = QByteArray::fromHex(text.left(digits / 2 * 2));
    stream.Write(bytes.constData(), static_cast<std::size_t>(bytes.size()));
    return static_cast<int>(bytes.size());
}

void TIniFileKIV::WriteInteger(const QString &section, const QString &key, int value)
{
    WriteString(section, key, ToDecimal(value));
}

void TIniFileKIV::WriteInteger16S(const QString &section, const QString &key, int value)
{
    WriteString(section, key, ToHexadecimal(value));
}

void TIniFileKIV::WriteBool(const QString &section, const QString &key, bool value)
{
    WriteInteger(section, key, value);
}

void TIniFileKIV::WriteFloat(const QString &section, const QString &key, double value)
{
    WriteString(section, key, FloatToStr(value));
}

// The same conversion that ReadDate hands to ReadAs; the two have to change together, as do those
// for times and for both in one.
void TIniFileKIV::WriteDate(const QString &section, const QString &key, TDateTime value)
{
    WriteString(section, key, DateToStr(value));
}

void TIniFileKIV::WriteTime(const QString &section, const QString &key, TDateTime value)
{
    WriteString(section, key, TimeToStr(value));
}

void TIniFileKIV::WriteDateTime(const QString &section, const QString &key, TDateTime value)
{
    WriteString(section, key, DateTimeToStr(value));
}

void TIniFileKIV::WriteBinaryStream(const QString &section, const QString &key, TByteStream &stream)
{
    // Size counts the whole stream, so reading starts at its beginning, wherever the caller left
    // the position.
    stream.SetPosition(0);
    const TByteBuffer bytes = stream.ReadBuffer(static_cast<std::uint64_t>(stream.Size()));
    // The view does not copy, so the buffer has to outlive it; toHex then makes text of its own,
    // two digits for each byte.
    const QByteArray view = QByteArray::fromRawData(reinterpret_cast<const char *>(bytes.Data()),
                                                    static_cast<qsizetype>(bytes.Size()));
    WriteString(section, key, QString::fromLatin1(view.toHex().toUpper()));
}
