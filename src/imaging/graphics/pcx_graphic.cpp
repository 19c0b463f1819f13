/*
 * Reads and writes a single PCX picture. Loading takes the rest of the stream into memory, checks
 * the header, chooses an image format from the bits per sample and the number of planes, then
 * unpacks row by row through TRunReader and regroups the planes into the bitmap's own layout.
 * Saving goes the other way: it builds the whole file in a vector, packs the planes of a row one
 * by one with PutRow, and writes everything in one call. The 256-colour palette lies behind the
 * rows, so loading cuts it off before runs are read, and saving adds it last.
 */
#include "imaging/graphics/pcx_graphic.h"

#include "dicom/kit_messages.h"
#include "imaging/graphics/graphic_error.h"

#include <array>
#include <cstring>

namespace {

constexpr std::size_t HeaderSize = 128;
constexpr std::size_t HeaderPalette = 16, HeaderColors = 16; // of up to 16 colours
constexpr std::size_t LargePaletteSize = 769;                // a mark and 256 colours at the end
constexpr std::uint8_t LargePaletteMark = 12;
constexpr std::uint8_t RunMark = 0xC0; // above it: how often the next byte stands
// The length sits in the six bits below the mark: 0xC0 + 63 is 0xFF, the largest byte there is.
constexpr std::size_t LongestRun = 63;

[[noreturn]] void RaiseHeader()
{
    throw EGbmError("gbm_read_header failed.");
}

[[noreturn]] void RaiseData()
{
    throw EGbmError("gbm_read_data failed.");
}

[[noreturn]] void RaiseWrite()
{
    throw EGbmError("gbm_write failed.");
}

// Low byte first: 0x80 0x02 gives 640. The caller makes sure that at + 1 lies inside the span.
int WordAt(TByteSpan file, std::size_t at)
{
    return file[at] | file[at + 1] << 8;
}

// Keeps the low 16 bits, so a size has to be checked before it gets here.
void PutWord(std::span<std::uint8_t> target, std::size_t at, int value)
{
    target[at] = static_cast<std::uint8_t>(value);
    target[at + 1] = static_cast<std::uint8_t>(value >> 8);
}

// Reads four bytes without looking at the length, so the callers compare the size first.
bool IsPcxHeader(TByteSpan header)
{
    const int version = header[1], bits = header[3];
    return header[0] == 10 && (version == 0 || (version >= 2 && version <= 5)) && header[2] == 1
           && (bits == 1 || bits == 2 || bits == 4 || bits == 8);
}

TGraphicPalette ReadPalette(TByteSpan colors)
{
    TGraphicPalette palette;
    // Stops at the last full triple: 48 bytes give 16 colours, 768 give 256.
    for (std::size_t i = 0; i + 3 <= colors.size(); i += 3)
        palette.push_back(MakeRgb(colors[i], colors[i + 1], colors[i + 2]));
    return palette;
}

// Colours beyond the room in the target are dropped. Room beyond the palette keeps its bytes,
// which both callers have left at zero.
void WritePalette(std::span<std::uint8_t> target, const TGraphicPalette &palette)
{
    for (std::size_t i = 0; i < std::min(palette.size(), target.size() / 3); ++i) {
        target[i * 3] = static_cast<std::uint8_t>(RedOf(palette[i]));
        target[i * 3 + 1] = static_cast<std::uint8_t>(GreenOf(palette[i]));
        target[i * 3 + 2] = static_cast<std::uint8_t>(BlueOf(palette[i]));
    }
}

// Some writers let runs go on into the next row.
class TRunReader {
public:
    explicit TRunReader(TByteSpan data) : FData(data) {}

    // FRun and FValue outlive the call, so the rest of a run opens the next row. A run of 63 with
    // 40 bytes of row to fill leaves 23.
    void ReadRow(std::span<std::uint8_t> row)
    {
        for (std::size_t done = 0; done < row.size();) {
            if (FRun == 0)
                NextRun();
            const std::size_t count = std::min(FRun, row.size() - done);
            std::memset(row.data() + done, FValue, count);
            FRun -= count;
            done += count;
        }
    }

private:
    std::uint8_t NextByte()
    {
        if (FAt == FData.size())
            RaiseData();
        return FData[FAt++];
    }
    // 0xC5 0x07 stands for five bytes of 7, while 0x07 alone stands for one. 0xC0 gives a run of
    // zero, which ReadRow passes over by asking for the next run.
    void NextRun()
    {
        FValue = NextByte();
        FRun = 1;
        if (FValue >= RunMark) {
            FRun = FValue - RunMark;
            FValue = NextByte();
        }
    }

