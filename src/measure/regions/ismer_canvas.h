#pragma once

#include "image_model/geometry/view_area.h"
#include "measure/measuring_tools/pixel_mapping.h"

#include <QColor>
#include <QPainterPath>

#include <optional>

class QPainter;
class TByteStream;

// From canvas pixels of the view to the paper.
struct TIsmerPrint {
    double Mxprn = 1, Myprn = 1;
    double ScaleX = 1, ScaleY = 1; // the size of crosses and arrows
};

// The view or the printed sheet that the lines, angles, labels and regions of an image are
// drawn on. They keep image pixels times the zoom at which they were drawn, in whole numbers.
class TIsmerCanvas {
public:
    TIsmerCanvas(QPainter &canvas, const TImageCanvasPos &pos, double zoom)
        : FCanvas(canvas), FPos(pos), FZoom(zoom)
    {
    }
    // The pen's width is that of all lines.
    TIsmerCanvas(QPainter &canvas, const TImageCanvasPos &pos, double zoom, const TIsmerPrint &print);

    QPainter &Painter() const { return FCanvas; }
    bool Printing() const { return FPrint.has_value(); }
    QPointF Place(QPointF stored, double storedZoom) const;
    QPoint Place(TPoint stored, double storedZoom) const;
    QSizeF Scale(double storedZoom) const; // canvas pixels of a stored one

    // On paper in white between black edges, whatever the colour.
    void DrawPath(const QPainterPath &path, const QColor &color) const;
    void DrawText(QPointF topLeft, const QString &text) const;
    void DrawTextAbove(QPointF bottomLeft, const QString &text) const;
    // At the end further to the right: over it, when that is the upper one.
    void DrawTextAtEnd(QPoint end1, QPoint end2, const QString &text) const;

    double CrossWidth() const { return FPrint ? 0.4 * FPrint->ScaleX * FPrint->Mxprn : 3; } // half of it
    double CrossHeight() const { return FPrint ? 0.4 * FPrint->ScaleY * FPrint->Myprn : 3; }
    double ArrowLength() const { return FPrint ? 1.5 * FPrint->ScaleX * FPrint->Mxprn : 10; }

private:
    QPainter &FCanvas;
    const TImageCanvasPos FPos;
    const double FZoom;
    std::optional<TIsmerPrint> FPrint;
    int FPenWidth = 1;
};

// Moves stored points with the pixels of their image. Points of a fractional zoom have no exact
// place on the turned picture; they get a finer zoom.
class TStoredMove {
public:
    TStoredMove(const TPixelMapping &mapping, double &storedZoom);
    TPoint operator()(TPoint point) const;

private:
    const TPixelMapping FMapping;
    double FFiner = 1, FOffsetX, FOffsetY;
};

TPoint ReadStoredPoint(TByteStream &stream);
void WriteStoredPoint(TByteStream &stream, TPoint point);
double ReadStoredZoom(TByteStream &stream); // raises unless it is one
