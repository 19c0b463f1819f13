/*
 * Encodes a picture as BMP, JPEG or TIFF by the extension of the target's name and writes it to a
 * file stream. SavePictureToFile opens the file, writes and commits; an exception on the way skips
 * the commit. Whoever calls WritePicture with a stream of their own has to commit it themselves.
 */
#include "viewer/panels/output/picture_file.h"

#include "image_model/formats/jpeg_pixels.h"
#include "imaging/graphics/tiff_graphic.h"

#include <QBuffer>
#include <QFileInfo>
#include <QImage>

#include <stdexcept>

namespace {

void WriteBitmap(const QImage &picture, TByteStream &stream)
{
    // QImage saves to a Qt device and not to a TByteStream, so the file is put together in memory
    // first.
    QByteArray file;
    QBuffer buffer(&file);
    buffer.open(QIODevice::WriteOnly);
    if (!picture.save(&buffer, "BMP"))
        throw std::runtime_error("Ошибка записи изображения.");
    stream.Write(file.constData(), static_cast<std::size_t>(file.size()));
}

void WriteJpeg(const QImage &picture, TByteStream &stream)
{
    const QByteArray file = EncodeJpegPicture(picture);
    stream.Write(file.constData(), static_cast<std::size_t>(file.size()));
}

void WriteTiff(const QImage &picture, TByteStream &stream)
{
    TTiffGraphic graphic;
    graphic.Assign(picture);
    graphic.SetCompression(tcPackbits);
    graphic.SaveToStream(stream);
}

} // namespace

void SavePictureToFile(const QImage &picture, const QString &fileName, TFileMode mode)
{
    TFileStream file(fileName, mode);
    WritePicture(picture, file);
    file.Commit();
}

void WritePicture(const QImage &picture, TFileStream &file)
{
    // Only the part after the last dot counts, in any case: "scan.1.TIF" is written as TIFF.
    const QString extension = QFileInfo(file.FileName()).suffix().toLower();
    void (*write)(const QImage &, TByteStream &) = nullptr;
    if (extension == "bmp")
        write = WriteBitmap;
    else if (extension == "jpg" || extension == "jpeg")
        write = WriteJpeg;
    else if (extension == "tif" || extension == "tiff")
        write = WriteTiff;
    // Checked before the first byte is written.
    if (!write)
        throw std::runtime_error("Неизвестный формат файла изображения.");
    write(picture, file);
}
