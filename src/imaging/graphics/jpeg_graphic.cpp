/*
 * Loads and saves JPEG pictures through Qt's reader and writer. Loading takes the rest of the
 * stream, checks the sample count in the frame header, looks for the end mark and decodes, after
 * which Assign takes the QImage over. Saving builds a QImage, encodes it into memory and then
 * writes the bytes in one go.
 */
#include "imaging/graphics/jpeg_graphic.h"

#include "dicom/kit_messages.h"
#include "imaging/graphics/graphic_error.h"

#include <QBuffer>
#include <QImage>
#include <QImageReader>
#include <QImageWriter>

#include <cstring>
#include <string_view>

namespace {

constexpr int MostMegabytes = 8192; // Qt counts 4 bytes a pixel; images have less than 2 GB

class EJpegError : public EPeloraError {
public:
    using EPeloraError::EPeloraError;
};

[[noreturn]] void RaiseDamaged()
{
    throw EJpegError("C RTL exit called(May be a jpeg decompress/compress error)");
}

bool IsFrame(int marker)
{
    // The three left out are the Huffman tables, a reserved mark and the settings of arithmetic
    // coding, which are not frame headers.
    return marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
}

bool IsScan(int marker)
{
    return marker == 0xDA;
}

// Where the first such segment begins; 0 without one.
std::size_t FindSegment(TByteSpan file, bool (*isWanted)(int marker))
{
    // The search begins behind the two bytes of the start mark, so 0 is free to mean that nothing
    // was found.
    std::size_t at = 2;
    // Ten bytes have to be there because CountSamples reads the one at offset 9. A segment's
    // length includes its own two bytes: FF E0 00 10 takes 2 + 16 in all.
    while (at + 10 <= file.size() && file[at] == 0xFF) {
        const int marker = file[at + 1];
        if (isWanted(marker))
            return at;
        // 0xFF fills up.
        at += marker == 0xFF ? 1 : 2 + (std::size_t{file[at + 2]} << 8 | file[at + 3]);
    }
    return 0;
}

// Decoders fill up what is missing with grey. The end mark stands nowhere inside the pixels; phones
// put films behind it.
bool IsWhole(TByteSpan file)
{
    using namespace std::string_view_literals;
    const std::string_view bytes(reinterpret_cast<const char *>(file.data()), file.size());
    // Walking the segments steps over a thumbnail stored inside one, whose own end mark would
    // otherwise count.
    std::size_t scan = FindSegment(file, IsScan);
    if (scan == 0) // decoders skip what stands between segments
        scan = bytes.rfind("\xFF\xDA"sv);
    return scan != bytes.npos && bytes.find("\xFF\xD9"sv, scan) != bytes.npos;
}

// From the frame header; 0 without one.
int CountSamples(TByteSpan file)
{
    const std::size_t frame = FindSegment(file, IsFrame);
    return frame == 0 ? 0 : file[frame + 9];
}

} // namespace

QImage ReadJpegFile(TByteSpan file)
{
    const char *bytes = reinterpret_cast<const char *>(file.data());
    if (!IsWhole(file))
        RaiseDamaged();
    // The bytes are not copied, so those of file have to last until the reader is done.
    QByteArray data = QByteArray::fromRawData(bytes, static_cast<qsizetype>(file.size()));
    QBuffer buffer(&data);
    buffer.open(QIODevice::ReadOnly);
    // This limit holds for every QImageReader of the process, not just the one below.
    QImageReader::setAllocationLimit(MostMegabytes);
    QImage picture = QImageReader(&buffer, "jpeg").read();
    if (picture.isNull())
        RaiseDamaged();
    return picture;
}

bool TJpegGraphic::CanLoadFromStream(TByteStream &stream) const
{
    char bytes[20] = {};
    const std::int64_t start = stream.Position();
    stream.Read(bytes, sizeof bytes);
    stream.SetPosition(start);
    // The fifth byte compared is the 0 behind "JFIF". Files that start with another segment, such
    // as Exif, are not recognised here; SingleLoadFromStream does not ask for it.
    return std::memcmp(bytes, "\xFF\xD8\xFF\xE0", 4) == 0 && std::memcmp(bytes + 6, "JFIF", 5) == 0;
}

void TJpegGraphic::SingleLoadFromStream(TByteStream &stream, int)
{
    TProgress progress(OnReadWriteProgress);
    const TByteBuffer file = stream.ReadBuffer(static_cast<std::uint64_t>(stream.BytesLeft()));
    // Four samples, as in CMYK, are refused; 0, the answer without a frame header, is left to the
    // decoder.
    if (const int samples = CountSamples(file.Span()); samples != 0 && samples != 1 && samples != 3)
        throw EJpegError(MsgInvalidSampleCount + (", " + std::to_string(samples)));
    Assign(ReadJpegFile(file.Span()));
    progress.End();
}

void TJpegGraphic::SaveToStream(TByteStream &stream)
{
    TProgress progress(OnReadWriteProgress);
    if (Empty() || (ImageFormat() != ifGray256 && ImageFormat() != ifTrueColor))
        throw EJpegError(MsgJpegGrayOrTrueColor);
    QImage picture(Width(), Height(),
                   ImageFormat() == ifGray256 ? QImage::Format_Grayscale8 : QImage::Format_BGR888);
    if (picture.isNull())
        throw std::bad_alloc();
    // Bytes of ifGray256 go out as grey levels, without a look at the palette.
    for (int y = 0; y < Height(); ++y)
        std::memcpy(picture.scanLine(y), GetScanLine(y), ScanLineSize());
    constexpr double metersPerInch = 0.0254;
    // 96 dots per inch become 3780 a metre.
    picture.setDotsPerMeterX(qRound(XDotsPerInch() / metersPerInch));
    picture.setDotsPerMeterY(qRound(YDotsPerInch() / metersPerInch));

    QByteArray file;
    QBuffer buffer(&file);
    buffer.open(QIODevice::WriteOnly);
    QImageWriter writer(&buffer, "jpeg");
    writer.setQuality(SaveQuality);
    writer.setProgressiveScanWrite(SaveProgressive);
    writer.setOptimizedWrite(OptimizedHuffmanCodes);
    if (!writer.write(picture))
        throw EJpegError(writer.errorString().toStdString());
    // Reached only when encoding has worked, so a failure there writes nothing to the stream.
    stream.Write(file.constData(), static_cast<std::size_t>(file.size()));
    progress.End();
}
