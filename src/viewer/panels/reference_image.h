#pragma once

#include "image_model/geometry/plane_geometry.h"

class QPainter;

// Where the image that a view's image refers to, such as the scout of a slice, lies in
// the view: small, in the lower left corner.
TRectF CalcRefImageRect(const TRectF &area, int refWidth, int refHeight);

// The line where the view's image cuts the reference image, whose pixels it is given in.
void DrawRefLine(QPainter &canvas, const TRectF &refRect, const ThxLine2D &line, double scale);
// In black and white, as wide as the canvas's pen.
void PrintRefLine(QPainter &canvas, const TRectF &refRect, const ThxLine2D &line, double scale);