    const TByteSpan FData;
    std::size_t FAt = 0, FRun = 0;
    std::uint8_t FValue = 0;
};

void PutRow(std::vector<std::uint8_t> &target, TByteSpan row)
{
    for (std::size_t i = 0; i < row.size();) {
        std::size_t run = 1;
        while (run < LongestRun && i + run < row.size() && row[i + run] == row[i])
            ++run;
        // A single byte from 0xC0 up would be read back as a count, so it gets a count of one:
        // 0xFF becomes 0xC1 0xFF. A smaller single byte goes out bare.
        if (run > 1 || row[i] >= RunMark)
            target.push_back(static_cast<std::uint8_t>(RunMark + run));
        target.push_back(row[i]);
        i += run;
    }
}

// The sample of one plane at a pixel.
int SampleAt(TByteSpan plane, int x, int bits)
{
    // The leftmost pixel sits in the highest bits. With 2 bits, x = 5 lies in byte 1, is shifted
    // right by (4 - 1 - 1) * 2 = 4 and masked with 3.
    const int perByte = 8 / bits;
    return plane[static_cast<std::size_t>(x / perByte)] >> (perByte - 1 - x % perByte) * bits
           & ((1 << bits) - 1);
}

} // namespace

bool TPcxGraphic::CanLoadFromStream(TByteStream &stream) const
{
    std::array<std::uint8_t, HeaderSize> header = {};
    const std::int64_t start = stream.Position();
    const std::size_t count = stream.Read(header.data(), header.size());
    stream.SetPosition(start);
    return count == header.size() && IsPcxHeader(header);
}

void TPcxGraphic::SingleLoadFromStream(TByteStream &stream, int)
{
    // Everything up to the end is needed, because the large palette is found from there. The
    // temporary buffer lives until LoadPage returns, so the span must not be kept longer.
    LoadPage(stream.ReadBuffer(static_cast<std::uint64_t>(stream.BytesLeft())).Span());
}

void TPcxGraphic::LoadPage(TByteSpan file)
{
    TProgress progress(OnReadWriteProgress);
    if (file.size() < HeaderSize || !IsPcxHeader(file))
        RaiseHeader();
    const int bits = file[3], planes = file[65];
    // Both corners belong to the picture: 0 to 639 gives 640 columns. Corners in the wrong order
    // give less than 1 and are refused below.
    const int width = WordAt(file, 8) - WordAt(file, 4) + 1, height = WordAt(file, 10) - WordAt(file, 6) + 1;
    const std::size_t planeSize = static_cast<std::size_t>(WordAt(file, 66));
    // The copies further down rely on a plane's row holding width samples. Comparing in bits
    // avoids rounding: 10 pixels of 1 bit need a planeSize of 2.
    if (width < 1 || height < 1 || planeSize * 8 < static_cast<std::size_t>(width) * bits)
        RaiseHeader();

    TImageFormat format = ifTrueColor;
    TGraphicPalette palette;
    TByteSpan data = file.subspan(HeaderSize);
    if (bits == 8 && planes == 1) {
        format = ifColor256;
        if (data.size() < LargePaletteSize || data[data.size() - LargePaletteSize] != LargePaletteMark)
            RaiseHeader();
        palette = ReadPalette(data.last(LargePaletteSize - 1));
        // Rows that are too short must run into the end of the data, not into the palette.
        data = data.first(data.size() - LargePaletteSize);
    } else if (bits == 1 && planes == 1) {
        format = ifBlackWhite; // the header's palette is often left empty
    } else if (bits * planes <= 4 && planes > 0) {
        // Four planes of 1 bit, two of 2 bits, one of 4 bits and smaller mixes all give an index
        // below 16.
        format = ifColor16;
        palette = ReadPalette(file.subspan(HeaderPalette, HeaderColors * 3));
    } else if (bits != 8 || (planes != 3 && planes != 4)) { // the fourth is opacity
        throw EGbmError(MsgInvalidImageFormat);
    }
    std::vector<std::uint8_t> row(planeSize * static_cast<std::size_t>(planes));
    // Two bytes yield at most 63, so this is the least the rows can take. 640 x 480 in 256 colours
    // needs 307200 / 63 * 2 = 9752 bytes. It comes before NewImage, so a false size in the header
    // takes no memory for the picture.
    if (row.size() * static_cast<std::size_t>(height) / LongestRun * 2 > data.size())
        RaiseData();
    NewImage(width, height, format, palette, WordAt(file, 12), WordAt(file, 14));

    TRunReader reader(data);
    for (int y = 0; y < height; ++y) {
        reader.ReadRow(row);
        std::uint8_t *target = GetScanLine(y);
        if (format == ifColor256) {
            std::memcpy(target, row.data(), static_cast<std::size_t>(width));
        } else if (format == ifBlackWhite) {
            std::memcpy(target, row.data(), static_cast<std::size_t>(width + 7) / 8);
        } else if (format == ifTrueColor) {
            // The planes come as red, green, blue, but a bitmap pixel is B, G, R, so plane 0 goes
            // to offset 2. A fourth plane is unpacked with the row and then ignored.
            for (std::size_t x = 0; x < static_cast<std::size_t>(width); ++x)
                for (std::size_t plane = 0; plane < 3; ++plane)
                    target[x * 3 + 2 - plane] = row[plane * planeSize + x];
        } else {
            for (int x = 0; x < width; ++x) {
                int index = 0;
                // The first plane holds the lowest bits: samples 1, 0, 1, 0 of four 1-bit planes
                // make index 5.
                for (int plane = 0; plane < planes; ++plane)
                    index |=
                        SampleAt(TByteSpan(row).subspan(planeSize * static_cast<std::size_t>(plane)), x, bits)
                        << plane * bits;
                SetPaletteIndex(x, y, static_cast<std::uint8_t>(index));
            }
        }
        progress.Row(y, height);
    }
    progress.End();
}

