/*
 * Draws the image into raw buffers of 8, 24 or 32 bits and onto a QPainter. For buffers, a
 * TDrawing collects pixels, mapping and overlay and keeps the image alive and its bits locked
 * while a renderer runs. StretchDrawZoom goes through a temporary 32-bit picture on the same path,
 * except that images below 8 bits are converted by PlainPicture, which applies neither window nor
 * look-up table.
 */
#include "image_model/image/isobr.h"

#include "image_model/geometry/renderers.h"
#include "image_model/geometry/view_area.h"
#include "image_model/image/dicom_overlay.h"
#include "image_model/image/window_level.h"
#include "platform/rounding.h"

#include <QImage>
#include <QPainter>

#include <cstdlib>
#include <new>

namespace {

TRectF Moved(const TRectF &rect, float dx, float dy)
{
    return {rect.Left + dx, rect.Top + dy, rect.Right + dx, rect.Bottom + dy};
}

// The size is rounded by itself, so that it does not change with the place.
TRect RoundedWithSize(const TRectF &rect)
{
    // A width of 10.2 gives 10 at 0.4 as well as at 0.6. Rounding both edges instead would give 11
    // and 10, and a dragged picture would flicker in size.
    const int left = RoundTo(rect.Left), top = RoundTo(rect.Top);
    return {left, top, left + RoundTo(rect.Width()), top + RoundTo(rect.Height())};
}

int PixelIndex(const std::uint8_t *row, int x, int bitCount)
{
    const int perByte = 8 / bitCount; // the leftmost pixel has the highest bits
    // With 1 bit for each pixel, x = 10 reads byte 1 shifted by 7 - 2 = 5. With 4 bits, x = 3
    // reads byte 1 unshifted and masks it with 15.
    return row[x / perByte] >> (perByte - 1 - x % perByte) * bitCount & ((1 << bitCount) - 1);
}

// 5 bits for each colour.
QRgb ColorOfWord(const std::uint8_t *pixel)
{
    const int word = pixel[0] | pixel[1] << 8;
    // Scales 0 to 31 up to 0 to 255 with rounding: 16 gives 4095 / 31 = 132, and 31 gives 255. A
    // plain shift by 3 would leave white at 248.
    const auto level = [word](int shift) { return ((word >> shift & 31) * 255 + 15) / 31; };
    return qRgb(level(10), level(5), level(0));
}

} // namespace

ThxImagePixelFormat TIsobr::PixelFormat() const
{
    switch (FDIB.BitCount) {
    case 8:
        return hpf8bit;
    case 16:
        return FDicomHeaderData.PixelRepresentation ? hpf16bitU : hpf16bitS;
    case 24:
        return hpf24bit;
    case 32:
        return hpf32bit;
    default:
        // Depths below 8 bits end here. StretchDrawZoom keeps them away from the renderers.
        return hpfUnknown;
    }
}

// The window comes in rescaled units and is turned back into stored values, the reverse of
// ModalityWindow. Without a palette of its own the image gets an empty one.
TDisplayMapping TIsobr::DisplayMapping(const TImagingParams &params) const
{
    const double slope = FDicomHeaderData.RescaleSlope;
    return {GetStoredWindowCenter(params.WindowCenter, FIsobrData.RescaleIntercept, slope),
            GetStoredWindowWidth(params.WindowWidth, slope), FLut,
            HasPalette() ? GetPaletteOfType(params.Palette) : TRGBPalette()};
}

// What a picture is drawn from, kept alive and unchanged until it is drawn.
class TIsobr::TDrawing {
public:
    TDrawing(TIsobr &image, const TImagingParams &params) : FReference(image)
    {
        std::unique_lock lock(image.FLock);
        Mapping = image.DisplayMapping(params);
        // FLock is released before waiting for the bits, so this thread does not hold one lock
        // while it waits for the other.
        lock.unlock();
        FBits = std::shared_lock(image.FBitsLock);
        // Read only under FBitsLock, since the buffer could be replaced before that.
        Source = {image.BitsPtr(), image.PixelFormat(), image.Width(), image.Height()};
        if (image.FDicomOverlay && image.FDicomOverlay->Buffer())
            Overlay = image.FDicomOverlay.get();
    }

    TPixelSource Source; // without bits when the image has no pixels
    TDisplayMapping Mapping;
    const ThxDicomOverlay *Overlay = nullptr;

private:
    // Members are destroyed in reverse order, so the lock is released before the reference. The
    // other way round the image could be gone while its mutex is still held.
    TImgRef FReference;
    std::shared_lock<std::shared_mutex> FBits;
};

void TIsobr::DrawIsobrToBuf8(const TPixelTarget &target, const TImagingParams &params)
{
    const TDrawing drawing(*this, params);
    if (drawing.Source.Bits)
        BiCubicWinToBuf8(drawing.Source, drawing.Mapping, params.ImageSourceRect, target,
                         RectFToRect(params.ImageDestRect));
}

