/*
 * Writes the values of binary elements, pixel data above all. TPixelWriter settles in its
 * constructor which frames go out and whether they are decoded first; each frame then passes
 * WriteFrame, which copies its stored bytes or transcodes it through the image of the data set.
 * The caller must have written the element header already and left the stream at the start of the
 * value, because CorrectHeader goes back over that header. Other elements go item by item through
 * WriteOBValue.
 */
#include "dicom/pixel_data.h"

#include "dicom/encoding/wire_format.h"
#include "imaging/dicom_image.h"
#include "imaging/frame.h"
#include "imaging/frame_encoder.h"
#include "platform/work_steps.h"

#include <algorithm>
#include <stdexcept>

namespace {

void WritePadded(TDicomStream &stream, TByteSpan bytes, bool withLength)
{
    // The length counts the padding: 5 bytes are announced as 6.
    if (withLength)
        stream.WriteInt32(CheckedLength(bytes.size() + bytes.size() % 2));
    stream.Stream().Write(bytes.data(), bytes.size());
    if (bytes.size() % 2)
        stream.Stream().Write("", 1);
}

TByteBuffer Swapped(TByteSpan bytes, std::size_t valueSize)
{
    TByteBuffer result = TByteBuffer::CopyOf(bytes);
    SwapBytes(result.Span(), valueSize);
    return result;
}

// A frame that had to be decoded for writing is put back as it was.
class TFrameKeeper {
public:
    explicit TFrameKeeper(TDicomImageData &frame) : FFrame(frame), FDecoded(frame.HasDecompress())
    {
        // The bytes are copied just when there is no stream to load them from again; a frame that
        // was decoded before is left alone.
        if (!FDecoded && !frame.ImageStream())
            FStored = TByteBuffer::CopyOf(frame.Span());
    }
    ~TFrameKeeper()
    {
        if (FDecoded)
            return;
        if (FFrame.ImageStream())
            FFrame.ResetToStream();
        else
            FFrame.RestoreStoredBytes(std::move(FStored));
    }
    TFrameKeeper(const TFrameKeeper &) = delete;
    TFrameKeeper &operator=(const TFrameKeeper &) = delete;

private:
    TDicomImageData &FFrame;
    bool FDecoded;
    TByteBuffer FStored;
};

std::size_t SampleSize(const TDicomAttributes &attributes)
{
    // 12 bits give (12 + 7) / 8 = 2 bytes; a missing or zero value gives 1.
    return static_cast<std::size_t>(std::clamp((attributes.getInteger(0x0028, 0x0100) + 7) / 8, 1, 8));
}

class TPixelWriter {
public:
    TPixelWriter(TDicomAttribute &element, TDicomStream &stream);
    void Write() { IsNativeSyntax(FSyntax) ? WriteNative() : WriteEncapsulated(); }

private:
    void CheckUnpackedLength() const;
    void WriteNative();
    void WriteEncapsulated();
    void WriteFrame(std::size_t index, bool withLength);
    void WriteStoredFrame(const TDicomImageData &frame, bool withLength);
    void CopyStoredFrame(const TDicomImageData::TStoredPlace &place, bool withLength);
    void WriteTranscodedFrame(std::size_t index, bool withLength);
    void CorrectHeader(std::string_view vr, std::uint32_t length);

