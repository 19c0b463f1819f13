/*
 * Turns the binary value of an element into byte values or image frames while a data set is read.
 * ReadOBData handles a value of known length and ReadFragmentItems one sent as items; both expect
 * the header to be read already, and pixel data reaches AddFrame once its length has been checked
 * against the bytes left. MergeFragments comes after that, when the frame list is complete, and
 * joins fragments into the number of frames the header gives. AssignStoredPixels copies frames in
 * their stored form to another element.
 */
#include "dicom/pixel_data.h"

#include "dicom/encoding/wire_format.h"
#include "imaging/frame.h"

#include <algorithm>
#include <array>
#include <stdexcept>

namespace {

// Frames of single pixels would take a hundred times the memory of their file.
constexpr std::uint64_t MaxFrames = 1 << 20;

int ValueOfSibling(const TDicomAttribute &element, std::uint16_t sibling)
{
    return element.Parent() ? element.Parent()->getInteger(0x0028, sibling) : 0;
}

int FrameCount(const TDicomAttribute &element)
{
    // A missing, zero or negative Number of Frames counts as one frame, so callers can divide by
    // the result.
    return std::max(1, ValueOfSibling(element, 0x0008));
}

void AddFrame(TDicomAttribute &element, TDicomStream &stream, int syntax, std::uint32_t length, bool inStream)
{
    element.AddFrame(inStream ? std::make_unique<TDicomImageData>(syntax, length, stream.Stream())
                              : std::make_unique<TDicomImageData>(syntax, stream.ReadBuffer(length)));
    if (element.Parent() && element.Parent()->OnLoadFrame)
        element.Parent()->OnLoadFrame(element);
}

// Bytes of one native frame. Packed samples (1 bit a pixel) and 4:2:2 colour take
// less than whole bytes for every sample; 0 when a frame does not end with a byte.
std::uint64_t NativeFrameLength(const TDicomAttribute &element, std::uint32_t length)
{
    const auto sibling = [&](std::uint16_t tag) {
        // Clamping keeps a negative value from turning into a huge unsigned one; with these bounds
        // the products below stay well inside 64 bits.
        return static_cast<std::uint64_t>(std::clamp(ValueOfSibling(element, tag), 0, 0xFFFF));
    };
    const std::uint64_t samples = sibling(0x0002) & 0xFF, bits = sibling(0x0100) & 0xFF;
    const std::uint64_t pixels = sibling(0x0010) * sibling(0x0011);
    const std::uint64_t whole = pixels * samples * ((bits + 7) / 8);
    const auto frames = static_cast<std::uint64_t>(FrameCount(element));
    if (whole <= length / frames)
        return whole;
    // A parent surely exists here: without one every sibling reads as 0, so whole is 0 and has
    // been returned above.
    const bool halved = element.Parent()->GetString(0x0028, 0x0004).ends_with("_422");
    // A 4:2:2 pixel is counted as 16 bits. For 1-bit samples, 100 x 100 pixels give 10000 bits or
    // 1250 bytes, while 10 x 10 give 100 bits, which end inside a byte and yield 0.
    const std::uint64_t packedBits = pixels * (halved ? 16 : samples * bits);
    if (packedBits > std::uint64_t{length} * 8 / frames)
        return whole; // cut off
    return packedBits % 8 == 0 ? packedBits / 8 : 0;
}

void AddNativeFrames(TDicomAttribute &element, TDicomStream &stream, std::uint32_t length, int syntax)
{
    const std::int64_t end = stream.Position() + length;
    const int frames = FrameCount(element);
    const std::uint64_t frameLength = frames > 1 ? NativeFrameLength(element, length) : 0;
    // A value that is too short gives fewer frames: with 10 declared, 1000 bytes each and 5500
    // present, 5 are added. The zero test also guards the division.
    const auto count =
        frameLength == 0 ? 0
                         : std::min<std::uint64_t>(static_cast<std::uint64_t>(frames), length / frameLength);
    if (count == 0 || count > MaxFrames) {
        AddFrame(element, stream, syntax, length, stream.KeepImageDataInStream);
        return;
    }
    for (std::uint64_t i = 0; i < count; ++i)
        AddFrame(element, stream, syntax, static_cast<std::uint32_t>(frameLength),
                 stream.KeepImageDataInStream);
    // Passes over padding or a partial last frame, so that the next element is read from its own
    // start.
    stream.SetPosition(end);
}

void ReadNativeFrames(TDicomAttribute &element, TDicomStream &stream, std::uint32_t length)
{
    // Icons inside compressed files are native all the same.
    const int syntax = IsNativeSyntax(stream.TransferSyntax) ? stream.TransferSyntax : tsExplicitLittle;
    const bool words = element.VRCode() != vrOB;
    // Bytes are exchanged just for big endian words with samples of 8 bits or less; wider samples
    // keep their stored order, which the frame's syntax tells.
    if (!stream.BigEndian() || !words || ValueOfSibling(element, 0x0100) > 8) {
        AddNativeFrames(element, stream, length, syntax);
        return;
    }
    // 8-bit samples sent as big endian words arrive in exchanged pairs.
    TByteBuffer bytes = stream.ReadBuffer(length);
    SwapBytes(bytes.Span());
    TViewStream swapped(bytes.Span());
    TDicomStream inMemory(swapped, syntax);
    AddNativeFrames(element, inMemory, length, syntax);
}

// The first item may hold the frames' offsets: it is empty, or begins with offset 0.
// No compressed stream begins with four zero bytes.
bool IsOffsetTable(TDicomStream &stream, std::uint32_t length)
{
    if (length < 4)
        return length == 0;
    // The position is put back, since the bytes may belong to the first frame.
    const std::int64_t position = stream.Position();
    const bool result = stream.ReadInt32() == 0;
    stream.SetPosition(position);
    return result;
}

// A file that was cut off inside its pixel data still shows its header. Anything else
// that is too short has failed.
void MarkCutOff(TDicomAttribute &element, const TDicomStream &stream)
{
    if (stream.IsMessage || !stream.Stream().IsFile())
        throw std::runtime_error("Stream read error");
    element.IsCutOff = true;
}

bool HoldsWholeValue(TDicomAttribute &element, TDicomStream &stream, std::uint32_t length)
{
    if (length <= stream.BytesLeft())
        return true;
    MarkCutOff(element, stream);
    stream.SetPosition(stream.Position() + stream.BytesLeft());
    return false;
}

bool BeginsCodeStream(TDicomImageData &frame)
{
    static constexpr std::array<std::uint8_t, 3> jpeg{0xFF, 0xD8, 0xFF};
    static constexpr std::array<std::uint8_t, 4> jpeg2000{0xFF, 0x4F, 0xFF, 0x51};
    // Zero filling keeps a fragment shorter than a signature from matching it.
    std::array<std::uint8_t, 4> head{};
    const auto count = static_cast<std::size_t>(std::min<std::int64_t>(head.size(), frame.Len()));
    if (frame.IsInStream()) {
        const auto place = frame.StoredPlace();
        // This moves the position of the stream that holds the frame, so merging must not come
        // between reads that rely on it.
        place.Stream->SetPosition(place.Position);
        place.Stream->ReadExactly(head.data(), count);
    } else {
        std::copy_n(frame.Data(), count, head.begin());
    }
    return std::equal(jpeg.begin(), jpeg.end(), head.begin()) || head == jpeg2000;
}

std::unique_ptr<TDicomImageData> Joined(TDicomAttribute::TFrames &frames, std::size_t from, std::size_t to)
{
    std::size_t length = 0;
    for (std::size_t i = from; i < to; ++i)
        length += frames[i]->Span().size();
    TByteBuffer bytes(length);
    std::uint8_t *target = bytes.Data();
    for (std::size_t i = from; i < to; ++i) {
        const TByteSpan part = frames[i]->Span();
        target = std::copy(part.begin(), part.end(), target);
    }
    return std::make_unique<TDicomImageData>(frames[from]->TransferSyntax(), std::move(bytes));
}

} // namespace

