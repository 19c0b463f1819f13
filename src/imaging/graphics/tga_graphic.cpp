/*
 * Reads and writes Targa pictures. Loading takes the rest of the stream into a buffer, decodes the
 * header with THeader, finds the colour map and the pixels behind it, and lets TPixelReader
 * deliver pixel after pixel, whether packed in runs or not. The descriptor decides which row and
 * column a pixel lands in. Saving writes plain, unpacked rows from the bottom up, with a colour
 * map for the 8-bit formats.
 */
#include "imaging/graphics/tga_graphic.h"

#include "dicom/kit_messages.h"
#include "imaging/graphics/graphic_error.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::size_t HeaderSize = 18;
// RunLength is a bit added to the other three: type 10 is TrueColor in runs.
constexpr int ColorMapped = 1, TrueColor = 2, Grey = 3, RunLength = 8; // image types
constexpr int FromRight = 0x10, FromTop = 0x20, Interleaved = 0xC0;    // of the descriptor
constexpr std::size_t LongestRun = 128;

[[noreturn]] void RaiseHeader()
{
    throw EGbmError("gbm_read_header failed.");
}

[[noreturn]] void RaiseData()
{
    throw EGbmError("gbm_read_data failed.");
}

struct THeader {
    // Reads up to byte 17 without a check, so the span must hold HeaderSize bytes. Words have the
    // low byte first.
    explicit THeader(TByteSpan bytes)
        : IdLength(bytes[0]),
          HasColorMap(bytes[1]),
          Type(bytes[2]),
          FirstColor(Word(bytes, 3)),
          ColorCount(Word(bytes, 5)),
          ColorBits(bytes[7]),
          Width(Word(bytes, 12)),
          Height(Word(bytes, 14)),
          Depth(bytes[16]),
          Descriptor(bytes[17])
    {
    }

    int Kind() const { return Type & ~RunLength; }
    // Mapped pictures need 8-bit indexes and 24-bit colours, because the loader steps through the
    // map by three bytes.
    bool IsKnown() const
    {
        switch (Kind()) {
        case ColorMapped:
            return Depth == 8 && ColorBits == 24;
        case TrueColor:
            return Depth == 16 || Depth == 24 || Depth == 32;
        case Grey:
            return Depth == 8;
        default:
            return false;
        }
    }

    int IdLength, HasColorMap, Type, FirstColor, ColorCount, ColorBits, Width, Height, Depth, Descriptor;

private:
    static int Word(TByteSpan bytes, std::size_t at) { return bytes[at] | bytes[at + 1] << 8; }
};

class TPixelReader {
public:
    TPixelReader(TByteSpan data, std::size_t pixelSize, bool hasRuns)
        : FData(data), FPixelSize(pixelSize), FHasRuns(hasRuns)
    {
    }

    // The bytes of the next pixel. Runs may go on into the next row.
    const std::uint8_t *Next()
    {
        // A packet starts with its length less 1 in the low seven bits. 0x83 means the one pixel
        // behind it four times, 0x03 means four different pixels.
        if (FHasRuns && FLeft == 0) {
            const std::uint8_t packet = *Take(1);
            FLeft = (packet & 0x7F) + 1;
            FRepeated = packet & 0x80 ? Take(FPixelSize) : nullptr;
        }
        --FLeft;
        // Points into the data given to the constructor, so that memory must outlive the reader.
        // Plain data leaves FRepeated null, and each call takes new bytes.
        return FRepeated ? FRepeated : Take(FPixelSize);
    }

private:
    const std::uint8_t *Take(std::size_t count)
    {
        if (FData.size() < count)
            RaiseData();
        const std::uint8_t *bytes = FData.data();
        FData = FData.subspan(count);
        return bytes;
    }

    TByteSpan FData;
    const std::size_t FPixelSize;
    const bool FHasRuns;
    int FLeft = 0;
    const std::uint8_t *FRepeated = nullptr;
};

// Into B, G, R.
void PutColor(const std::uint8_t *pixel, std::size_t pixelSize, std::uint8_t *target)
{
    // Three and four bytes already start with B, G, R; a fourth byte is left out.
    if (pixelSize != 2) {
        std::copy_n(pixel, 3, target);
        return;
    }
    const int word = pixel[0] | pixel[1] << 8;
    for (int i = 0; i < 3; ++i) {
        // Blue is in the lowest five bits, and the top bit of the word is ignored. Repeating the
        // high bits below fills the range: 31 becomes 255 and 16 becomes 132.
        const int value = word >> i * 5 & 31;
        target[i] = static_cast<std::uint8_t>(value << 3 | value >> 2);
    }
}

} // namespace

bool TTgaGraphic::CanLoadFromStream(TByteStream &stream) const
{
    std::array<std::uint8_t, HeaderSize> header = {};
    const std::int64_t start = stream.Position();
    const std::size_t count = stream.Read(header.data(), header.size());
    stream.SetPosition(start);
    // Targa files have no signature at the start, so the type and the depths have to decide.
    return count == header.size() && THeader(header).IsKnown();
}

