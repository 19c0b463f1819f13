#pragma once

#include "platform/files/byte_stream.h"

#include <array>
#include <memory>

// The packed data inside image records. Read gives fewer bytes than asked for only where
// the data ends by its own account; data that is damaged or cut off raises.
class TUnpacker {
public:
    virtual ~TUnpacker() = default;
    virtual std::size_t Read(std::uint8_t *target, std::size_t count) = 0;
    void ReadExactly(void *target, std::size_t count); // raises when the data ends before
    virtual void CheckEnd() {} // after the last Read, where the data have a sum to check them by
};

[[noreturn]] void RaiseDamagedImage();

class TRawUnpacker : public TUnpacker {
public:
    explicit TRawUnpacker(TByteStream &source) : FSource(source) {}
    std::size_t Read(std::uint8_t *target, std::size_t count) override;

private:
    TByteStream &FSource;
};

class TZlibUnpacker : public TUnpacker {
public:
    explicit TZlibUnpacker(TByteStream &source);
    ~TZlibUnpacker() override;
    std::size_t Read(std::uint8_t *target, std::size_t count) override;
    void CheckEnd() override;

private:
    struct TState;
    TByteStream &FSource;
    const std::unique_ptr<TState> FState;
};

// Codes of 9 to 12 bits, least significant bit first, as the oldest records have them.
class TLZWUnpacker : public TUnpacker {
public:
    explicit TLZWUnpacker(TByteStream &source);
    std::size_t Read(std::uint8_t *target, std::size_t count) override;

private:
    static constexpr int ClearCode = 256, EndCode = 257, StartCode = 258;
    static constexpr int StartCodeLen = 9, MaxCodeLen = 12, TableSize = 1 << MaxCodeLen;
    struct TIndex {
        std::uint16_t Pref; // the code of the string without its last byte
        std::uint8_t Pix;   // which is this
    };

    int ReadCode();
    void Decode(int code);

    TByteStream &FSource;
    std::array<std::uint8_t, 16384> FBuffer;
    std::size_t FBuffered = 0, FNextByte = 0;
    unsigned FBits = 0;
    int FBitCount = 0;

    std::array<TIndex, TableSize> FIndexes;
    int FCodeLen = StartCodeLen, FNextCode = StartCode;
    int FPrevious = -1; // the code before; none at the start and after a clear code
    bool FEnded = false;

    std::array<std::uint8_t, TableSize + 1> FStack; // of the string under way, its end first
    std::size_t FStackTop = 0;
};

class TZlibPacker {
public:
    explicit TZlibPacker(TByteStream &target);
    ~TZlibPacker();
    void Write(TByteSpan bytes);
    void Finish(); // without it the data are cut off

private:
    void Deflate(TByteSpan bytes, int flush);

    struct TState;
    TByteStream &FTarget;
    const std::unique_ptr<TState> FState;
};
