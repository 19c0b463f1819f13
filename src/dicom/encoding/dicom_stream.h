#pragma once

#include "dicom/transfer_syntax.h"
#include "platform/files/byte_stream.h"

#include <bit>
#include <concepts>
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
    bool BigEndian() const { return TransferSyntax == tsExplicitBig; }

    // For reading: the size is asked for once, not per element.
    std::int64_t BytesLeft() const;
    void ReadExactly(void *buffer, std::size_t count) { FStream.ReadExactly(buffer, count); }
    TByteBuffer ReadBuffer(std::uint64_t count); // checked against what is left, then allocated
    void skipBytes(std::uint64_t count);

    std::uint16_t ReadInt16() { return ReadNumber<std::uint16_t>(); }
    std::uint32_t ReadInt32() { return ReadNumber<std::uint32_t>(); }
    std::uint64_t ReadInt64() { return ReadNumber<std::uint64_t>(); }
    std::uint32_t ReadTag()
    {
        const std::uint32_t group = ReadInt16();
        return group << 16 | ReadInt16();
    }
    void WriteInt16(std::uint16_t value) { WriteNumber(value); }
    void WriteInt32(std::uint32_t value) { WriteNumber(value); }
    void WriteInt64(std::uint64_t value) { WriteNumber(value); }
    void WriteTag(std::uint32_t tag)
    {
        WriteInt16(static_cast<std::uint16_t>(tag >> 16));
        WriteInt16(static_cast<std::uint16_t>(tag));
    }
    void WriteItemHeader(std::uint32_t tag, std::uint32_t length)
    {
        WriteTag(tag);
        WriteInt32(length);
    }
    void WriteString(std::string_view text) { FStream.Write(text.data(), text.size()); }

    // Between the stream's byte order and the machine's, either way.
    template <std::unsigned_integral T>
    T Ordered(T value) const
    {
        if (!BigEndian())
            return value;
        T result = 0;
        for (std::size_t i = 0; i < sizeof(T); ++i, value = static_cast<T>(value >> 8))
            result = static_cast<T>(result << 8 | (value & 0xFF));
        return result;
    }
    float Ordered(float value) const
    {
        return std::bit_cast<float>(Ordered(std::bit_cast<std::uint32_t>(value)));
    }
    double Ordered(double value) const
    {
        return std::bit_cast<double>(Ordered(std::bit_cast<std::uint64_t>(value)));
    }

    int TransferSyntax;
    bool KeepImageDataInStream = false;
    int JpegQuality = 100;
    bool UseUndefineLength = false;
    int OnlyCurrentFrame = -1;
    bool LoadFrameInThread = false;
    bool IsMessage = false;    // from a peer, which has sent all of it or else failed
    bool SignedPixels = false; // as read so far: decides the sign of values that are "US or SS"
    int Depth = 0;             // sequences around the place that is read or written

private:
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

    void CheckLeft(std::uint64_t count) const;

    TByteStream &FStream;
    mutable std::int64_t FEnd = -1;
};

// Part of a stream in another syntax, such as the content of an element sent as UN.
class TSyntaxScope {
public:
    TSyntaxScope(TDicomStream &stream, int syntax) : FStream(stream), FSaved(stream.TransferSyntax)
    {
        stream.TransferSyntax = syntax;
    }
    ~TSyntaxScope() { FStream.TransferSyntax = FSaved; }
    TSyntaxScope(const TSyntaxScope &) = delete;
    TSyntaxScope &operator=(const TSyntaxScope &) = delete;

private:
    TDicomStream &FStream;
    const int FSaved;
};

// The items of one sequence. What a caller wants done with the frames concerns the
// object's own pixel data, not the icons inside it.
class TNestedScope {
public:
    explicit TNestedScope(TDicomStream &stream); // raises when a hostile file would exhaust the stack
    ~TNestedScope();
    TNestedScope(const TNestedScope &) = delete;
    TNestedScope &operator=(const TNestedScope &) = delete;

private:
    TDicomStream &FStream;
    const bool FKeepImageDataInStream;
    const int FOnlyCurrentFrame;
    const bool FSignedPixels;
};

static_assert(std::endian::native == std::endian::little);
