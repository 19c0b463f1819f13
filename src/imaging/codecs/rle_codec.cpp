/*
 * Decodes and encodes RLE frames: a 64-byte header with the segment count and offsets, then a
 * PackBits segment for each byte plane, three at most. PlanesOf tells both directions where a
 * segment's bytes lie in the pixel data, which keeps them mirror images. When encoding,
 * TPackBitsWriter holds back a literal, a run or a literal followed by a run until it knows how to
 * write them, so its Finish must follow the last byte.
 */
#include "imaging/codecs/rle_codec.h"

#include <algorithm>
#include <array>
#include <stdexcept>
#include <string>

namespace {

constexpr std::size_t HeaderLength = 64;
// A run of 129 would need the control byte 257 - 129 = 128, which means no operation.
constexpr std::size_t MaxRun = 128;

std::uint32_t ReadLong(const std::uint8_t *at)
{
    // Least significant byte first: 40 00 00 00 is 64. The cast keeps a high top byte from being
    // shifted into the sign bit of an int.
    return at[0] | at[1] << 8 | at[2] << 16 | static_cast<std::uint32_t>(at[3]) << 24;
}

void WriteLong(std::uint8_t *at, std::size_t value)
{
    for (int i = 0; i < 4; ++i)
        at[i] = static_cast<std::uint8_t>(value >> 8 * i);
}

// Where the bytes of one segment lie in the decoded frame.
struct TPlane {
    // Byte i of the segment belongs at Start + i * Stride.
    std::size_t Start, Stride;
};

// In the order of the segments: the most significant byte of a word comes first.
std::array<TPlane, 3> PlanesOf(const TFrameLayout &layout, std::size_t planes)
{
    // Words are little-endian in memory: 0x1234 lies there as 34 12, and the first segment takes
    // the 12 at offset 1.
    if (planes == 2)
        return {{{1, 2}, {0, 2}}};
    if (planes == 3 && layout.PlanarConfiguration == 1)
        return {{{0, 1}, {layout.Pixels(), 1}, {2 * layout.Pixels(), 1}}};
    // A single plane uses just the first entry, with stride 1.
    return {{{0, planes}, {1, planes}, {2, planes}}};
}

template <std::size_t Stride>
void DecodeSegment(TByteSpan source, std::uint8_t *out, std::size_t count)
{
    const std::uint8_t *in = source.data();
    const std::uint8_t *const end = in + source.size();
    while (count > 0 && in < end) {
        const std::uint8_t control = *in++;
        if (control == 128)
            continue;
        const bool literal = control < 128;
        // Control 2 announces 3 literal bytes; control 254 repeats the next byte 257 - 254 = 3
        // times.
        const std::size_t run = literal ? control + 1u : 257u - control;
        // A run longer than the room left is cut, so out is never overrun.
        const std::size_t used = std::min(run, count);
        if (static_cast<std::size_t>(end - in) < (literal ? used : 1))
            break;
        if (literal) {
            for (std::size_t i = 0; i < used; ++i)
                out[i * Stride] = in[i];
            in += used;
        } else {
            const std::uint8_t value = *in++;
            for (std::size_t i = 0; i < used; ++i)
                out[i * Stride] = value;
        }
        out += used * Stride;
        count -= used;
    }
    // Input left over once count is reached is ignored; too little input is an error.
    if (count > 0)
        throw std::runtime_error("The RLE frame is damaged: a segment ends too early");
}

void DecodePlane(TByteSpan source, std::uint8_t *out, std::size_t stride, std::size_t count)
{
    // Makes the stride a compile-time constant for the inner loops. PlanesOf yields no stride
    // above 3, as callers refuse more planes.
    if (stride == 1)
        DecodeSegment<1>(source, out, count);
    else if (stride == 2)
        DecodeSegment<2>(source, out, count);
    else
        DecodeSegment<3>(source, out, count);
}

// While a literal is pending, FRun is either 0, with FLast as the literal's last byte, or at least
// 2, counting repeats that follow the literal.
class TPackBitsWriter {
public:
    explicit TPackBitsWriter(std::vector<std::uint8_t> &out) : FOut(out) {}

