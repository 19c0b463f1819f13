/*
 * Draws texts and frames on a QPainter and works out where a text can stand without being cut off.
 * The drawing functions build on DrawTextAt, which takes the top-left corner; the boxed, shadowed
 * and outlined ones leave their own pen colour set on the canvas. WholeIn and DragWithin draw
 * nothing and only return a corner, in the coordinates of the rectangles they are given.
 */
#include "platform/canvas.h"

#include "platform/rounding.h"

#include <QFontMetrics>
#include <QPainter>

#include <algorithm>

QFont FontByCellHeight(const QString &family, int height)
{
    QFont font(family);
    int size = std::max(height, 1);
    font.setPixelSize(size);
    while (size > 1) {
        const int cell = QFontMetrics(font).height();
        if (cell <= height)
            break;
        // Scales by the measured excess: for a height of 20 and a cell of 25, size 20 becomes 16.
        // The upper bound of size - 1 makes each round smaller, so the loop ends even when the
        // quotient rounds back to the same size. At size 1 it stops, whatever the cell.
        size = std::clamp(MulDiv(size, height, cell), 1, size - 1);
        font.setPixelSize(size);
    }
    return font;
}

void DrawTextAt(QPainter &canvas, double x, double y, const QString &text)
{
    // QPainter places text by its baseline, which lies the ascent below the top.
    canvas.drawText(RoundTo(x), RoundTo(y) + canvas.fontMetrics().ascent(), text);
}

void DrawTextBox(QPainter &canvas, double x, double y, const QString &text)
{
    const QFontMetrics metrics = canvas.fontMetrics();
    canvas.fillRect(RoundTo(x), RoundTo(y), metrics.horizontalAdvance(text), metrics.height(),
                    InfoBackground);
    canvas.setPen(Qt::black);
    DrawTextAt(canvas, x, y, text);
}

void DrawShadowedText(QPainter &canvas, double x, double y, int shadow, const QString &text)
{
    canvas.setPen(Qt::black);
    DrawTextAt(canvas, x + shadow, y + shadow, text);
    canvas.setPen(Qt::white);
    DrawTextAt(canvas, x, y, text);
}

void DrawOutlinedText(QPainter &canvas, double x, double y, int outline, const QString &text)
{
    // A wider one would fill small letters: a 3 would look like an 8.
    outline = std::clamp(canvas.fontMetrics().horizontalAdvance('A') / 16, 1, std::max(outline, 1));
    canvas.setPen(Qt::black);
    // The fourth corner, right and below, is the shadow that DrawShadowedText adds before the
    // white text covers the middle.
    for (const QPoint side : {QPoint(-1, -1), {1, -1}, {-1, 1}})
        DrawTextAt(canvas, x + side.x() * outline, y + side.y() * outline, text);
    DrawShadowedText(canvas, x, y, outline, text);
}

QRectF VisibleRect(const QPainter &canvas)
{
    return canvas.hasClipping() ? canvas.clipBoundingRect() : QRectF(canvas.viewport());
}

QPointF WholeIn(const QRectF &visible, const QRectF &text, double penWidth, double distance,
                bool besideRulers)
{
    if (visible.isEmpty() || !visible.intersects(text.adjusted(-distance, -distance, distance, distance)))
        return text.topLeft();
    constexpr int frame = 2;
    const int rulers = besideRulers ? 12 : frame; // at the right and the bottom
    // At their ends stand their lengths in small letters: somewhere at the right, and in the lower corner.
    const double letters =
        besideRulers ? std::min(text.height(), std::min(visible.width(), visible.height()) / 20) : 0;
    // With rulers, pen 1, a view of 1000 x 800 and a text of 100 x 30 at (950, 790), letters is 30
    // and the room ends at 928 and 788. The text reaches into the corner, so its bottom limit
    // falls to 758, and it lands at (828, 728).
    const QRectF room = visible.adjusted(frame * penWidth, frame * penWidth, -rulers * penWidth - 2 * letters,
                                         -rulers * penWidth);
    const bool inCorner = text.right() > room.right() - letters;
    const double bottom = room.bottom() - (inCorner ? letters : 0);
    // The outer max wins when the text is larger than the room: its beginning stays visible and
    // its end is cut.
    return {std::max(std::min(text.x(), room.right() - text.width()), room.left()),
            std::max(std::min(text.y(), bottom - text.height()), room.top())};
}

QPointF DragWithin(const QRectF &visible, const QRectF &text, QPointF from, QPointF to, bool besideRulers)
{
    const auto inside = [&](QPointF mouse) {
        return visible.isEmpty() ? mouse
                                 : QPointF(std::clamp(mouse.x(), visible.left(), visible.right()),
                                           std::clamp(mouse.y(), visible.top(), visible.bottom()));
    };
    // Mouse travel outside the view does not count: with the right edge at 1000, a drag from 990
    // to 1300 moves the text by 10.
    const QPointF delta = inside(to) - inside(from);
    return WholeIn(visible, text.translated(delta), 1, delta.manhattanLength(), besideRulers);
}

void DrawThickFrameRect(QPainter &canvas, const QRect &rect, int width, const QColor &color)
{
    // The parts of a region do not overlap, so a translucent colour is laid on once. If the
    // rectangle is thinner than two widths, nothing is subtracted and all of it is filled.
    const QRegion frame = QRegion(rect) - rect.adjusted(width, width, -width, -width);
    for (const QRect &part : frame)
        canvas.fillRect(part, color);
}
