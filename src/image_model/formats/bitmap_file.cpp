/*
 * Reads bitmap files into the image and writes the image out as one. Loading checks the two
 * headers and then takes one of two ways: plain rows go straight from the stream into the pixel
 * buffer, while packed and rarer kinds are decoded by Qt and taken over as a picture. On the
 * direct way 8-bit and 16-bit pixels end as greys with the grey palette or as 24-bit colour.
 * Saving works under the image's lock, and 16-bit grey leaves through a temporary 8-bit image, as
 * its levels rather than its values.
 */
#include "image_model/image/isobr.h"

#include "image_model/formats/bitmap_header.h"
#include "image_model/formats/unpacker.h"
#include "image_model/image/palettes.h"
#include "platform/files/byte_stream.h"
#include "platform/files/record_fields.h"
#include "platform/text/exception_text.h"

#include <QBuffer>
#include <QImage>
#include <QImageReader>

#include <algorithm>
#include <stdexcept>

// Bitmap files (.BMP). Their rows lie as those of images do.

namespace {

#pragma pack(push, 1)
// The fields lie in the file without gaps. With normal alignment FileSize would start at byte 4
// instead of 2, and the header would take 16 bytes instead of 14.
struct TFileHeader {
    std::uint16_t Type = 0x4D42; // "BM"
    std::uint32_t FileSize = 0, Reserved = 0, PixelOffset = 0;
};
struct TInfoHeader {
    std::uint32_t Size;
    std::int32_t Width, Height; // negative: rows top-down
    std::uint16_t Planes, BitCount;
    std::uint32_t Compression, ImageSize;
    std::int32_t PelsPerMeter[2];
    std::uint32_t ColorsUsed, ColorsImportant;
};
#pragma pack(pop)
static_assert(sizeof(TFileHeader) == 14 && sizeof(TInfoHeader) == TBitmapHeader::Length);

constexpr std::uint32_t Plain = 0, WithMasks = 3;

// Of 16-bit pixels: 5 bits for each colour. Those with 6 are how other programs hand over
// 16 bits of grey.
constexpr std::uint32_t GreenOfColor = 0x03E0, GreenOfGrey = 0x07E0;

// The masks follow the 40 bytes of the info header as 32-bit words, so this has to run right after
// that header was read and before the stream is moved. Without masks the answer is the 5-bit
// green, which sends 16-bit pixels the way of colour.
std::uint32_t ReadGreenMask(const TInfoHeader &info, TByteStream &stream)
{
    if (info.BitCount != 16 || info.Compression != WithMasks)
        return GreenOfColor;
    ReadValue<std::uint32_t>(stream); // the red one
    return ReadValue<std::uint32_t>(stream);
}

// Packed and rarer kinds. The decoder leaves out what is missing without a word, so the rows
// of those that are not packed have been counted before.
QImage DecodeBitmapFile(TByteStream &stream)
{
    const TByteBuffer file = stream.ReadBuffer(static_cast<std::uint64_t>(stream.BytesLeft()));
    // The array only points into the buffer of the file and copies nothing, so that buffer has to
    // outlive the reader.
    QByteArray data = QByteArray::fromRawData(reinterpret_cast<const char *>(file.Data()),
                                              static_cast<qsizetype>(file.Size()));
    QBuffer buffer(&data);
    buffer.open(QIODevice::ReadOnly);
    QImageReader reader(&buffer, "bmp");
    QImage picture = reader.read();
    if (picture.isNull())
        RaiseDamagedImage();
    return picture;
}

} // namespace

void TIsobr::LoadFromStream(TByteStream &stream)
{
    ReadOrFree(StreamReadError, [&] {
        // The smallest and largest values are looked for afterwards, since taking the file can
        // still mirror, recolour or convert the pixels.
        TakeBitmapFile(stream);
        CalculateMinMax();
    });
}

