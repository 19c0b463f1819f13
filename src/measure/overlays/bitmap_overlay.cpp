/*
 * Lays a second image over the first as a partly transparent bitmap in matching physical scale.
 * The constructor renders it once; later changes touch only the pose and the centre, not the
 * pixels. Draw and Contains both go through Place, so a hit agrees with what is shown.
 */
#include "measure/overlays/bitmap_overlay.h"

#include "image_model/image/isobr.h"

#include <QPainter>

#include <cmath>

// The pose first moves the middle of the bitmap to the origin, so later turns go around it. A
// width of 200 pixels at a scale of 0.1 then reaches from -10 to 10.
TkivBitmapOverlay::TkivBitmapOverlay(const TIsobr &image, TIsobr &shown, QPointF center,
                                     const TOverlayFrame &view)
    : FIsobr(image),
      FBitmap(shown.Width(), shown.Height(), QImage::Format_ARGB32),
      FPose(QTransform::fromTranslate(-shown.Width() / 2.0, -shown.Height() / 2.0)
            * QTransform::fromScale(shown.ScaleX(), shown.ScaleY())),
      FCenter(view.ToImage(center))
{
    FBitmap.fill(Qt::white);
    QPainter canvas(&FBitmap);
    shown.DrawIsobr(canvas, 0, 0);
    canvas.end();
    constexpr int darkest = 127;
    for (int y = 0; y < FBitmap.height(); ++y) {
        auto *pixels = reinterpret_cast<QRgb *>(FBitmap.scanLine(y));
        // A pixel stays only if none of its channels exceeds 127; a single 128 makes it
        // transparent.
        for (int x = 0; x < FBitmap.width(); ++x)
            if (qRed(pixels[x]) > darkest || qGreen(pixels[x]) > darkest || qBlue(pixels[x]) > darkest)
                pixels[x] = 0;
    }
}

bool TkivBitmapOverlay::HasSize() const
{
    return FIsobr.Calibrated();
}

QTransform TkivBitmapOverlay::Place(const TOverlayFrame &view) const
{
    // A length of 10 in the pose, at 0.1 per image pixel and zoom 2, becomes 200 canvas pixels.
    // The division needs a calibrated image, so both callers ask HasSize first.
    const QPointF center = view.ToCanvas(FCenter);
    return FPose * QTransform::fromScale(view.Zoom / FIsobr.ScaleX(), view.Zoom / FIsobr.ScaleY())
           * QTransform::fromTranslate(center.x(), center.y());
}

void TkivBitmapOverlay::Draw(QPainter &canvas, const TOverlayFrame &view) const
{
    if (!Visible || !HasSize())
        return;
    canvas.save();
    canvas.setRenderHint(QPainter::SmoothPixmapTransform);
    // true adds to the painter's own transformation instead of replacing it.
    canvas.setTransform(Place(view), true);
    canvas.drawImage(0, 0, FBitmap);
    canvas.restore();
}

bool TkivBitmapOverlay::Contains(QPointF pos, const TOverlayFrame &view) const
{
    // Taking the point back into the bitmap makes the test work for turned overlays too.
    // Transparent pixels count as hits.
    return Visible && HasSize() && QRectF(FBitmap.rect()).contains(Place(view).inverted().map(pos));
}

void TkivBitmapOverlay::Turn(QPointF from, QPointF to, const TOverlayFrame &view)
{
    const QPointF center = view.ToCanvas(FCenter);
    // The pose is in physical units, so the angles are measured in them too; pixels that are not
    // square would otherwise distort the turn.
    const auto direction = [&](QPointF pos) {
        return std::atan2((pos.y() - center.y()) * FIsobr.ScaleY(), (pos.x() - center.x()) * FIsobr.ScaleX());
    };
    FPose *= QTransform().rotateRadians(direction(to) - direction(from));
}

void TkivBitmapOverlay::Convert(const TPixelMapping &mapping)
{
    const TPointF center = mapping(MakePointF(FCenter.x(), FCenter.y()));
    FCenter = {center.X, center.Y};
    // The offsets are zero because FCenter has already taken the shift.
    FPose *= QTransform(mapping.XX, mapping.YX, mapping.XY, mapping.YY, 0, 0);
}
