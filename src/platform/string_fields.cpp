/*
 * Writes and reads strings as a signed 32-bit little-endian length and then that many units. The
 * length counts units, not bytes: three UTF-16 units are stored as 3 and six bytes. The StrAnsi
 * pair only adds the conversion from and to QString around the AnsiStr pair.
 */
#include "platform/string_fields.h"

#include "platform/byte_stream.h"
#include "platform/code_page.h"

#include <QtEndian>

#include <limits>
#include <stdexcept>

namespace {

void WriteLength(TByteStream &stream, std::size_t length)
{
    // Beyond this limit the cast below could give a negative length, which ReadLength takes for an
    // empty string.
    if (length > static_cast<std::size_t>(std::numeric_limits<std::int32_t>::max()))
        throw std::length_error("Stream write error");
    const qint32 littleEndian = qToLittleEndian(static_cast<qint32>(length));
    stream.Write(&littleEndian, sizeof littleEndian);
}

// The number of units that follow, known to be there.
std::size_t ReadLength(TByteStream &stream, std::int64_t unitSize)
{
    qint32 littleEndian = 0;
    stream.ReadExactly(&littleEndian, sizeof littleEndian);
    const std::int64_t length = qFromLittleEndian(littleEndian);
    if (length <= 0)
        return 0;
    // Checked before the callers allocate, so that a damaged length cannot ask for gigabytes: 1000
    // units of 2 bytes need 2000 bytes left. The product is 64-bit and cannot overflow.
    if (length * unitSize > stream.BytesLeft())
        throw std::runtime_error("Stream read error");
    return static_cast<std::size_t>(length);
}

} // namespace

void StreamWriteStrAnsi(TByteStream &stream, QStringView text)
{
    StreamWriteAnsiStr(stream, ToAnsi(text));
}

QString StreamReadStrAnsi(TByteStream &stream)
{
    return FromAnsi(StreamReadAnsiStr(stream));
}

void StreamWriteUnicodeStr(TByteStream &stream, QStringView text)
{
    const auto length = static_cast<std::size_t>(text.size());
    WriteLength(stream, length);
    if (length == 0)
        return;
    // The byte order is set in a copy, as the caller's text is only a view.
    std::u16string units(length, u'\0');
    qToLittleEndian<quint16>(text.utf16(), text.size(), units.data());
    stream.Write(units.data(), length * sizeof(char16_t));
}

QString StreamReadUnicodeStr(TByteStream &stream)
{
    const std::size_t length = ReadLength(stream, sizeof(char16_t));
    QString text(static_cast<qsizetype>(length), Qt::Uninitialized);
    stream.ReadExactly(text.data(), length * sizeof(char16_t));
    // Source and target are the same buffer, so the units are converted in place.
    qFromLittleEndian<quint16>(text.data(), text.size(), text.data());
    return text;
}

void StreamWriteAnsiStr(TByteStream &stream, std::string_view bytes)
{
    WriteLength(stream, bytes.size());
    if (!bytes.empty())
        stream.Write(bytes.data(), bytes.size());
}

std::string StreamReadAnsiStr(TByteStream &stream)
{
    std::string bytes(ReadLength(stream, 1), '\0');
    stream.ReadExactly(bytes.data(), bytes.size());
    return bytes;
}
