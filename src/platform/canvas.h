#pragma once

#include <QColor>
#include <QFont>
#include <QRect>

class QPainter;

// What the views, measurements and printed sheets ask of a canvas and QPainter
// does otherwise.

// The largest font whose letters, ascent and descent together, are no higher.
QFont FontByCellHeight(const QString &family, int height);

// A line of text at its top-left corner.
void DrawTextAt(QPainter &canvas, double x, double y, const QString &text);
// On the colour of a hint.
void DrawTextBox(QPainter &canvas, double x, double y, const QString &text);
inline const QColor InfoBackground(255, 255, 225);
// In white, with a black copy beside and below it: legible on any picture.
void DrawShadowedText(QPainter &canvas, double x, double y, int shadow, const QString &text);
// With black on all sides: legible on white ground, too.
void DrawOutlinedText(QPainter &canvas, double x, double y, int outline, const QString &text);

// The part of the canvas that can be seen.
QRectF VisibleRect(const QPainter &canvas);
// Where a text lies whole, clear of frames and rulers: cut off, a number would read as another one.
// What is further than that from the visible part stays where it is. A free text marks a place: it
// may cover the rulers, and moves only when an edge would cut it off.
QPointF WholeIn(const QRectF &visible, const QRectF &text, double penWidth, double distance,
                bool besideRulers = true);
// The same for a text that the mouse drags: wherever that goes, it finds the text again.
QPointF DragWithin(const QRectF &visible, const QRectF &text, QPointF from, QPointF to, bool besideRulers);

// Lies inside the rectangle.
void DrawThickFrameRect(QPainter &canvas, const QRect &rect, int width, const QColor &color);
