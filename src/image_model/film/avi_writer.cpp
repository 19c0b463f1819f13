/*
 * Writes an uncompressed AVI in one pass, never going back to fill in a size. The constructor
 * computes every length from the format and the promised number of frames, then writes all headers
 * up to the start of the frame list. AddFrame must then be called exactly that many times, and
 * Finish appends an index that is computed rather than recorded, which works because all frames
 * are equally large.
 */
#include "image_model/film/avi_writer.h"

#include "image_model/formats/bitmap_header.h"
#include "image_model/geometry/pixel_buffer.h"
#include "platform/files/record_fields.h"
#include "platform/rounding.h"
#include "platform/text/code_page.h"

#include <limits>
#include <stdexcept>

namespace {

// Puts the first character in the lowest byte, so that a little-endian write leaves the text
// readable in the file: "00db" becomes 0x62643030.
constexpr std::uint32_t Mark(const char (&text)[5])
{
    return static_cast<std::uint32_t>(text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24);
}

struct TChunk {
    std::uint32_t Mark, Size;
};

// Written to the file as it lies in memory, so the order and width of the fields are the format:
// 14 fields of 4 bytes, 56 in all.
struct TMainHeader {
    std::uint32_t MicroSecPerFrame, MaxBytesPerSec = 0, Padding = 0, Flags = 0x10; // has an index
    std::uint32_t TotalFrames, InitialFrames = 0, Streams = 1, SuggestedBufferSize;
    std::int32_t Width, Height;
    std::uint32_t Reserved[4] = {};
};

// Also written as it lies in memory, 56 bytes. Players take the frame rate as Rate divided by
// Scale.
struct TStreamHeader {
    std::uint32_t Type = Mark("vids"), Handler = Mark("DIB "), Flags = 0, Priority = 0, InitialFrames = 0;
    std::uint32_t Scale, Rate, Start = 0, Length, SuggestedBufferSize = 0, Quality = 0, SampleSize = 0;
    std::int16_t Frame[4] = {};
};

struct TIndexEntry {
    std::uint32_t Mark, Flags = 0x10; // a key frame
    std::uint32_t Offset, Size;
};

constexpr std::uint32_t FrameMark = Mark("00db");

// With its end, and of even length.
std::string StreamName()
{
    std::string name = ToAnsi(u"Полные кадры (без сжатия)") + '\0';
    // Chunks of a RIFF file start at even offsets, so an odd name gets a second zero.
    return name.size() % 2 ? name + '\0' : name;
}

} // namespace

