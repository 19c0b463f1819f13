#include "measure/overlays/bitmap_overlay.h"

#include <QPainter>

#include <cmath>

TkivBitmapOverlay::TkivBitmapOverlay(const IIsobr &image, TIsobr &shown, QPointF center,
                                     const TOverlayFrame &view)
    : FIsobr(image),
      FBitmap(shown.Width(), shown.Height(), QImage::Format_ARGB32),
      FScale(std::sqrt(shown.ScaleX() * shown.ScaleY())),
      FCenter(view.ToImage(center))
{
    FBitmap.fill(Qt::white);
    QPainter canvas(&FBitmap);
    shown.DrawIsobr(canvas, 0, 0);
    canvas.end();
    constexpr int darkest = 127;
    for (int y = 0; y < FBitmap.height(); ++y) {
        auto *pixels = reinterpret_cast<QRgb *>(FBitmap.scanLine(y));
        for (int x = 0; x < FBitmap.width(); ++x)
            if (qRed(pixels[x]) > darkest || qGreen(pixels[x]) > darkest || qBlue(pixels[x]) > darkest)
                pixels[x] = 0;
    }
}

QPolygonF TkivBitmapOverlay::Corners(const TOverlayFrame &view) const
{
    const double scale = FScale * view.Zoom / std::sqrt(FIsobr->ScaleX() * FIsobr->ScaleY());
    const double x = FBitmap.width() * scale / 2, y = FBitmap.height() * scale / 2;
    const double c = std::cos(FAngle), s = std::sin(FAngle);
    const QPointF center = view.ToCanvas(FCenter);
    QPolygonF corners;
    for (const QPointF corner : {QPointF(-x, -y), QPointF(x, -y), QPointF(x, y), QPointF(-x, y)})
        corners << center + QPointF(corner.x() * c - corner.y() * s, corner.x() * s + corner.y() * c);
    return corners;
}

void TkivBitmapOverlay::Draw(QPainter &canvas, const TOverlayFrame &view) const
{
    const double width = FBitmap.width(), height = FBitmap.height();
    QTransform place;
    if (!QTransform::quadToQuad(QPolygonF({{0, 0}, {width, 0}, {width, height}, {0, height}}), Corners(view),
                                place))
        return;
    canvas.save();
    canvas.setRenderHint(QPainter::SmoothPixmapTransform);
    canvas.setTransform(place, true);
    canvas.drawImage(0, 0, FBitmap);
    canvas.restore();
}

void TkivBitmapOverlay::Turn(QPointF from, QPointF to, const TOverlayFrame &view)
{
    const QPointF center = view.ToCanvas(FCenter), a = from - center, b = to - center;
    FAngle += std::atan2(b.y(), b.x()) - std::atan2(a.y(), a.x());
}
