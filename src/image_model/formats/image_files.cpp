/*
 * Reads and writes picture files, picking the format by the extension of the name. LoadFromFile
 * chooses a stream reader or passes the name to the AVI, ICR or DICOM loader, and SaveToFile does
 * the same for writing. The JPEG and TIFF readers run inside ReadOrFree, which holds the lock and
 * empties the image when reading fails. DICOM is tried last, because such files often have no
 * telling extension and must be recognised by their content.
 */
#include "image_model/image/isobr.h"

#include "dicom/element_list.h"
#include "image_model/formats/jpeg_pixels.h"
#include "imaging/graphics/tiff_graphic.h"
#include "platform/files/byte_stream.h"
#include "platform/text/exception_text.h"

#include <QByteArray>
#include <QFileInfo>
#include <QImage>

#include <algorithm>
#include <array>
#include <stdexcept>

// Ordinary picture files, chosen by the extension of the name.

namespace {

// Returns the extension with its dot, or an empty string. The folder is cut off first, so that a
// dot in its name does not count.
QString UpperExtension(const QString &fileName)
{
    const QString name = QFileInfo(fileName).fileName();
    const qsizetype dot = name.lastIndexOf('.');
    return dot < 0 ? QString() : name.mid(dot).toUpper();
}

constexpr qsizetype LongestForeign = 4; // extensions; longer ones are the ends of UIDs

// Whatever it is called. A name without a known extension, as DICOM files often have it, also stands
// for a bare data set, which begins with group 8, and for a file whose beginning was never written.
bool IsDicomFile(const QString &fileName, const QString &extension)
{
    TFileStream file(fileName, TFileMode::OpenRead);
    if (extension == ".DCM" || FindMetaInformation(file))
        return true;
    // The dot counts too: ".PNG" has 4 characters and is turned away, while ".10008", the end of a
    // UID, has 6 and goes on to the check of the content.
    if (!extension.isEmpty() && extension.size() <= LongestForeign)
        return false;
    // Starts as zeros, so bytes that a short file does not fill count as zero below.
    std::array<char, 128> head{};
    file.Read(head.data(), head.size());
    // Group 8 in either byte order, 08 00 or 00 08, or nothing but zeros.
    return (head[0] == 8 && head[1] == 0) || (head[0] == 0 && head[1] == 8)
           || std::ranges::all_of(head, [](char byte) { return byte == 0; });
}

} // namespace

// Runs a reader on an emptied image. If it throws, what was read so far is freed, and the error
// goes on as a runtime_error with the message put before its text.
void TIsobr::ReadOrFree(const char *message, const std::function<void()> &read)
{
    const std::scoped_lock lock(FLock);
    FreeIsobr();
    try {
        read();
    } catch (...) {
        const std::string text = message + CurrentExceptionText().toStdString();
        FreeIsobr();
        throw std::runtime_error(text);
    }
}

// The old picture is gone whatever happens next. A file that no branch recognises raises no error:
// the image simply stays empty.
void TIsobr::LoadFromFile(const QString &fileName)
{
    FreeIsobr();
    const QString extension = UpperExtension(fileName);
    using TReader = void (*)(TIsobr &, TByteStream &);
    TReader read = nullptr;
    if (extension == ".BMP")
        read = [](TIsobr &image, TByteStream &file) { image.LoadFromStream(file); };
    else if (extension == ".JPG" || extension == ".JPEG")
        read = [](TIsobr &image, TByteStream &file) { image.LoadFromStreamJPG(file); };
    else if (extension == ".TIF" || extension == ".TIFF")
        read = [](TIsobr &image, TByteStream &file) { image.LoadFromStreamTIF(file); };
    else if (extension.startsWith(".G"))
        read = [](TIsobr &image, TByteStream &file) {
            // Every extension that begins with G comes here and so does not reach the DICOM check.
            image.LoadFromStreamG(file);
            image.CalculateMinMax();
        };
    else if (extension == ".STL")
        read = [](TIsobr &image, TByteStream &file) {
            image.LoadFromStreamSTL(file);
            image.CalculateMinMaxPulmoskan(false);
        };
    else if (extension == ".ELI")
        read = [](TIsobr &image, TByteStream &file) {
            image.LoadFromStreamELI(file);
            image.CalculateMinMaxPulmoskan(true);
        };

    if (read) {
        TFileStream file(fileName, TFileMode::OpenRead);
        read(*this, file);
    } else if (extension == ".AVI") {
        LoadFromFileAVI(fileName);
    } else if (extension == ".ICR") {
        LoadFromFileICR(fileName);
    } else if (IsDicomFile(fileName, extension)) {
        LoadFromFileDicom(fileName);
    }
    FModified = false;
}

