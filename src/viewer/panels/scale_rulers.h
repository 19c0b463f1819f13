#pragma once

#include "viewer/panels/over_text.h"

class QPainter;

// What the number of the ruler along the bottom leaves free below it, in widths of the pen.
inline constexpr int RulerTextBottom = 7;

// A ruler along the bottom and one along the right edge of the area, as long as the
// image shown there and labelled with that length. They keep within the limits that
// texts leave free. unitsX and unitsY are lengths per canvas pixel. All sizes follow the
// width of the canvas's pen.
void DrawScaleRulers(QPainter &canvas, const TRectF &area, const TRectF &image, const TRectF &limits,
                     double unitsX, double unitsY, TDrawText drawText = DrawShadowedText);