void TPcxGraphic::SaveToStream(TByteStream &stream)
{
    constexpr int mostPixels = 65535;
    if (ImageFormat() == ifGray4096)
        throw EGbmError(MsgInvalidImageFormat);
    // A plane's row length is rounded up to an even number and stored in 16 bits. Width 65534
    // still fits, but 65535 would round to 65536.
    if (Empty() || Width() > mostPixels - 1 || Height() > mostPixels)
        RaiseWrite();
    TProgress progress(OnReadWriteProgress);
    const int depth = BitsPerPixel(ImageFormat());
    // Programs disagree which bit is white where there is only one; with four they go by the palette.
    const int bits = depth >= 8 ? 8 : 1, planes = depth >= 8 ? depth / 8 : 4;
    const std::size_t width = static_cast<std::size_t>(Width());
    // Rounded up to whole 16-bit words: 10 pixels of 1 bit take 2 bytes, 5 pixels of 8 bits take
    // 6.
    const std::size_t planeSize = (width * static_cast<std::size_t>(bits) + 15) / 16 * 2;

    const std::int64_t start = stream.Position();
    std::vector<std::uint8_t> file(HeaderSize);
    file[0] = 10;
    file[1] = 5;
    file[2] = 1;
    file[3] = static_cast<std::uint8_t>(bits);
    // The first corner stays at 0, 0, so the last one is the size less 1.
    PutWord(file, 8, Width() - 1);
    PutWord(file, 10, Height() - 1);
    PutWord(file, 12, XDotsPerInch());
    PutWord(file, 14, YDotsPerInch());
    WritePalette(std::span(file).subspan(HeaderPalette, HeaderColors * 3), Palette());
    file[65] = static_cast<std::uint8_t>(planes);
    PutWord(file, 66, static_cast<int>(planeSize));
    PutWord(file, 68, 1);

    std::vector<std::uint8_t> row(planeSize * static_cast<std::size_t>(planes));
    for (int y = 0; y < Height(); ++y) {
        const std::uint8_t *source = GetScanLine(y);
        // The branch for few colours sets its bits with OR, and padding is not written by the
        // others, so nothing of the row before may remain.
        std::fill(row.begin(), row.end(), std::uint8_t{0});
        if (depth == 24) {
            for (std::size_t x = 0; x < width; ++x)
                for (std::size_t plane = 0; plane < 3; ++plane)
                    row[plane * planeSize + x] = source[x * 3 + 2 - plane];
        } else if (depth < 8) {
            // Index 5 sets its bit in planes 0 and 2. Pixel x = 10 is bit 5 of byte 1.
            for (std::size_t x = 0; x < width; ++x)
                for (std::size_t plane = 0; plane < 4; ++plane)
                    row[plane * planeSize + x / 8] |= static_cast<std::uint8_t>(
                        (GetPaletteIndex(static_cast<int>(x), y) >> plane & 1) << (7 - x % 8));
        } else {
            std::memcpy(row.data(), source, width);
        }
        // A run must not go on into the next plane.
        for (std::size_t plane = 0; plane < row.size(); plane += planeSize)
            PutRow(file, TByteSpan(row).subspan(plane, planeSize));
        progress.Row(y, Height());
    }
    if (depth == 8) {
        file.push_back(LargePaletteMark);
        file.resize(file.size() + LargePaletteSize - 1);
        // The span is taken after the resize, which may move the vector's memory. A palette of
        // fewer than 256 colours leaves zeros behind it.
        WritePalette(std::span(file).last(LargePaletteSize - 1), Palette());
    }
    stream.Write(file.data(), file.size());
    // This is not the end of the file: whoever writes on behind the picture has to move the stream
    // first.
    stream.SetPosition(start + 16);
    progress.End();
}