void TIsobr::SaveToFile(const QString &fileName)
{
    const QString extension = UpperExtension(fileName);
    if (extension == ".DCM") {
        SaveToFileDicom(fileName);
        return;
    }
    // A still image has no film to write, so with this extension it ends at the error below.
    if (extension == ".AVI" && FIsKino) {
        SaveToFileAVI(fileName);
        return;
    }
    void (TIsobr::*write)(TByteStream &) = nullptr;
    if (extension == ".BMP")
        write = &TIsobr::SaveToStream;
    else if (extension == ".JPG" || extension == ".JPEG")
        write = &TIsobr::SaveToStreamJPG;
    else if (extension == ".TIF" || extension == ".TIFF")
        write = &TIsobr::SaveToStreamTIF;
    // Raised before the file is opened, so that an unknown extension does not touch a file already
    // there.
    if (!write)
        throw std::runtime_error("Неизвестный формат файла изображения.");
    TFileStream file(fileName, TFileMode::Replace);
    (this->*write)(file);
    // Reached only when the writer did not throw.
    file.Commit();
}

// Takes everything left in the stream as the JPEG, so nothing else may follow it there.
void TIsobr::LoadFromStreamJPG(TByteStream &stream, bool calcMinMax)
{
    ReadOrFree(StreamReadError, [&] {
        const TByteBuffer file = stream.ReadBuffer(static_cast<std::uint64_t>(stream.BytesLeft()));
        TJpegPixels pixels = DecodeJpegPixels(file.Span());
        TakePicture(pixels.Width, pixels.Height, pixels.BitCount, std::move(pixels.Bits));
        if (calcMinMax)
            CalculateMinMax();
    });
}

void TIsobr::SaveToStreamJPG(TByteStream &stream)
{
    const QByteArray file = EncodeJpegPicture(AssignToBitmap());
    stream.Write(file.constData(), static_cast<std::size_t>(file.size()));
}

void TIsobr::LoadFromStreamTIF(TByteStream &stream, bool calcMinMax)
{
    ReadOrFree(StreamReadError, [&] {
        TTiffGraphic graphic;
        TTiffGraphic::TPages16 pages;
        // A 12-bit white of 4095 is 0x0FFF, and its upper byte alone would be 15 of 255. Hence the
        // first 16-bit page is preferred where there is one. The QImage only borrows its memory,
        // with rows of two bytes a pixel, so pages must live until TakeBitmap returns.
        graphic.LoadFromStreamEx(stream, pages);
        // The graphic has but the upper half of deep greys: X-rays of 12 bits would be black.
        TakeBitmap(pages.empty() ? graphic.ToImage()
                                 : QImage(reinterpret_cast<const uchar *>(pages.front().data()),
                                          graphic.Width(), graphic.Height(), qsizetype{2} * graphic.Width(),
                                          QImage::Format_Grayscale16));
        if (calcMinMax)
            CalculateMinMax();
    });
}

void TIsobr::SaveToStreamTIF(TByteStream &stream)
{
    TTiffGraphic graphic;
    graphic.Assign(AssignToBitmap());
    graphic.SetCompression(tcPackbits);
    graphic.SaveToStream(stream);
}