// The shared path for 24 and 32 bits, with the renderers chosen at compile time. The overlay comes
// second because it lies on top of the picture.
template <auto DrawImage, auto DrawOverlay>
void TIsobr::DrawInColor(const TPixelTarget &target, const TImagingParams &params,
                         const TOverlayViewParams *overlay)
{
    TDrawing drawing(*this, params);
    if (!drawing.Source.Bits)
        return;
    // The colour renderers get the width without its sign, whereas DrawIsobrToBuf8 passes it on
    // unchanged.
    drawing.Mapping.WindowWidth = RoundTo(std::abs(double{1} * drawing.Mapping.WindowWidth));
    TImageThreadCalculator &calculator = GlobalImageCalculator();
    DrawImage(drawing.Source, drawing.Mapping, params.ImageSourceRect, target,
              RectFToRect(params.ImageDestRect), calculator);
    if (overlay && drawing.Overlay)
        DrawOverlay(drawing.Overlay->Buffer(), drawing.Overlay->Width(), drawing.Overlay->Height(),
                    overlay->SourceRect, target, RectFToRect(overlay->DestRect), calculator);
}

void TIsobr::DrawIsobrToBuf24(const TPixelTarget &target, const TImagingParams &params,
                              const TOverlayViewParams *overlay)
{
    DrawInColor<BiCubicWinToBuf24, BiCubicOverlayToBuf24>(target, params, overlay);
}

void TIsobr::DrawIsobrToBuf32(const TPixelTarget &target, const TImagingParams &params,
                              const TOverlayViewParams *overlay)
{
    DrawInColor<BiCubicWinToBuf32, BiCubicOverlayToBuf32>(target, params, overlay);
}

void TIsobr::StretchDraw(QPainter &painter, const TRectF &rect)
{
    StretchDrawZoom(painter, {0, 0, static_cast<float>(Width()), static_cast<float>(Height())}, rect);
}

// Uses the window and palette type of the image itself, and no overlay.
void TIsobr::StretchDrawZoom(QPainter &painter, const TRectF &source, const TRectF &dest)
{
    StretchDrawZoom(painter, {WindowWidth(), WindowCenter(), TipPalette(), source, dest});
}

void TIsobr::StretchDrawZoom(QPainter &painter, const TImagingParams &params,
                             const TOverlayViewParams *overlay)
{
    const TRect dest = RoundedWithSize(params.ImageDestRect);
    if (Empty() || dest.Empty())
        return;
    if (BitCount() < 8) {
        // Here the window in the parameters and the overlay have no effect.
        painter.drawImage(ToQRect(dest), PlainPicture(), ToQRect(RoundedWithSize(params.ImageSourceRect)));
        return;
    }
    QImage picture(dest.Width(), dest.Height(), QImage::Format_RGB32);
    if (picture.isNull())
        throw std::bad_alloc();
    // A new QImage has undefined contents, and the image need not cover all of it.
    picture.fill(0);

    const float left = params.ImageDestRect.Left, top = params.ImageDestRect.Top;
    TImagingParams moved = params;
    // The temporary picture begins at 0, 0, so the target moves there by its unrounded corner:
    // 100.4 to 150.4 becomes 0 to 50, which is then painted at 100. The overlay moves by the same
    // amount and keeps its place on the image.
    moved.ImageDestRect = Moved(params.ImageDestRect, -left, -top);
    TOverlayViewParams movedOverlay;
    if (overlay)
        movedOverlay = {overlay->SourceRect, Moved(overlay->DestRect, -left, -top)};
    DrawIsobrToBuf32({picture.bits(), picture.bytesPerLine(), picture.width(), picture.height()}, moved,
                     overlay ? &movedOverlay : nullptr);
    painter.drawImage(QPoint(dest.Left, dest.Top), picture);
}

// Converts the pixels one to one, without scaling. An image without bits, or one of 16-bit grey
// that needs a window, gives a null picture.
QImage TIsobr::PlainPicture()
{
    const TImgRef reference(*this);
    const std::shared_lock bitsLock(FBitsLock);
    if (FDIB.Bits.Empty() || IsGrey16())
        return {};
    QImage picture(Width(), Height(), QImage::Format_RGB32);
    if (picture.isNull())
        throw std::bad_alloc();
    const int bytes = FDIB.BitCount / 8;
    for (int y = 0; y < Height(); ++y) {
        const std::uint8_t *row = GetLines(0, y);
        QRgb *pixel = reinterpret_cast<QRgb *>(picture.scanLine(y));
        for (int x = 0; x < Width(); ++x) {
            if (FDIB.BitCount >= 24) {
                // The bytes lie in the order blue, green, red.
                pixel[x] = qRgb(row[x * bytes + 2], row[x * bytes + 1], row[x * bytes]);
                continue;
            }
            // Grey was turned away above, so 16 bits are a colour word here.
            if (FDIB.BitCount == 16) {
                pixel[x] = ColorOfWord(row + x * bytes);
                continue;
            }
            const auto index = static_cast<std::size_t>(PixelIndex(row, x, FDIB.BitCount));
            // An index beyond the colour table gets the default colour instead of reading past its
            // end.
            const TRGBQuad color = index < FDIB.Colors.size() ? FDIB.Colors[index] : TRGBQuad();
            pixel[x] = qRgb(color.Red, color.Green, color.Blue);
        }
    }
    return picture;
}

// A null picture from PlainPicture draws nothing.
void TIsobr::DrawIsobr(QPainter &painter, int x, int y)
{
    painter.drawImage(QPoint(x, y), PlainPicture());
}

// The rectangle has the overlay's own size at its own location, and is a default one when there is
// no overlay.
TRect TIsobr::GetOverlayRect() const
{
    const std::scoped_lock lock(FLock);
    if (!FDicomOverlay)
        return {};
    const int left = FDicomOverlay->LocationX(), top = FDicomOverlay->LocationY();
    return {left, top, left + FDicomOverlay->Width(), top + FDicomOverlay->Height()};
}