    void Add(std::uint8_t byte)
    {
        if (FLiteralCount > 0)
            AddAfterLiteral(byte);
        else
            AddToRun(byte);
    }
    void Finish()
    {
        // The literal holds the earlier bytes, so it must be written before the run.
        FlushLiteral();
        FlushRun();
    }

private:
    void AddAfterLiteral(std::uint8_t byte)
    {
        if (FRun == 0 && byte == FLast) {
            // The repeated byte moves from the literal into the new run: A B, then B, leaves the
            // literal A and a run of two B.
            --FLiteralCount;
            FRun = 2;
        } else if (FRun == 0) {
            AppendLiteral(byte);
            FLast = byte;
        } else if (byte == FLast) {
            if (++FRun == MaxRun)
                Finish();
        } else {
            Finish();
            FRun = 1;
            FLast = byte;
        }
    }
    void AddToRun(std::uint8_t byte)
    {
        if (FRun == 0) {
            FRun = 1;
        } else if (byte == FLast) {
            if (++FRun == MaxRun)
                FlushRun();
        } else if (FRun < 3) {
            // A run of one or two is cheaper inside a literal: A A B becomes 02 A A B. FLast must
            // keep its old value until these copies are made.
            for (; FRun > 0; --FRun)
                AppendLiteral(FLast);
            AppendLiteral(byte);
        } else {
            FlushRun();
            FRun = 1;
        }
        FLast = byte;
    }
    void AppendLiteral(std::uint8_t byte)
    {
        FLiteral[FLiteralCount++] = byte;
        if (FLiteralCount == MaxRun)
            FlushLiteral();
    }
    void FlushLiteral()
    {
        if (FLiteralCount == 0)
            return;
        FOut.push_back(static_cast<std::uint8_t>(FLiteralCount - 1));
        FOut.insert(FOut.end(), FLiteral.begin(), FLiteral.begin() + FLiteralCount);
        FLiteralCount = 0;
    }
    void FlushRun()
    {
        if (FRun == 0)
            return;
        // A run of one gives 256, which the cast turns into 0: the control byte of a one-byte
        // literal, so the output is still right.
        FOut.push_back(static_cast<std::uint8_t>(257 - FRun));
        FOut.push_back(FLast);
        FRun = 0;
    }

    std::vector<std::uint8_t> &FOut;
    // Just the first FLiteralCount bytes are meaningful.
    std::array<std::uint8_t, MaxRun> FLiteral;
    std::size_t FLiteralCount = 0;
    std::size_t FRun = 0;
    std::uint8_t FLast = 0;
};

} // namespace

void DecodeRLEFrame(TByteSpan data, const TFrameLayout &layout, std::span<std::uint8_t> out)
{
    if (out.size() != DecodedLength(layout))
        throw std::runtime_error("The RLE frame does not fit the image");
    if (data.size() < HeaderLength)
        throw std::runtime_error("The RLE frame is damaged: its header is cut off");
    const std::uint32_t segments = ReadLong(data.data());
    const std::size_t planes = out.size() / layout.Pixels();
    if (planes > 3)
        throw std::runtime_error("the RLE Segment #" + std::to_string(segments) + " is not support now");
    // Surplus segments are tolerated and not read.
    if (segments < planes)
        throw std::runtime_error("The RLE frame is damaged: segments are missing");

    const auto targets = PlanesOf(layout, planes);
    for (std::size_t i = 0; i < planes; ++i) {
        const std::uint32_t offset = ReadLong(data.data() + 4 * (i + 1));
        if (offset < HeaderLength || offset >= data.size())
            throw std::runtime_error("The RLE frame is damaged: a segment lies outside of it");
        // The span reaches to the end of the frame, not to the next offset; the pixel count ends
        // the decoding.
        DecodePlane(data.subspan(offset), out.data() + targets[i].Start, targets[i].Stride, layout.Pixels());
    }
}

std::vector<std::uint8_t> EncodeRLEFrame(TByteSpan pixels, const TFrameLayout &layout)
{
    const std::size_t planes = CheckedFrameLength(pixels.size(), layout) / layout.Pixels();
    if (planes > 3)
        throw std::runtime_error("the RLE Segment is not support now");

    std::vector<std::uint8_t> frame(HeaderLength);
    frame.reserve(HeaderLength + pixels.size() / 2);
    WriteLong(frame.data(), planes);
    const auto sources = PlanesOf(layout, planes);
    for (std::size_t i = 0; i < planes; ++i) {
        // The offset is the frame's size before the segment is added: 64 for the first, 164 for
        // the second if the first packs to 100 bytes. data() is fetched anew because appending can
        // move the vector.
        WriteLong(frame.data() + 4 * (i + 1), frame.size());
        PackBitsSegment(pixels.data() + sources[i].Start, layout.Pixels(), sources[i].Stride, frame);
    }
    return frame;
}

void PackBitsSegment(const std::uint8_t *source, std::size_t count, std::size_t stride,
                     std::vector<std::uint8_t> &out)
{
    TPackBitsWriter writer(out);
    for (std::size_t i = 0; i < count; ++i)
        writer.Add(source[i * stride]);
    // Without this the bytes still held back would be missing. A count of 0 appends nothing.
    writer.Finish();
}
