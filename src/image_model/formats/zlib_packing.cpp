/*
 * Unpacks and packs zlib streams piece by piece, with the packed side passing through
 * TPiece::Bytes in both directions. Unpacking refills that buffer from the source and inflates
 * right into the caller's memory; packing deflates into it and writes out what came. The z_stream
 * lives on between calls, so data may be handed over in portions of any size.
 */
#include "image_model/formats/unpacker.h"

#include <zlib.h>

#include <algorithm>
#include <limits>
#include <new>

namespace {

// Runs alone are looked for: medical pictures, whose high bytes lie together, gain little
// from more, and it is several times quicker.
constexpr int Level = 1, WindowBits = 15, MemoryLevel = 7, Strategy = Z_RLE;
constexpr std::size_t PieceSize = 65536;

struct TPiece {
    z_stream Stream = {};
    std::array<std::uint8_t, PieceSize> Bytes;
};

// A larger count is served over several rounds of the loop in Read.
uInt AvailableOf(std::size_t count)
{
    return static_cast<uInt>(std::min<std::size_t>(count, std::numeric_limits<uInt>::max()));
}

} // namespace

struct TZlibUnpacker::TState : TPiece {
    bool Ended = false;
};
struct TZlibPacker::TState : TPiece {};

TZlibUnpacker::TZlibUnpacker(TByteStream &source) : FSource(source), FState(std::make_unique<TState>())
{
    if (inflateInit(&FState->Stream) != Z_OK)
        throw std::bad_alloc();
}

TZlibUnpacker::~TZlibUnpacker()
{
    inflateEnd(&FState->Stream);
}

std::size_t TZlibUnpacker::Read(std::uint8_t *target, std::size_t count)
{
    z_stream &stream = FState->Stream;
    std::size_t done = 0;
    while (done < count && !FState->Ended) {
        if (stream.avail_in == 0) {
            stream.next_in = FState->Bytes.data();
            stream.avail_in = static_cast<uInt>(FSource.Read(FState->Bytes.data(), PieceSize));
            // The source ran out before zlib reported the end of its stream, so the data are cut
            // off.
            if (stream.avail_in == 0)
                RaiseDamagedImage();
        }
        const uInt room = AvailableOf(count - done);
        stream.next_out = target + done;
        stream.avail_out = room;
        const int result = inflate(&stream, Z_NO_FLUSH);
        done += room - stream.avail_out;
        if (result == Z_STREAM_END)
            FState->Ended = true;
        else if (result != Z_OK)
            RaiseDamagedImage();
    }
    return done;
}

void TZlibUnpacker::CheckEnd()
{
    // A Read that just fills its target can stop before the checksum behind the data. Reading on
    // until the stream ends makes inflate compare it, and a mismatch raises; surplus bytes are
    // dropped.
    std::uint8_t byte;
    while (Read(&byte, 1) == 1)
        ;
}

TZlibPacker::TZlibPacker(TByteStream &target) : FTarget(target), FState(std::make_unique<TState>())
{
    if (deflateInit2(&FState->Stream, Level, Z_DEFLATED, WindowBits, MemoryLevel, Strategy) != Z_OK)
        throw std::bad_alloc();
}

TZlibPacker::~TZlibPacker()
{
    deflateEnd(&FState->Stream);
}

void TZlibPacker::Deflate(TByteSpan bytes, int flush)
{
    z_stream &stream = FState->Stream;
    stream.next_in = const_cast<std::uint8_t *>(bytes.data());
    stream.avail_in = static_cast<uInt>(bytes.size());
    // A full output buffer may mean that more is waiting; room left over means that zlib has taken
    // all the input.
    do {
        stream.next_out = FState->Bytes.data();
        stream.avail_out = PieceSize;
        deflate(&stream, flush);
        FTarget.Write(FState->Bytes.data(), PieceSize - stream.avail_out);
    } while (stream.avail_out == 0);
}

void TZlibPacker::Write(TByteSpan bytes)
{
    // Keeps each size within the 32 bits of avail_in: 2.5 GiB go as 1, 1 and 0.5 GiB.
    constexpr std::size_t most = std::size_t{1} << 30;
    for (; !bytes.empty(); bytes = bytes.subspan(std::min(bytes.size(), most)))
        Deflate(bytes.first(std::min(bytes.size(), most)), Z_NO_FLUSH);
}

void TZlibPacker::Finish()
{
    // Writes what zlib still holds back and the checksum. It must come last, as a finished stream
    // takes no more input.
    Deflate({}, Z_FINISH);
}
