/*
 * Converts DICOM text to and from the system's code page, with QString between the two. The named
 * character set picks the code page; without a known one the bytes are not converted, though
 * decoding still drops escape sequences. Encoding to ISO 8859-5 searches the decoding function for
 * a match, so one table serves both directions.
 */
#include "database/dicom_text.h"

#include "platform/text/code_page.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int kUtf8 = 65001, kCyrillic = 28595;

// ISO 8859-5 numbers its upper half as Unicode numbers Cyrillic, with three exceptions.
constexpr int kFirstOwnByte = 0xA1;
// This is 0x360, so byte 0xB0 becomes U+0410, the Cyrillic "А".
constexpr int kCyrillicOffset = 0x0401 - kFirstOwnByte;
constexpr std::pair<int, char16_t> kExceptions[] = {{0xAD, 0x00AD}, {0xF0, 0x2116}, {0xFD, 0x00A7}};

QChar FromCyrillic(char c)
{
    const int byte = static_cast<unsigned char>(c);
    for (const auto &[exception, unit] : kExceptions) {
        if (byte == exception)
            return unit;
    }
    return QChar(byte < kFirstOwnByte ? byte : byte + kCyrillicOffset);
}

char ToCyrillic(QChar c)
{
    // Tries each byte through FromCyrillic, so a change there holds for encoding too.
    for (int byte = 0; byte < 256; ++byte) {
        if (FromCyrillic(static_cast<char>(byte)) == c)
            return static_cast<char>(byte);
    }
    return '?';
}

// Names the character set that follows, with two more bytes (PS3.5 6.1.2.5).
constexpr char Escape = 0x1B;

std::string WithoutMarks(std::string_view value)
{
    std::string text;
    text.reserve(value.size()); // private data of many megabytes are searched for names, too
    for (std::size_t i = 0; i < value.size(); ++i) {
        // Together with the loop's own step this passes the escape and two bytes. A sequence cut
        // off at the end just ends the loop.
        if (value[i] == Escape)
            i += 2;
        else
            text += value[i];
    }
    return text;
}

QString DecodeText(std::string_view value, int codePage)
{
    // Some programs write "й" as "и" and a breve, which code page 1251 lacks.
    if (codePage == kUtf8)
        return QString::fromUtf8(value.data(), static_cast<qsizetype>(value.size()))
            .normalized(QString::NormalizationForm_C);
    QString text;
    for (const char c : WithoutMarks(value))
        text += FromCyrillic(c);
    return text;
}

} // namespace

int GetDicomCharsetCodePage(std::string_view specificCharacterSet)
{
    // The search finds the number in "ISO_IR 192" and "ISO 2022 IR 144" alike, also among several
    // values. UTF-8 wins if both are named.
    if (specificCharacterSet.find("IR 192") != std::string_view::npos)
        return kUtf8;
    return specificCharacterSet.find("IR 144") != std::string_view::npos ? kCyrillic : 0;
}

std::string DecodeDicomString(std::string_view value, std::string_view specificCharacterSet)
{
    const int codePage = GetDicomCharsetCodePage(specificCharacterSet);
    return codePage ? ToAnsi(DecodeText(value, codePage)) : WithoutMarks(value);
}

std::string EncodeDicomString(std::string_view value, std::string_view specificCharacterSet)
{
    const int codePage = GetDicomCharsetCodePage(specificCharacterSet);
    if (!codePage)
        return std::string(value);
    const QString text = FromAnsi(value);
    if (codePage == kUtf8)
        return text.toStdString();
    std::string bytes;
    for (const QChar c : text)
        bytes += ToCyrillic(c);
    return bytes;
}

std::string DecodeDicomPersonName(std::string_view value, std::string_view specificCharacterSet)
{
    std::string name = DecodeDicomString(value, specificCharacterSet);
    std::replace(name.begin(), name.end(), '^', ' ');
    // "=" parts the groups of a DICOM name, and an empty first or last group leaves one at the
    // edge. One is dropped at each end; those between groups stay.
    if (GetDicomCharsetCodePage(specificCharacterSet) == kUtf8) {
        if (name.starts_with('='))
            name.erase(0, 1);
        if (name.ends_with('='))
            name.pop_back();
    }
    return name;
}
