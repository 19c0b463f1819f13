#pragma once

#include <QString>

#include <string>
#include <string_view>

class TByteStream;

// Texts inside the system's own binary records: a signed 32-bit little-endian
// length N, then the payload; N of 0 or less is the empty text. Nothing in the
// record tells which pair wrote it, so each record sticks to one pair a field.
// A length beyond the end of the stream raises "Stream read error" before
// anything is allocated.

// N bytes in code page 1251.
void StreamWriteStrAnsi(TByteStream &stream, QStringView text);
QString StreamReadStrAnsi(TByteStream &stream);

// N UTF-16 units.
void StreamWriteUnicodeStr(TByteStream &stream, QStringView text);
QString StreamReadUnicodeStr(TByteStream &stream);

// The same layout; records that once held wide strings name it so.
inline void StreamWriteWideStr(TByteStream &stream, QStringView text)
{
    StreamWriteUnicodeStr(stream, text);
}
inline QString StreamReadWideStr(TByteStream &stream)
{
    return StreamReadUnicodeStr(stream);
}

// N bytes as they are.
void StreamWriteAnsiStr(TByteStream &stream, std::string_view bytes);
std::string StreamReadAnsiStr(TByteStream &stream);
