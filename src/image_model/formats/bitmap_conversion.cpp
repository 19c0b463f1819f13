/*
 * Carries pixels between the image and QImage, and makes 8-bit and 24-bit images out of deeper
 * ones. The image keeps its rows bottom up and padded, QImage top down, so copies in both
 * directions turn the rows round. Methods that read the image's pixels hold a TImgRef and FLock
 * meanwhile; some call each other with the lock held, which needs a recursive one. Grey 16-bit
 * pixels become visible levels only through the window, which is first converted to the scale of
 * the stored values.
 */
#include "image_model/image/isobr.h"

#include "image_model/image/palettes.h"
#include "image_model/image/window_level.h"

#include <QImage>

#include <algorithm>
#include <cstring>
#include <new>
#include <stdexcept>

namespace {

QImage MakeImage(int width, int height, QImage::Format format)
{
    QImage picture(width, height, format);
    // Qt reports a failed allocation by a null image, not by an exception.
    if (picture.isNull())
        throw std::bad_alloc();
    return picture;
}

void CopyRows(const std::uint8_t *bits, std::int64_t rowBytes, QImage &picture)
{
    for (int y = 0; y < picture.height(); ++y)
        std::memcpy(picture.scanLine(y), bits + rowBytes * (picture.height() - 1 - y),
                    static_cast<std::size_t>(rowBytes));
}

} // namespace

QImage TIsobr::AssignToBitmap()
{
    const TImgRef reference(*this);
    const std::scoped_lock lock(FLock);
    if (FDIB.Bits.Empty())
        throw std::runtime_error("Пиксели изображения не загружены.");
    // Only 8-bit and 16-bit grey pixels go through a palette below; other depths leave as they
    // are.
    if (BitCount() != 8 && !IsGrey16())
        return PlainPicture();

    TByteBuffer levels;
    if (IsGrey16()) {
        const double slope = FDicomHeaderData.RescaleSlope;
        levels = TByteBuffer(static_cast<std::size_t>(ScanLineBytes(Width(), 8) * Height()));
        // The slope takes centre and width from displayed to stored values. The width is kept at 1
        // or more, as rounding for a steep slope could leave 0. Unlike ConvertToLevels, this
        // applies the look-up table as well.
        Convert16To8Threaded(BitsPtr(), levels.Data(), Width(), FLut, FDicomHeaderData.PixelRepresentation,
                             GetStoredWindowCenter(WindowCenter(), RescaleIntercept(), slope),
                             std::max(GetStoredWindowWidth(WindowWidth(), slope), 1), Height());
    }
    QImage picture = MakeImage(Width(), Height(), QImage::Format_Indexed8);
    // Pixels that already have 8 bits are copied unchanged as palette indices; the window does not
    // touch them.
    CopyRows(IsGrey16() ? levels.Data() : BitsPtr(), ScanLineBytes(Width(), 8), picture);
    QList<QRgb> colors;
    for (const TRGBQuad color : GetPaletteOfType(FIsobrData.TipPalette))
        colors.append(qRgb(color.Red, color.Green, color.Blue));
    picture.setColorTable(colors);
    // With a grey palette the conversion puts its levels into the pixels, so an inverted palette,
    // for example, still looks inverted without a colour table.
    return picture.allGray() ? picture.convertToFormat(QImage::Format_Grayscale8) : picture;
}

void TIsobr::AssignFromBitmap(const QImage &bitmap, bool calcMinMax)
{
    if (bitmap.isNull())
        return;
    const std::scoped_lock lock(FLock);
    // Without calcMinMax, setting a window that fits the new pixels is left to the caller.
    TakeBitmap(bitmap);
    if (calcMinMax)
        CalculateMinMax();
}

