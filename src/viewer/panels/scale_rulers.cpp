/*
 * Measures the visible stretch of an image along two edges of the area and draws it as rulers with
 * ticks and a length. Spans are kept in canvas pixels, and the units per pixel come in only for
 * choosing ticks and writing the label. Both rulers are drawn in two passes, a black and a white
 * one, and the labels follow once.
 */
#include "viewer/panels/scale_rulers.h"

#include "image_model/image/image_routines.h"
#include "platform/canvas.h"
#include "platform/rounding.h"
#include "platform/text/locale_text.h"

#include <QFontMetrics>
#include <QPainter>

#include <algorithm>
#include <cmath>

namespace {

constexpr int ShortTick = 4, LongTick = 6; // in widths of the pen
constexpr int EdgeRoom = 15;               // in which the ruler across lies

struct TSpan {
    double From, To;
    double Length() const { return To - From; }
};

// The part of the image's extent that a ruler measures.
TSpan RulerSpan(double imageFrom, double imageTo, double limitFrom, double limitTo, double edge)
{
    const double margin = (imageTo - imageFrom) / 50;
    // The edge keeps this ruler clear of the other one. An image from 0 to 500 with limits 0 to
    // 1000 and an edge at 480 has a margin of 10 and gives 10 to 480. The length can come out
    // negative, and then the caller skips the ruler.
    return {std::max(imageFrom, limitFrom) + margin, std::min(std::min(imageTo, limitTo) - margin, edge)};
}

// Calls drawTick(distance, size) along a ruler, in canvas pixels from its start.
template <class TDrawTick>
void ForEachTick(const TSpan &span, double units, const TDrawTick &drawTick)
{
    const int length = RoundTo(span.Length() * units);
    const TRulerStep step = CalcRulerStep(length);
    // Counts in whole units, so the remainder finds the large steps exactly, and divides by units
    // to get back to pixels. The ends are left to the two calls below: with a unit of 10 and a
    // length of 35 this loop draws 10, 20 and 30.
    for (std::int64_t d = step.Unit; d < length; d += step.Unit)
        drawTick(static_cast<double>(d) / units, d % step.Large == 0 ? LongTick : ShortTick);
    drawTick(0, LongTick);
    drawTick(span.Length(), LongTick);
}

void DrawLine(QPainter &canvas, double x1, double y1, double x2, double y2)
{
    canvas.drawLine(RoundTo(x1), RoundTo(y1), RoundTo(x2), RoundTo(y2));
}

QString LengthText(const TSpan &span, double units)
{
    return FloatToStrShort(std::round(span.Length() * units), 0);
}

} // namespace

void DrawScaleRulers(QPainter &canvas, const TRectF &area, const TRectF &image, const TRectF &limits,
                     double unitsX, double unitsY, TDrawText drawText)
{
    // A pen of width 0 counts as 1, or ticks and distances would shrink to nothing.
    const int pen = std::max(canvas.pen().width(), 1);
    const double right = area.Right - pen, bottom = area.Bottom - pen;
    const TSpan x = RulerSpan(image.Left, image.Right, limits.Left, limits.Right, right - EdgeRoom * pen);
    const TSpan y = RulerSpan(image.Top, image.Bottom, limits.Top, limits.Bottom, bottom - EdgeRoom * pen);

    // In white, with a black copy beside and below it.
    for (const int shift : {0, -pen}) {
        // Black has to come first, so that white lies on top where the two copies meet.
        canvas.setPen(QPen(shift == 0 ? Qt::black : Qt::white, pen));
        const double axisX = right + shift, axisY = bottom + shift;
        if (y.Length() > 0) {
            DrawLine(canvas, axisX, y.From + shift, axisX, y.To + shift);
            ForEachTick(y, unitsY, [&](double distance, int size) {
                // Distances on this ruler run upwards from its lower end.
                const double tickY = y.To - distance + shift;
                DrawLine(canvas, axisX, tickY, axisX - size * pen, tickY);
            });
        }
        if (x.Length() > 0) {
            DrawLine(canvas, x.From + shift, axisY, x.To + shift, axisY);
            ForEachTick(x, unitsX, [&](double distance, int size) {
                const double tickX = x.From + distance + shift;
                DrawLine(canvas, tickX, axisY, tickX, axisY - size * pen);
            });
        }
    }

    const QFontMetrics metrics = canvas.fontMetrics();
    if (y.Length() > 0) {
        const QString text = LengthText(y, unitsY);
        // The white copy's long ticks reach 7 pen widths in from the right, one for the shift and
        // six for the tick, so 11 leaves a gap of 4 beside the text.
        drawText(canvas, right - metrics.horizontalAdvance(text) - 11 * pen, y.From, pen, text);
    }
    if (x.Length() > 0) {
        const QString text = LengthText(x, unitsX);
        const int width = metrics.horizontalAdvance(text);
        // RulerTextBottom equals that same reach of 7 pen widths, which puts the text just above
        // the long ticks.
        drawText(canvas, x.To - width - 2 * pen, bottom - metrics.height() - RulerTextBottom * pen, pen,
                 text);
    }
}
