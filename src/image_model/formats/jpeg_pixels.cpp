/*
 * Turns pictures and bottom-up pixel rows into JPEG files in memory and back, with Qt as the
 * codec. EncodeJpegPixels turns its rows over into a QImage for EncodeJpegPicture;
 * DecodeJpegPixels goes the other way and yields 8 or 24 bits a pixel.
 */
#include "image_model/formats/jpeg_pixels.h"

#include "image_model/geometry/pixel_buffer.h"
#include "imaging/graphics/jpeg_graphic.h"

#include <QBuffer>
#include <QImage>
#include <QImageReader>
#include <QImageWriter>

#include <cstring>
#include <new>
#include <stdexcept>

namespace {

constexpr int Quality = 90;

} // namespace

QByteArray EncodeJpegPicture(const QImage &picture)
{
    QByteArray file;
    QBuffer buffer(&file);
    buffer.open(QIODevice::WriteOnly);
    QImageWriter writer(&buffer, "jpeg");
    writer.setQuality(Quality);
    if (!writer.write(picture))
        throw std::runtime_error(writer.errorString().toStdString());
    return file;
}

QByteArray EncodeJpegPixels(const std::uint8_t *bits, int width, int height, int bitCount)
{
    QImage picture(width, height, QImage::Format_RGB888);
    // A width or height of 0 gives a null picture too, not just a failed allocation.
    if (picture.isNull())
        throw std::bad_alloc();
    const int bytes = bitCount / 8;
    for (int y = 0; y < height; ++y) {
        // Picture row 0 is the last one stored: with height 3, y = 0 reads row 2. At 24 bits a
        // width of 5 takes 16 bytes, 15 of them pixels.
        const std::uint8_t *source = bits + ScanLineBytes(width, bitCount) * (height - 1 - y);
        std::uint8_t *target = picture.scanLine(y);
        for (int x = 0; x < width; ++x, source += bytes, target += 3) {
            target[0] = source[2];
            target[1] = source[1];
            target[2] = source[0];
        }
    }
    return EncodeJpegPicture(picture);
}

QSize JpegSize(TByteSpan file)
{
    // Borrows the bytes without a copy, so the span must outlive the reader.
    QByteArray data = QByteArray::fromRawData(reinterpret_cast<const char *>(file.data()), std::ssize(file));
    QBuffer buffer(&data);
    buffer.open(QIODevice::ReadOnly);
    return QImageReader(&buffer, "jpeg").size();
}

TJpegPixels DecodeJpegPixels(TByteSpan file)
{
    QImage picture = ReadJpegFile(file);
    const bool isGrey = picture.format() == QImage::Format_Grayscale8;
    if (!isGrey)
        picture.convertTo(QImage::Format_BGR888);

    TJpegPixels pixels{picture.width(), picture.height(), isGrey ? 8 : 24, {}};
    const auto rowBytes = static_cast<std::size_t>(ScanLineBytes(pixels.Width, pixels.BitCount));
    // Zeroed since the copy below leaves out the padding of each row.
    pixels.Bits = TByteBuffer::Zeroed(rowBytes * static_cast<std::size_t>(pixels.Height));
    for (int y = 0; y < pixels.Height; ++y)
        std::memcpy(pixels.Bits.Data() + rowBytes * static_cast<std::size_t>(pixels.Height - 1 - y),
                    picture.constScanLine(y), static_cast<std::size_t>(pixels.Width * pixels.BitCount / 8));
    return pixels;
}