void TIsobr::TakeBitmap(const QImage &bitmap)
{
    QImage rows = bitmap;
    // The depth for every format that is not named below, which is converted to 24 bits.
    int bitCount = 24;
    switch (bitmap.format()) {
    case QImage::Format_Mono:
    case QImage::Format_MonoLSB:
        // Brings both orders of bits within a byte to the one with the leftmost pixel in the
        // highest bit.
        rows.convertTo(QImage::Format_Mono);
        bitCount = 1;
        break;
    case QImage::Format_Grayscale8:
        bitCount = 8;
        break;
    case QImage::Format_Grayscale16:
    case QImage::Format_RGB16: // as other programs hand over 16 bits of grey
        bitCount = 16;
        break;
    case QImage::Format_RGB32:
    case QImage::Format_ARGB32:
        bitCount = 32;
        break;
    default:
        // Grey indices are turned into levels, because TakePicture writes a straight grey palette
        // and the source's own would be lost. Coloured ones become 24 bits, in the byte order
        // blue, green, red.
        if (bitmap.format() == QImage::Format_Indexed8 && bitmap.allGray()) {
            rows.convertTo(QImage::Format_Grayscale8);
            bitCount = 8;
        } else {
            rows.convertTo(QImage::Format_BGR888);
        }
    }
    if (rows.isNull())
        throw std::bad_alloc();
    const std::int64_t rowBytes = ScanLineBytes(rows.width(), bitCount);
    // Starts as zeros because a source line may be shorter than a padded row. Where 5 grey pixels
    // take a row of 8 bytes, a line of 5 bytes fills the first five and the rest stays 0.
    TByteBuffer bits = TByteBuffer::Zeroed(static_cast<std::size_t>(rowBytes * rows.height()));
    for (int y = 0; y < rows.height(); ++y) // those of somebody else's memory need not be padded
        std::memcpy(bits.Data() + rowBytes * (rows.height() - 1 - y), rows.constScanLine(y),
                    static_cast<std::size_t>(std::min<std::int64_t>(rowBytes, rows.bytesPerLine())));
    TakePicture(rows.width(), rows.height(), bitCount, std::move(bits));
    // TakePicture writes no colours below 8 bits, so the two of the source are put in afterwards.
    // The table may have fewer than two.
    if (bitCount == 1)
        for (int i = 0; i < std::min<int>(2, static_cast<int>(rows.colorTable().size())); ++i) {
            const QRgb color = rows.color(i);
            FDIB.Colors[static_cast<std::size_t>(i)] = {static_cast<std::uint8_t>(qBlue(color)),
                                                        static_cast<std::uint8_t>(qGreen(color)),
                                                        static_cast<std::uint8_t>(qRed(color)), 0};
        }
}

void TIsobr::TakePicture(int width, int height, int bitCount, TByteBuffer bits)
{
    if (!CreateIsobrBuffer(width, height, bitCount))
        throw std::runtime_error("Недопустимый размер изображения.");
    // The buffer is taken over as it is, so its rows must already be bottom up and padded for this
    // width and depth.
    ReplaceBits(std::move(bits));
    if (bitCount >= 8)
        WriteColorTable(MakeTypePalette(tpGray));
    // Marks the values as signed, so 65535 counts as -1.
    if (bitCount == 16)
        FDicomHeaderData.PixelRepresentation = true;
}

IIsobr TIsobr::ConvertTo8BitByWindow()
{
    const TImgRef reference(*this);
    const std::scoped_lock lock(FLock);
    // Null tells the caller that there is nothing to convert: no 16-bit grey, no window or no
    // pixels.
    if (!IsGrey16() || WindowWidth() <= 0 || FDIB.Bits.Empty())
        return nullptr;
    auto image = std::make_shared<TIsobr>();
    image->CreateIsobrBuffer(Width(), Height(), 8);
    image->WriteColorTable(FDIB.Colors);
    ExportDataToImage16x8(*image);
    // The window is in the pixels now, so the new image gets a range of its own from the 8-bit
    // levels.
    image->CalculateMinMax();
    return image;
}

// Rows of 16-bit pixels through the window.
void TIsobr::ConvertToLevels(const std::uint8_t *bits, std::uint8_t *levels) const
{
    // Takes no lock and does not check the buffers: both need Height() rows, padded for 16 bits in
    // the source and for 8 bits in the target.
    const double slope = FDicomHeaderData.RescaleSlope;
    Convert16To8(bits, levels, Width(), FDicomHeaderData.PixelRepresentation,
                 GetStoredWindowCenter(WindowCenter(), FIsobrData.RescaleIntercept, slope),
                 std::max(GetStoredWindowWidth(WindowWidth(), slope), 1), ScanLineBytes(Width(), 8),
                 ScanLineBytes(Width(), 16), Height());
}

void TIsobr::ExportDataToImage16x8(TIsobr &image)
{
    // An unfit target raises, while a source without 16-bit grey pixels just leaves the target
    // untouched. Only the source is locked, so nobody else may use the target meanwhile.
    if (image.BitCount() != 8 || image.Width() != Width() || image.Height() != Height() || !image.BitsPtr())
        throw std::invalid_argument("An 8-bit image of the same size is needed");
    const TImgRef reference(*this);
    const std::scoped_lock lock(FLock);
    if (!IsGrey16() || FDIB.Bits.Empty())
        return;
    ConvertToLevels(BitsPtr(), image.BitsPtr());
    image.PixelsChanged();
}

IIsobr TIsobr::Convert32To24Bit()
{
    const TImgRef reference(*this);
    const std::scoped_lock lock(FLock);
    if (BitCount() != 32 || FDIB.Bits.Empty())
        return nullptr;
    auto image = std::make_shared<TIsobr>();
    // Only the pixels go over, without their fourth byte. Scales, DICOM header and measurements
    // stay with this image.
    image->TakeBitmap(PlainPicture().convertToFormat(QImage::Format_BGR888));
    image->CalculateMinMax();
    return image;
}
