#pragma once

#include "platform/geometry2d.h"

class QPainter;

// A ruler along the bottom and one along the right edge of the area, as long as the
// image shown there and labelled with that length. They keep within the limits that
// texts leave free. unitsX and unitsY are lengths per canvas pixel. All sizes follow the
// width of the canvas's pen.
void DrawScaleRulers(QPainter &canvas, const TRectF &area, const TRectF &image, const TRectF &limits,
                     double unitsX, double unitsY, bool onPaper = false);
