/*
 * Draws one image, scaled and shifted, into the bitmap FBmpView and paints the widget from it.
 * FImageViewArea holds the zoom and the place of the image's top left corner in the widget.
 * Whatever alters the image or this area ends in ImageChanged, which marks the bitmap as stale;
 * the next paint event renders it again.
 */
#include "viewer/tools/vimg_view.h"

#include "platform/rounding.h"

#include <QPainter>
#include <QResizeEvent>

namespace {

constexpr double SmallestZoom = 0.01, LargestZoom = 32;

} // namespace

ThxImageView::ThxImageView(QWidget *parent) : QWidget(parent)
{
    // paintEvent covers the whole widget with the bitmap, so Qt need not erase the background
    // first.
    setAttribute(Qt::WA_OpaquePaintEvent);
}

void ThxImageView::SetImage(const IIsobr &value)
{
    FImage = value;
    FImageViewArea.ZoomMode = zmMax;
    FitImage();
    ImageChanged();
}

void ThxImageView::ImageChanged()
{
    FImageChanged = true;
    update();
}

// Leaves one pixel on each side for the frame. An image of 1000 x 500 in a widget of 502 x 402 has
// 500 x 400 to fill: the zoom is 0.5 and the corner goes to (1, 76).
void ThxImageView::FitImage()
{
    FImageViewArea = {};
    const double areaWidth = width() - 2, areaHeight = height() - 2;
    if (!FImage || areaWidth < 1 || areaHeight < 1)
        return;
    const double zoom = std::min(areaWidth / FImage->Width(), areaHeight / FImage->Height());
    FImageViewArea.Zoom = zoom;
    FImageViewArea.ImageViewPos = {static_cast<float>((areaWidth - FImage->Width() * zoom) / 2 + 1),
                                   static_cast<float>((areaHeight - FImage->Height() * zoom) / 2 + 1)};
}

void ThxImageView::SetZoom(double zoom, QPointF from, QPointF to)
{
    // Clamped before the ratio is taken, so that the shift matches the zoom really used. With the
    // corner at 10, both points at 110 and a ratio of 2, the corner moves to -90.
    zoom = std::clamp(zoom, SmallestZoom, LargestZoom);
    const double ratio = zoom / FImageViewArea.Zoom;
    TPointF &pos = FImageViewArea.ImageViewPos;
    pos = {static_cast<float>(to.x() - (from.x() - pos.X) * ratio),
           static_cast<float>(to.y() - (from.y() - pos.Y) * ratio)};
    FImageViewArea.Zoom = zoom;
    FImageViewArea.ZoomMode = zmPrevSet;
    ImageChanged();
}

void ThxImageView::ZoomChange(int delta, QPointF point)
{
    // A negative delta enlarges: -100 turns 1.0 into 1.25. From 400 on the result is zero or less,
    // and SetZoom raises it to SmallestZoom.
    SetZoom(Zoom() - Zoom() * delta / 400, point, point);
}

void ThxImageView::MoveImage(double dx, double dy)
{
    FImageViewArea.ImageViewPos.X += static_cast<float>(dx);
    FImageViewArea.ImageViewPos.Y += static_cast<float>(dy);
    ImageChanged();
}

void ThxImageView::resizeEvent(QResizeEvent *event)
{
    const QSizeF before = event->oldSize(), after = event->size();
    // A zoom set through SetZoom follows the mean change of both sides, with the centre kept: from
    // 400 x 300 to 800 x 300 it grows 1.5 times. The first resize has no valid old size and fits
    // the image.
    if (FImageViewArea.ZoomMode == zmPrevSet && before.width() > 0 && before.height() > 0)
        SetZoom((after.width() / before.width() + after.height() / before.height()) * Zoom() / 2,
                QRectF({}, before).center(), QRectF({}, after).center());
    else
        FitImage();
    ImageChanged();
}

void ThxImageView::Render()
{
    if (FBmpView.size() != size())
        FBmpView = QImage(size(), QImage::Format_RGB32);
    FBmpView.fill(FImage ? QColor(0x80, 0x80, 0x80) : QColor(Qt::black));
    const auto zoom = static_cast<float>(Zoom());
    const TPointF pos = FImageViewArea.ImageViewPos;
    if (FImage) {
        const TRectF dest =
            Intersect(TRectF{pos.X, pos.Y, pos.X + static_cast<float>(FImage->Width()) * zoom,
                             pos.Y + static_cast<float>(FImage->Height()) * zoom},
                      TRectF{1, 1, static_cast<float>(width() - 1), static_cast<float>(height() - 1)});
        // The visible part carried back into image pixels: with the corner at -90 and a zoom of 2,
        // the left edge 1 is image column 45.5.
        const TRectF source{(dest.Left - pos.X) / zoom, (dest.Top - pos.Y) / zoom,
                            (dest.Right - pos.X) / zoom, (dest.Bottom - pos.Y) / zoom};
        if (!dest.Empty())
            FImage->DrawIsobrToBuf32(
                {FBmpView.bits(), FBmpView.bytesPerLine(), width(), height()},
                {FImage->WindowWidth(), FImage->WindowCenter(), FImage->TipPalette(), source, dest});
    }
    QPainter canvas(&FBmpView);
    canvas.setPen(QColor(0x80, 0, 0));
    canvas.drawRect(rect().adjusted(0, 0, -1, -1));
}

void ThxImageView::paintEvent(QPaintEvent *)
{
    // A repaint without a change, as when the window is uncovered, reuses the finished bitmap.
    if (std::exchange(FImageChanged, false))
        Render();
    QPainter(this).drawImage(0, 0, FBmpView);
}
