/*
 * Writes and reads texts as a 32-bit count followed by the units themselves. Every pair goes
 * through WriteLength and ReadLength, so the count is checked in one place, before any payload is
 * written or memory taken. The code page pair only converts and leaves the record to the byte
 * pair.
 */
#include "platform/text/string_fields.h"

#include "platform/errors.h"
#include "platform/files/record_fields.h"
#include "platform/text/code_page.h"

#include <limits>
#include <stdexcept>

namespace {

void WriteLength(TByteStream &stream, std::size_t length)
{
    // Checked before the cast, which would turn 2147483648 into a negative count, read back as an
    // empty text.
    if (length > static_cast<std::size_t>(std::numeric_limits<std::int32_t>::max()))
        throw std::length_error("Stream write error");
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(length));
}

// The number of units that follow, known to be there.
std::size_t ReadLength(TByteStream &stream, std::int64_t unitSize)
{
    const std::int64_t length = ReadValue<std::int32_t>(stream);
    if (length <= 0)
        return 0;
    // The 64-bit product can't overflow: 2147483647 units of 2 bytes come to 4294967294.
    if (length * unitSize > stream.BytesLeft())
        throw EDataError("Stream read error");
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
    if (length > 0)
        stream.Write(text.utf16(), length * sizeof(char16_t));
}

QString StreamReadUnicodeStr(TByteStream &stream)
{
    const std::size_t length = ReadLength(stream, sizeof(char16_t));
    QString text(static_cast<qsizetype>(length), Qt::Uninitialized);
    stream.ReadExactly(text.data(), length * sizeof(char16_t));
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
