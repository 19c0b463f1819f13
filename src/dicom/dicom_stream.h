/*
 * Couples a byte stream with the transfer syntax and settings of one pass, so that they travel
 * together. Numbers pass through Ordered in both directions, while text is written as it stands.
 * The stream is only referenced: it must outlive this object, and moving its position elsewhere
 * moves it here too.
 */
#pragma once

#include "dicom/transfer_syntax.h"
#include "platform/byte_stream.h"

#include <bit>
#include <cstdint>
#include <string>
#include <string_view>

// A byte stream read or written in one transfer syntax; one per pass.
class TDicomStream {
public:
    explicit TDicomStream(TByteStream &stream, int syntax = tsImplicitLittle)
        : TransferSyntax(syntax), FStream(stream)
    {
    }

    TByteStream &Stream() const { return FStream; }
    std::int64_t Position() const { return FStream.Position(); }
    void SetPosition(std::int64_t position) { FStream.SetPosition(position); }
    std::int64_t Size() const { return FStream.Size(); }
    // Evaluated for each number, so a change of TransferSyntax takes effect from the next one on.
    bool BigEndian() const { return TransferSyntax == tsExplicitBig; }

    std::uint16_t ReadInt16() { return ReadNumber<std::uint16_t>(); }
    std::uint32_t ReadInt32() { return ReadNumber<std::uint32_t>(); }
    std::uint64_t ReadInt64() { return ReadNumber<std::uint64_t>(); }
    void WriteInt16(std::uint16_t value) { WriteNumber(value); }
    void WriteInt32(std::uint32_t value) { WriteNumber(value); }
    void WriteInt64(std::uint64_t value) { WriteNumber(value); }
    void WriteString(std::string_view text) { FStream.Write(text.data(), text.size()); }
    void skipBytes(std::uint64_t count);

    int TransferSyntax;
    bool KeepImageDataInStream = false;
    int JpegQuality = 100;
    bool UseUndefineLength = false;
    int OnlyCurrentFrame = -1;
    bool LoadFrameInThread = false;
    int Depth = 0; // nesting of sequences being read; a hostile file must not exhaust the stack

private:
    // Reversing bytes is its own inverse, so one function serves reading and writing: 0x1234
    // becomes 0x34, then 0x3412. T must be unsigned for the shifts to work on plain bits.
    template <class T>
    T Ordered(T value) const
    {
        if (!BigEndian())
            return value;
        T result = 0;
        for (std::size_t i = 0; i < sizeof(T); ++i, value = static_cast<T>(value >> 8))
            result = static_cast<T>(result << 8 | (value & 0xFF));
        return result;
    }
    template <class T>
    T ReadNumber()
    {
        T value;
        FStream.ReadExactly(&value, sizeof value);
        return Ordered(value);
    }
    template <class T>
    void WriteNumber(T value)
    {
        value = Ordered(value);
        FStream.Write(&value, sizeof value);
    }

    TByteStream &FStream;
};

// Ordered leaves little endian values untouched, which is right only if memory has that order too.
static_assert(std::endian::native == std::endian::little);