    TDicomAttribute &FElement;
    TDicomStream &FStream;
    // Where the value begins, right behind its length field; CorrectHeader counts back from here.
    std::int64_t FValueStart;
    int FSyntax;
    // Frames from FFirst up to, but not including, FEnd are written.
    std::size_t FFirst = 0, FEnd;
    TDicomImage *FImage = nullptr; // only when something is transcoded
    bool FTranscodeAll = false;
    std::size_t FSampleSize; // in bytes
};

TPixelWriter::TPixelWriter(TDicomAttribute &element, TDicomStream &stream)
    : FElement(element),
      FStream(stream),
      FValueStart(stream.Position()),
      FSyntax(stream.TransferSyntax),
      FEnd(element.Frames().size()),
      FSampleSize(SampleSize(*element.Parent()))
{
    if (stream.OnlyCurrentFrame >= 0) {
        FFirst = static_cast<std::size_t>(stream.OnlyCurrentFrame);
        if (FFirst >= FEnd)
            throw std::runtime_error("There is no frame " + std::to_string(FFirst + 1) + " to write");
        FEnd = FFirst + 1;
    }
    const auto &frames = element.Frames();
    // Every frame is tested, even if one alone is written: TPixelDescription asks the same of all
    // frames, and header and bytes must agree.
    if (std::none_of(frames.begin(), frames.end(),
                     [&](const auto &frame) { return NeedsTranscoding(*frame, FSyntax); }))
        return;
    FImage = element.Parent()->ImageData();
    if (!FImage)
        throw std::runtime_error("The pixel data cannot be decoded");
    // One description holds for all frames.
    FTranscodeAll = FImage->SamplePerPixel() == 3 || !FImage->HasStoredLayout();
}

// First of all: to unpack such a film can take the rest of the disk.
void TPixelWriter::CheckUnpackedLength() const
{
    if (!FImage)
        return;
    // Starting from a 64-bit 1 keeps the product from overflowing 32 bits. At 1024 x 1024 with
    // three 8-bit samples a frame takes 3145728 bytes: 1365 frames pass, 1366 are refused.
    const std::uint64_t samples =
        std::uint64_t{1} * FImage->Width() * FImage->Height() * FImage->SamplePerPixel();
    if (samples * ((FImage->Bits() + 7) / 8) * (FEnd - FFirst) >= UndefinedLength)
        throw std::runtime_error(
            "Этот фильм можно передать или записать только сжатым: без сжатия он больше 4 ГБ.");
}

void TPixelWriter::WriteNative()
{
    CheckUnpackedLength();
    // Native frames lie without gaps, so padding waits until the end: three frames of 5 bytes make
    // 15, and one byte is added.
    for (std::size_t i = FFirst; i < FEnd; ++i)
        WriteFrame(i, false);
    if ((FStream.Position() - FValueStart) % 2)
        FStream.Stream().Write("", 1);
    const std::int64_t end = FStream.Position();
    // Bytes may go out as words too, but for big endian ones, where they would be exchanged.
    const bool asWords = FSampleSize > 1 || (FElement.VRCode() != vrOB && FSyntax != tsExplicitBig);
    CorrectHeader(asWords ? "OW" : "OB", CheckedLength(static_cast<std::uint64_t>(end - FValueStart)));
    FStream.SetPosition(end);
}

void TPixelWriter::WriteEncapsulated()
{
    // The length is known beforehand here, and the stream ends up at the start of the value again,
    // ready for the items.
    CorrectHeader("OB", UndefinedLength);
    // Offsets have 32 bits. Where there are none, readers go from frame to frame.
    const bool hasOffsets = FElement.GetDataLen(FSyntax) < UndefinedLength;
    std::vector<std::uint32_t> offsets(hasOffsets ? FEnd - FFirst : 0);
    FStream.WriteItemHeader(ItemTag, CheckedLength(offsets.size() * 4));
    const std::int64_t table = FStream.Position();
    const std::int64_t firstItem = table + std::ssize(offsets) * 4;
    // Room for the table is taken now; the offsets are known only after the frames are written.
    for (const std::uint32_t offset : offsets)
        FStream.WriteInt32(offset);
    for (std::size_t i = FFirst; i < FEnd; ++i) {
        // Counted from the tag of the first frame's item, so the first offset is 0. After a frame
        // of 1001 bytes the second is 4 + 4 + 1002 = 1010.
        if (hasOffsets)
            offsets[i - FFirst] = CheckedLength(static_cast<std::uint64_t>(FStream.Position() - firstItem));
        FStream.WriteTag(ItemTag);
        WriteFrame(i, true);
    }
    FStream.WriteItemHeader(SequenceDelimiterTag, 0);
    const std::int64_t end = FStream.Position();
    FStream.SetPosition(table);
    for (const std::uint32_t offset : offsets)
        FStream.WriteInt32(offset);
    FStream.SetPosition(end);
}

void TPixelWriter::WriteFrame(std::size_t index, bool withLength)
{
    TellWorkDone(static_cast<std::int64_t>(index - FFirst), static_cast<std::int64_t>(FEnd - FFirst));
    const TDicomImageData &frame = *FElement.Frames()[index];
    if (FTranscodeAll || NeedsTranscoding(frame, FSyntax))
        WriteTranscodedFrame(index, withLength);
    else
        WriteStoredFrame(frame, withLength);
}

void TPixelWriter::WriteStoredFrame(const TDicomImageData &frame, bool withLength)
{
    // Only the byte order matters: between the two little endian syntaxes nothing is exchanged.
    const bool swap =
        FSampleSize > 1 && (frame.TransferSyntax() == tsExplicitBig) != (FSyntax == tsExplicitBig);
    if (frame.IsInStream() && !swap) {
        CopyStoredFrame(frame.StoredPlace(), withLength);
        return;
    }
    TByteBuffer holder;
    TByteSpan bytes = frame.StoredBytes(holder);
    if (swap) {
        // Swapped makes its copy before holder drops the old buffer, which bytes may point into;
        // the view has to be set anew afterwards.
        holder = Swapped(bytes, FSampleSize);
        bytes = holder.Span();
    }
    if (withLength)
        WritePadded(FStream, bytes, true);
    else
        FStream.Stream().Write(bytes.data(), bytes.size());
}

// In pieces: a frame can be larger than what is left of the memory.
void TPixelWriter::CopyStoredFrame(const TDicomImageData::TStoredPlace &place, bool withLength)
{
    constexpr std::int64_t pieceSize = 1 << 20;
    if (withLength)
        FStream.WriteInt32(CheckedLength(static_cast<std::uint64_t>(place.Length + place.Length % 2)));
    TByteBuffer piece(static_cast<std::size_t>(std::min(place.Length, pieceSize)));
    place.Stream->SetPosition(place.Position);
    // A frame of 2.5 MiB goes in pieces of 1, 1 and 0.5 MiB.
    for (std::int64_t left = place.Length; left > 0; left -= pieceSize) {
        const auto count = static_cast<std::size_t>(std::min(left, pieceSize));
        place.Stream->ReadExactly(piece.Data(), count);
        FStream.Stream().Write(piece.Data(), count);
    }
    if (withLength && place.Length % 2)
        FStream.Stream().Write("", 1);
}

void TPixelWriter::WriteTranscodedFrame(std::size_t index, bool withLength)
{
    // Must come before PrepareFrameData, to see the state of the frame before it is decoded. At
    // the end of the call it puts the stored form back, so the frames of a long film do not pile
    // up decoded in memory.
    const TFrameKeeper keeper(*FElement.Frames()[index]);
    const auto prepared = FImage->PrepareFrameData(static_cast<int>(index));
    if (!IsNativeSyntax(FSyntax)) {
        WritePadded(FStream, EncodeFrame(*FImage, prepared.Bytes, FSyntax, FStream.JpegQuality), withLength);
        return;
    }
    if (FSampleSize > 1 && FSyntax == tsExplicitBig) {
        const TByteBuffer swapped = Swapped(prepared.Bytes, FSampleSize);
        FStream.Stream().Write(swapped.Data(), swapped.Size());
    } else {
        FStream.Stream().Write(prepared.Bytes.data(), prepared.Bytes.size());
    }
}

void TPixelWriter::CorrectHeader(std::string_view vr, std::uint32_t length)
{
    if (FStream.TransferSyntax == tsImplicitLittle) {
        FStream.SetPosition(FValueStart - 4);
    } else {
        // An explicit header of this kind ends with 2 bytes of VR, 2 reserved and 4 of length; an
        // implicit one ends with the length alone. Either way the stream is back at FValueStart
        // after the last write.
        FStream.SetPosition(FValueStart - 8);
        FStream.WriteString(vr);
        FStream.WriteInt16(0);
    }
    FStream.WriteInt32(length);
}

} // namespace

void WriteFragments(TDicomAttribute &element, TDicomStream &stream)
{
    if (element.IsPixelData()) {
        TPixelWriter(element, stream).Write();
        return;
    }
    for (int i = 0; i < element.GetCount(); ++i) {
        stream.WriteTag(ItemTag);
        WriteOBValue(element, stream, i, true);
    }
    stream.WriteItemHeader(SequenceDelimiterTag, 0);
}

void WriteOBValue(TDicomAttribute &element, TDicomStream &stream, int index, bool withLength)
{
    const TOBStream *value = element.GetOBData(index);
    // A missing value is written as an empty one.
    const TByteSpan bytes = value ? value->Span() : TByteSpan();
    // The exchanged copy is a temporary that lives until WritePadded returns.
    if (stream.BigEndian() && element.WordSize() > 1)
        WritePadded(stream, Swapped(bytes, element.WordSize()).Span(), withLength);
    else
        WritePadded(stream, bytes, withLength);
}