void TIsobr::TakeBitmapFile(TByteStream &stream)
{
    // The bitmap may begin in the middle of a stream. Offsets in its header count from its own
    // first byte, so they are added to this position.
    const std::int64_t start = stream.Position();
    const auto file = ReadValue<TFileHeader>(stream);
    const auto info = ReadValue<TInfoHeader>(stream);
    if (file.Type != TFileHeader().Type || info.Size < TBitmapHeader::Length || info.Height == 0)
        RaiseDamagedImage();
    const bool isPacked = info.Compression != Plain && info.Compression != WithMasks;
    // Widened before the sign is dropped: the lowest 32-bit number has no positive counterpart in
    // 32 bits.
    const std::int64_t height = std::abs(std::int64_t{info.Height});
    // Dividing what lies behind the pixel offset by the height gives the longest row the file can
    // hold. With 65536 bytes and 256 rows that is 256 bytes, so an 8-bit picture 256 wide passes
    // and one 257 wide does not. A height of 0 was turned away above, before this division.
    if (!isPacked
        && ScanLineBytes(info.Width, info.BitCount) > (stream.Size() - start - file.PixelOffset) / height)
        RaiseDamagedImage();

    const std::uint32_t green = ReadGreenMask(info, stream);
    const bool isGrey16 = green == GreenOfGrey;
    // Of the files with masks, 16-bit ones with either known green stay on the direct way; 32-bit
    // ones and other masks go to the decoder, which needs the stream back at the first header.
    if (info.Compression != Plain && (info.BitCount != 16 || (green != GreenOfColor && !isGrey16))) {
        stream.SetPosition(start);
        const QImage picture = DecodeBitmapFile(stream);
        TakeBitmap(info.BitCount == 32 || picture.format() == QImage::Format_Indexed8
                       ? picture
                       : picture.convertToFormat(QImage::Format_BGR888));
        return;
    }

    if (!CreateIsobrBuffer(info.Width, static_cast<int>(height), info.BitCount, isGrey16))
        RaiseDamagedImage();
    if (info.BitCount <= 8) {
        stream.SetPosition(start + static_cast<std::int64_t>(sizeof file) + info.Size);
        // A count of 0 fills the whole table. A larger count than the table has entries is cut, so
        // that the file cannot make the read run past the array.
        const std::size_t count = info.ColorsUsed == 0
                                      ? FDIB.Colors.size()
                                      : std::min<std::size_t>(info.ColorsUsed, FDIB.Colors.size());
        stream.ReadExactly(FDIB.Colors.data(), count * sizeof(TRGBQuad));
    }
    // Set afresh from the header, so it does not matter how many colours were read or whether a
    // gap follows them.
    stream.SetPosition(start + file.PixelOffset);
    stream.ReadExactly(FDIB.Bits.Data(), FDIB.Bits.Size());
    if (info.Height < 0)
        MirrorBits(mrY);
    if (isGrey16)
        WriteColorTable(MakeTypePalette(tpGray));
    else if (info.BitCount == 8)
        ExpandPalette();
    else if (info.BitCount == 16)
        TakeBitmap(PlainPicture().convertToFormat(QImage::Format_BGR888));
}

// Indices of greys become these greys; with other colours the picture becomes a colour one.
void TIsobr::ExpandPalette()
{
    const TRGBPalette colors = FDIB.Colors;
    const auto isGrey = [](TRGBQuad color) { return color.Red == color.Green && color.Green == color.Blue; };
    if (!std::ranges::all_of(colors, isGrey)) {
        TakeBitmap(PlainPicture().convertToFormat(QImage::Format_BGR888));
        return;
    }
    // Each index gives way to the grey of its entry: if entry 7 is 90, 90, 90, pixels of 7 become
    // 90. CalculateMinMax then sees brightness and not the numbers of entries.
    for (std::uint8_t &pixel : FDIB.Bits.Span())
        pixel = colors[pixel].Green;
    WriteColorTable(MakeTypePalette(tpGray));
}

void TIsobr::SaveToStream(TByteStream &stream)
{
    const TImgRef reference(*this);
    const std::scoped_lock lock(FLock);
    try {
        if (FDIB.Bits.Empty())
            throw std::runtime_error("Пиксели изображения не загружены.");
        if (IsGrey16()) {
            // The copy has 8 bits, so the inner call takes the ordinary way below and does not
            // come here again.
            const auto levels = std::make_shared<TIsobr>();
            levels->CreateIsobrBuffer(Width(), Height(), 8);
            levels->WriteColorTable(FDIB.Colors);
            ExportDataToImage16x8(*levels);
            levels->SaveToStream(stream);
            return;
        }
        // This must be the very number of bytes written before the pixels, since readers find them
        // by it.
        const std::int64_t offset = std::int64_t{sizeof(TFileHeader)} + BitmapHeaderSize();
        WriteValue<TFileHeader>(stream, {.FileSize = static_cast<std::uint32_t>(offset + SizeIsobr()),
                                         .PixelOffset = static_cast<std::uint32_t>(offset)});
        WriteBitmapHeader(stream);
        stream.Write(FDIB.Bits.Data(), FDIB.Bits.Size());
    } catch (...) {
        throw std::runtime_error("Ошибка записи изображения в поток.\r\n"
                                 + CurrentExceptionText().toStdString());
    }
}