TAviWriter::TAviWriter(TByteStream &stream, const TFormat &format)
    : FStream(stream),
      FFrameSize(static_cast<std::uint32_t>(ScanLineBytes(format.Width, format.BitCount) * format.Height)),
      FFrameCount(format.FrameCount)
{
    const auto colorBytes = static_cast<std::uint32_t>(format.Colors.size() * sizeof(TRGBQuad));
    const std::string name = StreamName();
    const auto nameSize = static_cast<std::uint32_t>(name.size());
    const std::uint32_t formatSize = TBitmapHeader::Length + colorBytes;
    // The 4 is the "strl" mark; the three chunk heads are those of strh, strf and strn. Any chunk
    // added below must be counted here too.
    const std::uint32_t streamList = 4 + 3 * sizeof(TChunk) + sizeof(TStreamHeader) + formatSize + nameSize;
    const std::uint32_t headerList = 4 + sizeof(TChunk) + sizeof(TMainHeader) + sizeof(TChunk) + streamList;
    // Counted in 64 bits, as the product can pass 32 bits before the limit is checked.
    const std::int64_t frames = 4 + (std::int64_t{FFrameSize} + sizeof(TChunk)) * FFrameCount;
    const std::int64_t index = std::int64_t{sizeof(TIndexEntry)} * FFrameCount;
    // The three chunk heads are the two outer lists and the index; the 4 is the "AVI " mark. The 8
    // bytes of the RIFF head itself do not count. With 512 x 512 pixels of 24 bits a frame takes
    // 786432 + 8 bytes and 16 in the index, so 2730 frames fit and 2731 raise, before anything is
    // written.
    const std::int64_t size = 4 + 3 * std::int64_t{sizeof(TChunk)} + headerList + frames + index;
    if (size > std::numeric_limits<std::int32_t>::max())
        throw std::runtime_error("Фильм слишком велик для файла AVI (более 2 ГБ).");

    const double rate = format.FrameRate;
    // The rate is stored as a fraction of whole numbers with a scale near 1000 / rate: 29.97 gives
    // scale 33 and rate 989, which is 29.9697. Rates far above 1000 would round to scale 0, hence
    // the lower bound of 1. An unknown rate is written as 0.
    const int scale = rate > 0 ? std::max(RoundTo(1000 / rate), 1) : 1;
    WriteValue<TChunk>(FStream, {Mark("RIFF"), static_cast<std::uint32_t>(size)});
    WriteValue<std::uint32_t>(FStream, Mark("AVI "));
    WriteValue<TChunk>(FStream, {Mark("LIST"), headerList});
    WriteValue<std::uint32_t>(FStream, Mark("hdrl"));
    WriteValue<TChunk>(FStream, {Mark("avih"), sizeof(TMainHeader)});
    WriteValue<TMainHeader>(FStream, {.MicroSecPerFrame = rate > 0 ? RoundTo<std::uint32_t>(1e6 / rate) : 0,
                                      .TotalFrames = static_cast<std::uint32_t>(FFrameCount),
                                      .SuggestedBufferSize = FFrameSize,
                                      .Width = format.Width,
                                      .Height = format.Height});
    WriteValue<TChunk>(FStream, {Mark("LIST"), streamList});
    WriteValue<std::uint32_t>(FStream, Mark("strl"));
    WriteValue<TChunk>(FStream, {Mark("strh"), sizeof(TStreamHeader)});
    WriteValue<TStreamHeader>(FStream, {.Scale = static_cast<std::uint32_t>(scale),
                                        .Rate = rate > 0 ? RoundTo<std::uint32_t>(scale * rate) : 0,
                                        .Length = static_cast<std::uint32_t>(FFrameCount)});
    WriteValue<TChunk>(FStream, {Mark("strf"), formatSize});
    TBitmapHeader{.Width = format.Width,
                  .Height = format.Height,
                  .BitCount = static_cast<std::uint16_t>(format.BitCount),
                  .SizeImage = static_cast<std::int32_t>(FFrameSize),
                  .ColorsUsed = static_cast<std::int32_t>(format.Colors.size())}
        .SaveToStream(FStream);
    FStream.Write(format.Colors.data(), colorBytes);
    WriteValue<TChunk>(FStream, {Mark("strn"), nameSize});
    FStream.Write(name.data(), name.size());
    WriteValue<TChunk>(FStream, {Mark("LIST"), static_cast<std::uint32_t>(frames)});
    WriteValue<std::uint32_t>(FStream, Mark("movi"));
}

void TAviWriter::AddFrame(TByteSpan frame)
{
    // The sizes in the headers and the offsets in the index hold only for frames of this size.
    if (frame.size() != FFrameSize)
        throw std::invalid_argument("A frame of another size");
    // Needs no filling byte, since rows padded to 4 bytes make the length even.
    WriteValue<TChunk>(FStream, {FrameMark, FFrameSize});
    FStream.Write(frame.data(), frame.size());
}

void TAviWriter::Finish()
{
    // Cannot overflow, as the constructor has limited the whole file to 31 bits.
    WriteValue<TChunk>(FStream, {Mark("idx1"), static_cast<std::uint32_t>(sizeof(TIndexEntry))
                                                   * static_cast<std::uint32_t>(FFrameCount)});
    // Offsets count from the "movi" mark, which takes the first 4 bytes: with frames of 786432
    // bytes, frame 0 is at 4 and frame 1 at 786444.
    for (int i = 0; i < FFrameCount; ++i)
        WriteValue<TIndexEntry>(FStream,
                                {.Mark = FrameMark,
                                 .Offset = 4
                                           + static_cast<std::uint32_t>(i)
                                                 * (FFrameSize + static_cast<std::uint32_t>(sizeof(TChunk))),
                                 .Size = FFrameSize});
}
