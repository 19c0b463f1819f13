#pragma once

#include "measure/measuring_tools/measuring_tool.h"

#include <QPolygonF>

#include <span>

// The view or the printed sheet that a tool is drawn on. Tools give it image pixels. On
// sheets without colours each line is a black and a white one side by side: it shows on
// dark and on light tissue.
class TToolCanvas {
public:
    TToolCanvas(QPainter &canvas, const TImageViewArea &area, bool active);
    TToolCanvas(QPainter &canvas, const TImageViewArea &area, const TMeasuringPrint &print, bool active);

    QPainter &Painter() const { return FCanvas; }
    const TImageViewArea &Area() const { return FArea; }
    bool Printing() const { return FPrint; }
    bool Monochrome() const { return FPrint && !FPrint->ColorPrint; }
    double PenWidth() const { return FPenWidth; }
    double FontHeight() const { return FFontHeight; }
    double Scale() const { return FPrint ? FPrint->Mxprn : 1; } // of a screen pixel
    QColor PenColor() const { return FPenColor; }
    double MarkRadius = 3;

    QPointF Place(TPointF imagePoint) const;
    void Line(TPointF a, TPointF b) const { CanvasLine(Place(a), Place(b)); }
    void DottedLine(TPointF a, TPointF b) const;
    void Polyline(std::span<const TPointF> points, bool closed) const;
    void Mark(TPointF point) const;
    void SquareMark(TPointF point) const;

    // The same with places on the canvas.
    void CanvasLine(QPointF a, QPointF b) const;
    void CanvasPolyline(const QPolygonF &points) const;

private:
    TToolCanvas(QPainter &canvas, const TImageViewArea &area, const TMeasuringPrint *print, double penWidth,
                bool active);
    void SetPens() const;

    QPainter &FCanvas;
    const TImageViewArea &FArea;
    const TMeasuringPrint *FPrint;
    double FPenWidth, FFontHeight;
    QColor FPenColor;
};
