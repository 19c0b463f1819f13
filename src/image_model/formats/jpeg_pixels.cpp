#include "image_model/formats/jpeg_pixels.h"

#include "image_model/formats/unpacker.h"
#include "image_model/geometry/pixel_buffer.h"

#include <QBuffer>
#include <QImage>
#include <QImageReader>
#include <QImageWriter>

#include <cstring>
#include <new>
#include <stdexcept>
#include <string_view>

namespace {

constexpr int Quality = 90;
constexpr int MostMegabytes = 8192; // Qt counts 4 bytes a pixel; images have less than 2 GB

// Decoders fill up what is missing with grey. The end mark stands nowhere inside the pixels.
bool IsWhole(std::string_view file)
{
    using namespace std::string_view_literals;
    const std::size_t scan = file.rfind("\xFF\xDA"sv);
    return scan != file.npos && file.find("\xFF\xD9"sv, scan) != file.npos;
}

} // namespace

QByteArray EncodeJpegPixels(const std::uint8_t *bits, int width, int height, int bitCount)
{
    QImage picture(width, height, QImage::Format_RGB888);
    if (picture.isNull())
        throw std::bad_alloc();
    const int bytes = bitCount / 8;
    for (int y = 0; y < height; ++y) {
        const std::uint8_t *source = bits + ScanLineBytes(width, bitCount) * (height - 1 - y);
        std::uint8_t *target = picture.scanLine(y);
        for (int x = 0; x < width; ++x, source += bytes, target += 3) {
            target[0] = source[2];
            target[1] = source[1];
            target[2] = source[0];
        }
    }
    QByteArray file;
    QBuffer buffer(&file);
    buffer.open(QIODevice::WriteOnly);
    QImageWriter writer(&buffer, "jpeg");
    writer.setQuality(Quality);
    if (!writer.write(picture))
        throw std::runtime_error(writer.errorString().toStdString());
    return file;
}

TJpegPixels DecodeJpegPixels(TByteSpan file)
{
    const char *bytes = reinterpret_cast<const char *>(file.data());
    if (!IsWhole({bytes, file.size()}))
        RaiseDamagedImage();
    QByteArray data = QByteArray::fromRawData(bytes, static_cast<qsizetype>(file.size()));
    QBuffer buffer(&data);
    buffer.open(QIODevice::ReadOnly);
    QImageReader::setAllocationLimit(MostMegabytes);
    QImageReader reader(&buffer, "jpeg");
    QImage picture = reader.read();
    if (picture.isNull())
        RaiseDamagedImage();
    const bool isGrey = picture.format() == QImage::Format_Grayscale8;
    if (!isGrey)
        picture.convertTo(QImage::Format_BGR888);

    TJpegPixels pixels{picture.width(), picture.height(), isGrey ? 8 : 24, {}};
    const auto rowBytes = static_cast<std::size_t>(ScanLineBytes(pixels.Width, pixels.BitCount));
    pixels.Bits = TByteBuffer::Zeroed(rowBytes * static_cast<std::size_t>(pixels.Height));
    for (int y = 0; y < pixels.Height; ++y)
        std::memcpy(pixels.Bits.Data() + rowBytes * static_cast<std::size_t>(pixels.Height - 1 - y),
                    picture.constScanLine(y), static_cast<std::size_t>(pixels.Width * pixels.BitCount / 8));
    return pixels;
}