void TTgaGraphic::SingleLoadFromStream(TByteStream &stream, int)
{
    TProgress progress(OnReadWriteProgress);
    // Kept in a variable because the colour map and the reader point into it until the last row.
    const TByteBuffer file = stream.ReadBuffer(static_cast<std::uint64_t>(stream.BytesLeft()));
    if (file.Size() < HeaderSize)
        RaiseHeader();
    const THeader header(file.Span());
    const std::size_t mapStart = HeaderSize + static_cast<std::size_t>(header.IdLength);
    const std::size_t colorSize = static_cast<std::size_t>(header.ColorBits + 7) / 8;
    // Counted for true colour and grey as well: a map that is not used still stands before the
    // pixels and has to be passed over.
    const std::size_t mapSize =
        header.HasColorMap ? static_cast<std::size_t>(header.ColorCount) * colorSize : 0;
    if (!header.IsKnown() || header.Descriptor & Interleaved || header.Width == 0 || header.Height == 0
        || file.Size() < mapStart + mapSize)
        RaiseHeader();

    const bool isMapped = header.Kind() == ColorMapped;
    // Pixels outside this range have no colour in the file. Grey gets 0 to 256, which lets every
    // byte through.
    const int firstColor = isMapped ? header.FirstColor : 0;
    const int endColor = isMapped ? firstColor + header.ColorCount : 256;
    TGraphicPalette palette;
    if (isMapped) {
        if (!header.HasColorMap || endColor > 256)
            RaiseHeader();
        // Full size whatever the map holds, so entries keep their own index: a map of 16 colours
        // that starts at 32 fills 32 to 47.
        palette.resize(256);
        const std::uint8_t *color = file.Data() + mapStart;
        // The map is stored as B, G, R.
        for (int i = firstColor; i < endColor; ++i, color += 3)
            palette[static_cast<std::size_t>(i)] = MakeRgb(color[2], color[1], color[0]);
    } else if (header.Kind() == Grey) {
        palette = BuiltInPalette(ifGray256);
    }

    const std::size_t pixelSize = static_cast<std::size_t>(header.Depth) / 8;
    const bool hasRuns = header.Type & RunLength;
    const TByteSpan data = file.Span().subspan(mapStart + mapSize);
    const std::size_t pixels =
        static_cast<std::size_t>(header.Width) * static_cast<std::size_t>(header.Height);
    // A lower bound, tested before NewImage takes memory. A packet covers at most 128 pixels, so
    // 640 x 480 with 24 bits in runs needs at least 2400 * 4 = 9600 bytes.
    if (data.size() < (hasRuns ? pixels / LongestRun * (pixelSize + 1) : pixels * pixelSize))
        RaiseData();
    NewImage(header.Width, header.Height, pixelSize == 1 ? ifColor256 : ifTrueColor, palette);

    TPixelReader reader(data, pixelSize, hasRuns);
    const int step = header.Descriptor & FromRight ? -1 : 1;
    for (int row = 0; row < header.Height; ++row) {
        std::uint8_t *line = GetScanLine(header.Descriptor & FromTop ? row : header.Height - 1 - row);
        // i counts the pixels and x is where they go, which runs backwards from Width - 1 for
        // files written from the right.
        for (int i = 0, x = step > 0 ? 0 : header.Width - 1; i < header.Width; ++i, x += step) {
            const std::uint8_t *pixel = reader.Next();
            if (pixelSize > 1) {
                PutColor(pixel, pixelSize, line + std::ptrdiff_t{x} * 3);
                continue;
            }
            if (*pixel < firstColor || *pixel >= endColor)
                RaiseData();
            line[x] = *pixel;
        }
        progress.Row(row, header.Height);
    }
    progress.End();
}

void TTgaGraphic::SaveToStream(TByteStream &stream)
{
    constexpr int mostPixels = 65535;
    // Other formats are refused because the rows go out just as they lie in memory, as one index
    // or three bytes of colour per pixel.
    if (Empty()
        || (ImageFormat() != ifGray256 && ImageFormat() != ifColor256 && ImageFormat() != ifTrueColor))
        throw ETgaError(MsgTargaColorFormat);
    if (Width() > mostPixels || Height() > mostPixels)
        throw EGbmError("gbm_write failed.");
    TProgress progress(OnReadWriteProgress);
    const bool isMapped = ImageFormat() != ifTrueColor;
    // Header and map are one block of 18 + 768 bytes. The zeros stay for fields not set below and
    // for colours that the palette lacks.
    std::vector<std::uint8_t> start(HeaderSize + (isMapped ? 256 * 3 : 0));
    start[1] = isMapped;
    // Grey pictures are written as mapped too, with their greys in the map.
    start[2] = isMapped ? ColorMapped : TrueColor;
    if (isMapped) {
        start[6] = 1; // 256 colours of 24 bits
        start[7] = 24;
    }
    start[12] = static_cast<std::uint8_t>(Width());
    start[13] = static_cast<std::uint8_t>(Width() >> 8);
    start[14] = static_cast<std::uint8_t>(Height());
    start[15] = static_cast<std::uint8_t>(Height() >> 8);
    start[16] = isMapped ? 8 : 24;
    // The palette must not have more than 256 colours, the room made for it above.
    for (std::size_t i = 0; isMapped && i < Palette().size(); ++i) {
        start[HeaderSize + i * 3] = static_cast<std::uint8_t>(BlueOf(Palette()[i]));
        start[HeaderSize + i * 3 + 1] = static_cast<std::uint8_t>(GreenOf(Palette()[i]));
        start[HeaderSize + i * 3 + 2] = static_cast<std::uint8_t>(RedOf(Palette()[i]));
    }
    stream.Write(start.data(), start.size());
    for (int row = 0; row < Height(); ++row) {
        // The descriptor was left at 0, which means bottom row first and left to right, so the
        // last line goes out first. SingleLoadFromStream turns this round again.
        stream.Write(GetScanLine(Height() - 1 - row), static_cast<std::size_t>(Width()) * (isMapped ? 1 : 3));
        progress.Row(row, Height());
    }
    progress.End();
}
