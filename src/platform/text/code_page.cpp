/*
 * Converts between UTF-16 and 8-bit text with a table of its own, independent of the locale.
 * FromAnsi indexes kHighHalf by byte; ToAnsi searches a copy sorted by unit, so both directions
 * rest on the same data. DecodeText chooses an encoding for a file's bytes: the one its byte-order
 * mark names, else UTF-8 if the bytes survive a round trip, else the code page.
 */
#include "platform/text/code_page.h"

#include <QStringDecoder>

#include <algorithm>
#include <array>

namespace {

// Code page 1251, bytes 0x80 to 0xFF. The unassigned byte 0x98 keeps its own
// number, so that every byte survives a round trip.
constexpr std::array<char16_t, 128> kHighHalf = {
    0x0402, 0x0403, 0x201A, 0x0453, 0x201E, 0x2026, 0x2020, 0x2021, 0x20AC, 0x2030, 0x0409, 0x2039, 0x040A,
    0x040C, 0x040B, 0x040F, 0x0452, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014, 0x0098, 0x2122,
    0x0459, 0x203A, 0x045A, 0x045C, 0x045B, 0x045F, 0x00A0, 0x040E, 0x045E, 0x0408, 0x00A4, 0x0490, 0x00A6,
    0x00A7, 0x0401, 0x00A9, 0x0404, 0x00AB, 0x00AC, 0x00AD, 0x00AE, 0x0407, 0x00B0, 0x00B1, 0x0406, 0x0456,
    0x0491, 0x00B5, 0x00B6, 0x00B7, 0x0451, 0x2116, 0x0454, 0x00BB, 0x0458, 0x0405, 0x0455, 0x0457, 0x0410,
    0x0411, 0x0412, 0x0413, 0x0414, 0x0415, 0x0416, 0x0417, 0x0418, 0x0419, 0x041A, 0x041B, 0x041C, 0x041D,
    0x041E, 0x041F, 0x0420, 0x0421, 0x0422, 0x0423, 0x0424, 0x0425, 0x0426, 0x0427, 0x0428, 0x0429, 0x042A,
    0x042B, 0x042C, 0x042D, 0x042E, 0x042F, 0x0430, 0x0431, 0x0432, 0x0433, 0x0434, 0x0435, 0x0436, 0x0437,
    0x0438, 0x0439, 0x043A, 0x043B, 0x043C, 0x043D, 0x043E, 0x043F, 0x0440, 0x0441, 0x0442, 0x0443, 0x0444,
    0x0445, 0x0446, 0x0447, 0x0448, 0x0449, 0x044A, 0x044B, 0x044C, 0x044D, 0x044E, 0x044F};

struct TBackEntry {
    char16_t Unit;
    char Byte;
};

// Sorted by unit for the binary search. Index 64 of kHighHalf holds 0x0410, which gives the entry
// {0x0410, 0xC0}.
std::array<TBackEntry, 128> MakeBackTable()
{
    std::array<TBackEntry, 128> table;
    for (int i = 0; i < 128; ++i)
        table[i] = {kHighHalf[i], static_cast<char>(i + 128)};
    std::sort(table.begin(), table.end(),
              [](const TBackEntry &a, const TBackEntry &b) { return a.Unit < b.Unit; });
    return table;
}

char ByteOfUnit(char16_t unit)
{
    if (unit < 0x80)
        return static_cast<char>(unit);
    static const auto table = MakeBackTable();
    // For a unit that is not in the table the search stops at the next larger one: 0x00C0 lands on
    // 0x0401. Hence the test for equality before the byte is used.
    const auto it = std::lower_bound(table.begin(), table.end(), unit,
                                     [](const TBackEntry &e, char16_t u) { return e.Unit < u; });
    return it != table.end() && it->Unit == unit ? it->Byte : '?';
}

} // namespace

QString FromAnsi(std::string_view text)
{
    QString result(static_cast<qsizetype>(text.size()), Qt::Uninitialized);
    QChar *out = result.data();
    for (const char c : text) {
        // char may be signed; without the cast 0xC0 would be negative and pass for ASCII.
        const auto byte = static_cast<unsigned char>(c);
        *out++ = byte < 0x80 ? QChar(byte) : QChar(kHighHalf[byte - 0x80]);
    }
    return result;
}

std::string ToAnsi(QStringView text)
{
    std::string result(static_cast<std::size_t>(text.size()), '\0');
    std::transform(text.begin(), text.end(), result.begin(), [](QChar c) { return ByteOfUnit(c.unicode()); });
    return result;
}

QString DecodeText(std::string_view bytes)
{
    // Borrows the bytes without a copy, so data must not outlive this call.
    const QByteArray data = QByteArray::fromRawData(bytes.data(), static_cast<qsizetype>(bytes.size()));
    if (const auto encoding = QStringConverter::encodingForData(data))
        return QStringDecoder(*encoding).decode(data);
    const QString text = QString::fromUtf8(data);
    // Invalid UTF-8 decodes to U+FFFD, which encodes to other bytes: a lone 0xC0 comes back as EF
    // BF BD, and the code page is used.
    return text.toUtf8() == data ? text : FromAnsi(bytes);
}