void ReadOBData(TDicomAttribute &element, TDicomStream &stream, std::uint32_t length)
{
    if (!element.IsPixelData()) {
        TByteBuffer bytes = stream.ReadBuffer(length);
        // Values are held in little endian order; WriteOBValue turns them back.
        if (stream.BigEndian())
            SwapBytes(bytes.Span(), element.WordSize());
        element.AddOBData(std::move(bytes));
    } else if (length != 0 && HoldsWholeValue(element, stream, length)) {
        // Empty or cut-off pixel data does not get here and adds no frame.
        ReadNativeFrames(element, stream, length);
    }
}

void ReadFragmentItems(TDicomAttribute &element, TDicomStream &stream)
{
    const bool pixels = element.IsPixelData();
    // Loading in a thread from a file takes precedence over KeepImageDataInStream: the bytes are
    // read at once.
    const bool loadNow = stream.LoadFrameInThread && stream.Stream().IsFile();
    // Fragments in a native syntax are compressed in a way that nobody told.
    const int syntax = IsNativeSyntax(stream.TransferSyntax) ? int{tsUnknown} : stream.TransferSyntax;
    bool ended = false;
    for (bool first = true; stream.BytesLeft() > 0; first = false) {
        const std::uint32_t tag = stream.ReadTag();
        ended = tag != ItemTag;
        if (tag == SequenceDelimiterTag)
            stream.skipBytes(4);
        if (ended)
            break;
        const std::uint32_t length = stream.ReadInt32();
        if (!pixels)
            ReadOBData(element, stream, length);
        else if (!HoldsWholeValue(element, stream, length))
            break;
        else if (first && IsOffsetTable(stream, length))
            stream.skipBytes(length);
        else
            AddFrame(element, stream, syntax, length, stream.KeepImageDataInStream && !loadNow);
    }
    // Running out of bytes without an end tag makes a message fail and marks a file as cut off;
    // other streams are accepted as they are.
    if (pixels && !ended && !element.IsCutOff && (stream.IsMessage || stream.Stream().IsFile()))
        MarkCutOff(element, stream);
    if (pixels && loadNow && element.Parent() && element.Parent()->OnLoadFrameFinish)
        element.Parent()->OnLoadFrameFinish(element);
}

