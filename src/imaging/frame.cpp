/*
 * Keeps one frame's bytes either in memory or as a place in a stream, and moves between the two.
 * Reading is lazy: Data pulls the bytes in on first use, and Span, TakeData, LeaveStream and
 * SaveData go through it. FHasDecompress and FChanged tell whether the bytes in memory are still
 * the stored form; when they are not, StoredBytes turns to the stream if it can. The stream is
 * borrowed, so reads here set its position first and leave it moved.
 */
#include "imaging/frame.h"

#include "dicom/transfer_syntax.h"

#include <QFile>

#include <stdexcept>

// The copy gets no stream, so ResetToStream does nothing on it until SetStoredPlace gives it one.
TDicomImageData::TDicomImageData(TDicomImageData &source)
    : FImageData(TByteBuffer::CopyOf(source.Span())),
      FLen(source.FLen),
      FTransferSyntax(source.FTransferSyntax),
      FHasDecompress(source.FHasDecompress),
      FColorSpaceIsConverted(source.FColorSpaceIsConverted)
{
}

TDicomImageData::TDicomImageData(int transferSyntax, TByteBuffer data)
    : FImageData(std::move(data)),
      FLen(static_cast<std::int64_t>(FImageData.Size())),
      FTransferSyntax(transferSyntax)
{
}

TDicomImageData::TDicomImageData(std::size_t length)
    : TDicomImageData(tsExplicitLittle, TByteBuffer::Zeroed(length))
{
}

TDicomImageData::TDicomImageData(int transferSyntax, std::int64_t length, TByteStream &stream)
    : FLen(length),
      FTransferSyntax(transferSyntax),
      FImageStream(&stream),
      FImagePositionInStream(stream.Position()),
      FImageLenInStream(length),
      FImageDataMode(idsmStreamData)
{
    // The caller's reading goes on behind the frame, as if its bytes had been read.
    stream.SetPosition(FImagePositionInStream + length);
}

std::uint8_t *TDicomImageData::Data()
{
    if (IsInStream() && FImageStream) {
        FImageStream->SetPosition(FImagePositionInStream);
        FImageData = FImageStream->ReadBuffer(static_cast<std::uint64_t>(FImageLenInStream));
        FImageDataMode = idsmMemoryData;
    }
    return FImageData.Data();
}

TByteSpan TDicomImageData::Span()
{
    Data();
    return FImageData.Span();
}

void TDicomImageData::SetDecoded(TByteBuffer samples)
{
    // SetData raises FChanged, so clearing it must come after. Decoded samples still match the
    // stored form, which StoredBytes may go on reading from the stream.
    SetData(std::move(samples));
    FHasDecompress = true;
    FChanged = false;
}

void TDicomImageData::SetData(TByteBuffer bytes)
{
    FImageData = std::move(bytes);
    FLen = static_cast<std::int64_t>(FImageData.Size());
    FImageDataMode = idsmMemoryData;
    FChanged = true;
}

TByteBuffer TDicomImageData::TakeData()
{
    // FLen keeps the old length, so HoldsStoredBytes does not take the emptied buffer of a frame
    // that had bytes for its stored form.
    Data();
    return std::exchange(FImageData, {});
}

void TDicomImageData::FreeData1()
{
    FImageData = {};
}

void TDicomImageData::ResetToStream()
{
    // An empty buffer has nothing to drop, or was emptied by FreeData1, which is final.
    if (!FImageStream || FImageData.Empty())
        return;
    FImageData = {};
    FLen = FImageLenInStream;
    FImageDataMode = idsmStreamData;
    FHasDecompress = FColorSpaceIsConverted = FChanged = false;
}

void TDicomImageData::LeaveStream()
{
    // The read needs the stream, so it comes before the pointer is cleared.
    Data();
    FImageStream = nullptr;
}

void TDicomImageData::SaveData(const QString &fileName)
{
    const TByteSpan bytes = Span();
    TFileStream file(fileName, TFileMode::Create);
    file.Write(bytes.data(), bytes.size());
    file.Flush();
}

void TDicomImageData::LoadData(const QString &fileName)
{
    if (!QFile::exists(fileName))
        return;
    TFileStream file(fileName, TFileMode::OpenRead);
    // FLen, the length of the present bytes, decides how much is read, not the file's size.
    SetData(file.ReadBuffer(static_cast<std::uint64_t>(FLen)));
}

TDicomImageData::TStoredPlace TDicomImageData::StoredPlace() const
{
    return {FImageStream, FImagePositionInStream, FImageLenInStream, FTransferSyntax, FChanged};
}

void TDicomImageData::SetStoredPlace(const TStoredPlace &place)
{
    FImageStream = place.Stream;
    FImagePositionInStream = place.Position;
    FImageLenInStream = place.Length;
    FTransferSyntax = place.TransferSyntax;
    FChanged = place.Changed;
    // With samples in memory, FLen must go on counting those and not the stored bytes.
    if (IsInStream())
        FLen = place.Length;
}

bool TDicomImageData::HasStoredBytes() const
{
    return HoldsStoredBytes() || (FImageStream && !FChanged);
}

TByteSpan TDicomImageData::StoredBytes(TByteBuffer &holder) const
{
    if (HoldsStoredBytes())
        return FImageData.Span();
    if (!HasStoredBytes())
        throw std::logic_error("The frame's stored bytes are gone");
    FImageStream->SetPosition(FImagePositionInStream);
    holder = FImageStream->ReadBuffer(static_cast<std::uint64_t>(FImageLenInStream));
    return holder.Span();
}

void TDicomImageData::RestoreStoredBytes(TByteBuffer bytes)
{
    SetData(std::move(bytes));
    FHasDecompress = FColorSpaceIsConverted = FChanged = false;
}
