/*
 * Delivers unpacked image bytes, either straight from the stream or from LZW codes. For LZW, Read
 * acts on clear and end codes itself and hands the others to Decode, which leaves a string on
 * FStack for Read to pop. Stack, table and code length outlast the call, so a string cut short by
 * a full target goes on in the next Read.
 */
#include "image_model/formats/unpacker.h"

#include <stdexcept>

void RaiseDamagedImage()
{
    throw std::runtime_error("Данные изображения повреждены.");
}

void TUnpacker::ReadExactly(void *target, std::size_t count)
{
    if (Read(static_cast<std::uint8_t *>(target), count) != count)
        RaiseDamagedImage();
}

std::size_t TRawUnpacker::Read(std::uint8_t *target, std::size_t count)
{
    FSource.ReadExactly(target, count);
    return count;
}

TLZWUnpacker::TLZWUnpacker(TByteStream &source) : FSource(source) {}

int TLZWUnpacker::ReadCode()
{
    while (FBitCount < FCodeLen) {
        if (FNextByte == FBuffered) {
            FBuffered = FSource.Read(FBuffer.data(), FBuffer.size());
            FNextByte = 0;
            if (FBuffered == 0)
                RaiseDamagedImage();
        }
        FBits |= static_cast<unsigned>(FBuffer[FNextByte++]) << FBitCount;
        FBitCount += 8;
    }
    const int code = static_cast<int>(FBits & ((1u << FCodeLen) - 1));
    FBits >>= FCodeLen;
    FBitCount -= FCodeLen;
    return code;
}

// Puts the string of the code on the stack and the next entry into the table.
void TLZWUnpacker::Decode(int code)
{
    // At the start and after a clear code there is no string to extend, so the code must be a
    // plain byte and adds no table entry.
    if (FPrevious < 0) {
        if (code > EndCode)
            RaiseDamagedImage();
        FStack[FStackTop++] = static_cast<std::uint8_t>(code);
        FPrevious = code;
        return;
    }
    if (code > FNextCode)
        RaiseDamagedImage();
    // The code that this very step defines: the string before and its own first byte.
    const bool isNew = code == FNextCode;
    // Keeps FStack[0], the byte popped last, free until the first byte is known. This needs an
    // empty stack on entry, which Read ensures.
    if (isNew)
        ++FStackTop;
    int rest = isNew ? FPrevious : code;
    for (; rest > EndCode; rest = FIndexes[static_cast<std::size_t>(rest)].Pref)
        FStack[FStackTop++] = FIndexes[static_cast<std::size_t>(rest)].Pix;
    const auto first = static_cast<std::uint8_t>(rest);
    FStack[FStackTop++] = first;
    if (isNew)
        FStack[0] = first;
    if (FNextCode < TableSize) {
        FIndexes[static_cast<std::size_t>(FNextCode++)] = {static_cast<std::uint16_t>(FPrevious), first};
        // Storing entry 511 makes FNextCode 512, so the next code is read with 10 bits. At 12 bits
        // the length stays, and a full table takes no more entries.
        if (FNextCode == 1 << FCodeLen && FCodeLen < MaxCodeLen)
            ++FCodeLen;
    }
    FPrevious = code;
}

std::size_t TLZWUnpacker::Read(std::uint8_t *target, std::size_t count)
{
    std::size_t done = 0;
    while (done < count) {
        for (; FStackTop > 0 && done < count; ++done)
            target[done] = FStack[--FStackTop];
        if (done == count || FEnded)
            break;
        const int code = ReadCode();
        if (code == EndCode) {
            FEnded = true;
        } else if (code == ClearCode) {
            FCodeLen = StartCodeLen;
            FNextCode = StartCode;
            FPrevious = -1;
        } else {
            Decode(code);
        }
    }
    return done;
}
