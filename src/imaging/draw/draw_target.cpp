/*
 * Brings texts and lines onto either a QPainter or a 16-bit bitmap through one interface. Line
 * clips in the base class and passes what is left to the target's private DrawLine, so long lines
 * are cut in one place for all targets. Fonts are held by the painter or the bitmap, not here:
 * measuring and writing use the one set last, so SetFont has to come before both.
 */
#include "imaging/draw/draw_target.h"

#include "imaging/bitmap16.h"
#include "imaging/draw/draw_objects.h"
#include "imaging/geometry/line_geometry.h"
#include "platform/canvas.h"
#include "platform/rounding.h"

#include <QFontMetrics>
#include <QPainter>

#include <algorithm>

void TDrawTarget::Line(TPoint from, TPoint to, const QPen &pen)
{
    // Walking along a dashed line from far away would take for ever.
    const int margin = 2 + pen.width();
    // The ends are moved in place, and false means that no part is visible. The margin puts the
    // cut outside the picture: a pen 3 wide is cut 5 pixels beyond the edge.
    if (ClipLineToRect(from.X, from.Y, to.X, to.Y, {-margin, -margin, Width + margin, Height + margin}))
        DrawLine(from, to, pen);
}

TPainterTarget::TPainterTarget(QPainter &canvas, int width, int height, TDrawTargetKind kind)
    : TDrawTarget(kind, width, height), FCanvas(canvas)
{
    FCanvas.setBrush(Qt::NoBrush);
    // DrawLine's shift by half a pixel depends on the same condition, so the two must change
    // together.
    FCanvas.setRenderHint(QPainter::Antialiasing, kind == dtBitmap32);
}

void TPainterTarget::SetFont(const QFont &font)
{
    FCanvas.setFont(font);
}

int TPainterTarget::TextWidth(const QString &text) const
{
    return FCanvas.fontMetrics().horizontalAdvance(text);
}

int TPainterTarget::TextHeight() const
{
    return FCanvas.fontMetrics().height();
}

void TPainterTarget::Text(int x, int y, const QString &text, const QColor &color)
{
    FCanvas.setPen(color);
    DrawTextAt(FCanvas, x, y, text);
}

void TPainterTarget::DrawLine(TPoint from, TPoint to, const QPen &pen)
{
    FCanvas.setPen(pen);
    // Smooth lines lie between the pixels unless they are moved onto them.
    const QPointF center = Kind == dtBitmap32 ? QPointF(0.5, 0.5) : QPointF();
    FCanvas.drawLine(ToQPoint(from) + center, ToQPoint(to) + center);
}

TBitmap16Target::TBitmap16Target(TDicomBitmap16 &bitmap)
    : TDrawTarget(dtBitmap16, bitmap.Width(), bitmap.Height()), FBitmap(bitmap)
{
}

void TBitmap16Target::SetFont(const QFont &font)
{
    FBitmap.SetFont(font);
}

int TBitmap16Target::TextWidth(const QString &text) const
{
    return FBitmap.TextWidth(text);
}

int TBitmap16Target::TextHeight() const
{
    return FBitmap.TextHeight({});
}

// The colour is dropped, so a second copy as a shadow would only thicken the letters; callers look
// at Kind before they write one.
void TBitmap16Target::Text(int x, int y, const QString &text, const QColor &)
{
    FBitmap.TextOut(x, y, text);
}

void TBitmap16Target::DrawLine(TPoint from, TPoint to, const QPen &)
{
    FBitmap.LineS(from.X, from.Y, to.X, to.Y, 0, true);
}

QFont OverlayFontOfSize(const TOverlayFont &font, int points)
{
    QFont result;
    if (!font.Family.isEmpty())
        result.setFamily(font.Family);
    // 12 points become 16 pixels. The lower bound is there because Qt does not accept a pixel size
    // of 0.
    result.setPixelSize(std::max(1, RoundTo(points * 96 / 72.0)));
    return result;
}

void StretchDrawBitmapDIB(QPainter &canvas, const TRect &rect, const QImage &bitmap)
{
    canvas.setRenderHint(QPainter::SmoothPixmapTransform, false);
    canvas.drawImage(ToQRect(rect), bitmap);
}
