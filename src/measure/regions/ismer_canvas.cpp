/*
 * Maps stored note points onto the view or the paper and draws outlines and texts there. Place
 * gets its factors from Scale, and DrawTextAbove and DrawTextAtEnd both end in DrawText, which
 * corrects the position before it draws. A print setting changes scale and style alike. The rest
 * carries stored points through a change of the picture and through the record stream.
 */
#include "measure/regions/ismer_canvas.h"

#include "platform/canvas.h"
#include "platform/files/record_fields.h"
#include "platform/rounding.h"

#include <QPainter>

#include <algorithm>
#include <cmath>
#include <stdexcept>

// The width is read once, as DrawPath later replaces the painter's pen; a width of 0 counts as 1.
TIsmerCanvas::TIsmerCanvas(QPainter &canvas, const TImageCanvasPos &pos, double zoom,
                           const TIsmerPrint &print)
    : FCanvas(canvas),
      FPos(pos),
      FZoom(zoom),
      FPrint(print),
      FPenWidth(std::max(RoundTo(canvas.pen().widthF()), 1))
{
}

QSizeF TIsmerCanvas::Scale(double storedZoom) const
{
    const double scale = FZoom / storedZoom;
    return FPrint ? QSizeF(scale * FPrint->Mxprn, scale * FPrint->Myprn) : QSizeF(scale, scale);
}

QPointF TIsmerCanvas::Place(QPointF stored, double storedZoom) const
{
    // Pixel 100 stored at zoom 2 is 200; with source 10, destination 5 and view zoom 3 it lands at
    // 1.5 * (200 - 20) + 5 = 275.
    const QSizeF scale = Scale(storedZoom);
    return {scale.width() * (stored.x() - storedZoom * FPos.ImageSourcePos.X) + FPos.ImageDestPos.X,
            scale.height() * (stored.y() - storedZoom * FPos.ImageSourcePos.Y) + FPos.ImageDestPos.Y};
}

QPoint TIsmerCanvas::Place(TPoint stored, double storedZoom) const
{
    const QPointF place = Place(QPointF(stored.X, stored.Y), storedZoom);
    return {RoundTo(place.x()), RoundTo(place.y())};
}

void TIsmerCanvas::DrawPath(const QPainterPath &path, const QColor &color) const
{
    FCanvas.setBrush(Qt::NoBrush);
    if (FPrint) {
        // Black goes first and three times as wide, so that one pen width of it shows on either
        // side of the white.
        FCanvas.setPen(QPen(Qt::black, 3 * FPenWidth));
        FCanvas.drawPath(path);
    }
    FCanvas.setPen(QPen(FPrint ? QColor(Qt::white) : color, FPenWidth));
    FCanvas.drawPath(path);
}

void TIsmerCanvas::DrawText(QPointF topLeft, const QString &text) const
{
    const QFontMetrics metrics = FCanvas.fontMetrics();
    const QSizeF size(metrics.horizontalAdvance(text), metrics.height());
    topLeft = WholeIn(VisibleRect(FCanvas), {topLeft, size}, FPenWidth, FPenWidth);
    if (FPrint)
        DrawOutlinedText(FCanvas, topLeft.x(), topLeft.y(), FPenWidth, text);
    else
        DrawTextBox(FCanvas, topLeft.x(), topLeft.y(), text);
}

void TIsmerCanvas::DrawTextAbove(QPointF bottomLeft, const QString &text) const
{
    DrawText(bottomLeft - QPointF(0, FCanvas.fontMetrics().height()), text);
}

void TIsmerCanvas::DrawTextAtEnd(QPoint end1, QPoint end2, const QString &text) const
{
    if (end1.x() > end2.x())
        std::swap(end1, end2);
    if (end2.y() <= end1.y())
        DrawTextAbove(end2, text);
    else
        DrawText(end2, text);
}

TStoredMove::TStoredMove(const TPixelMapping &mapping, double &storedZoom) : FMapping(mapping)
{
    constexpr double fine = 16;
    // Zoom 1.5 gives the factor ceil(16 / 1.5) = 11 and the caller's zoom becomes 16.5. The next
    // conversion then has the factor 1, so the numbers don't keep growing.
    if (storedZoom != std::trunc(storedZoom))
        FFiner = std::ceil(fine / storedZoom);
    storedZoom *= FFiner;
    // The offset is in image pixels and needs the new zoom, so this follows the change of
    // storedZoom.
    FOffsetX = RoundEven(mapping.Offset.X * storedZoom);
    FOffsetY = RoundEven(mapping.Offset.Y * storedZoom);
}

TPoint TStoredMove::operator()(TPoint point) const
{
    const double x = point.X * FFiner, y = point.Y * FFiner;
    return {TruncTo(FMapping.XX * x + FMapping.XY * y + FOffsetX),
            TruncTo(FMapping.YX * x + FMapping.YY * y + FOffsetY)};
}

TPoint ReadStoredPoint(TByteStream &stream)
{
    const auto x = ReadValue<std::int32_t>(stream), y = ReadValue<std::int32_t>(stream);
    return {x, y};
}

void WriteStoredPoint(TByteStream &stream, TPoint point)
{
    WriteValue<std::int32_t>(stream, point.X);
    WriteValue<std::int32_t>(stream, point.Y);
}

double ReadStoredZoom(TByteStream &stream)
{
    const auto zoom = ReadValue<double>(stream);
    // Scale divides by this zoom. NaN passes the comparison with 0, hence the test for finite
    // values.
    if (!std::isfinite(zoom) || zoom <= 0)
        throw std::runtime_error("Неизвестный формат измерений изображения.");
    return zoom;
}
