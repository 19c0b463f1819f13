/*
 * Bounds buffer reads and skips by what the stream still holds, and sets reading options aside
 * while a nested sequence is handled.
 */
#include "dicom/encoding/dicom_stream.h"

#include "platform/errors.h"

namespace {

constexpr int MaxDepth = 64;

} // namespace

std::int64_t TDicomStream::BytesLeft() const
{
    // A stream that grows after the first call keeps its old end here.
    if (FEnd < 0)
        FEnd = FStream.Size();
    return FEnd - FStream.Position();
}

void TDicomStream::CheckLeft(std::uint64_t count) const
{
    const std::int64_t left = BytesLeft();
    // Past the end the rest is negative, and the cast alone would turn it into a huge allowance.
    if (left < 0 || count > static_cast<std::uint64_t>(left))
        throw EDataError("Stream read error");
}

TByteBuffer TDicomStream::ReadBuffer(std::uint64_t count)
{
    CheckLeft(count);
    TByteBuffer buffer(count);
    ReadExactly(buffer.Data(), buffer.Size());
    return buffer;
}

void TDicomStream::skipBytes(std::uint64_t count)
{
    CheckLeft(count);
    SetPosition(Position() + static_cast<std::int64_t>(count));
}

TNestedScope::TNestedScope(TDicomStream &stream)
    : FStream(stream),
      FKeepImageDataInStream(stream.KeepImageDataInStream),
      FOnlyCurrentFrame(stream.OnlyCurrentFrame),
      FSignedPixels(stream.SignedPixels)
{
    // Raised before the count goes up, because a constructor that throws gets no destructor call
    // to lower it again.
    if (stream.Depth >= MaxDepth)
        throw EDataError("Sequences are nested too deeply");
    ++stream.Depth;
    stream.KeepImageDataInStream = false;
    stream.OnlyCurrentFrame = -1;
}

TNestedScope::~TNestedScope()
{
    --FStream.Depth;
    FStream.KeepImageDataInStream = FKeepImageDataInStream;
    FStream.OnlyCurrentFrame = FOnlyCurrentFrame;
    FStream.SignedPixels = FSignedPixels;
}