void MergeFragments(TDicomAttribute &element)
{
    auto &frames = element.Frames();
    const auto wanted = static_cast<std::size_t>(FrameCount(element));
    if (frames.size() <= wanted)
        return;

    // Fragment 0 begins the first frame. With 5 fragments, 2 frames wanted and a code stream
    // starting at fragment 3, starts becomes 0, 3 and then 5 as the end mark: fragments 0-2 and
    // 3-4 are joined.
    std::vector<std::size_t> starts{0};
    if (wanted > 1)
        for (std::size_t i = 1; i < frames.size(); ++i)
            if (BeginsCodeStream(*frames[i]))
                starts.push_back(i);
    // If the beginnings do not match the frame count, the fragments stay apart as they were read.
    if (starts.size() != wanted)
        return;
    starts.push_back(frames.size());

    TDicomAttribute::TFrames joined;
    for (std::size_t i = 0; i < wanted; ++i)
        joined.push_back(starts[i + 1] - starts[i] == 1 ? std::move(frames[starts[i]])
                                                        : Joined(frames, starts[i], starts[i + 1]));
    frames = std::move(joined);
}

void AssignStoredPixels(TDicomAttribute &target, const TDicomAttribute &source)
{
    target.Assign(source);
    for (const auto &frame : source.Frames()) {
        TByteBuffer holder;
        // StoredBytes may fill holder or hand out a view of bytes held elsewhere. A view is
        // copied, so that the target does not depend on the source.
        const TByteSpan bytes = frame->StoredBytes(holder);
        target.AddFrame(std::make_unique<TDicomImageData>(
            frame->TransferSyntax(), holder.Empty() ? TByteBuffer::CopyOf(bytes) : std::move(holder)));
    }
}
