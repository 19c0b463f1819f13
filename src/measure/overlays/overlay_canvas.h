#pragma once

#include "measure/overlays/overlay_frame.h"

#include <QPolygonF>

class QPainter;

// From canvas pixels of the view to the paper.
struct TOverlayPrint {
    QPointF Offset;
    double Mxprn = 1, Myprn = 1, PenWidth = 1;
    bool ColorPrint = true;
};

// The view or the printed sheet that overlays are drawn on; places are canvas pixels of the view.
// On sheets without colours each line is white between black edges.
class TOverlayCanvas {
public:
    TOverlayCanvas(QPainter &canvas, const TOverlayFrame &view, const TOverlayPrint &print = {})
        : FCanvas(canvas), FView(view), FPrint(print)
    {
    }

    QPainter &Painter() const { return FCanvas; }
    const TOverlayFrame &View() const { return FView; }
    const TOverlayPrint &Print() const { return FPrint; }
    QPointF Place(QPointF viewPoint) const;

    void Line(QPointF a, QPointF b) const;
    void DottedLine(QPointF a, QPointF b) const;
    void Outline(QPolygonF points) const; // closed
    void Mark(QPointF point) const;
    void Arrow(QPointF tip, QPointF tail) const;

private:
    void Polyline(const QPolygonF &points) const; // places on the paper
    void SetMarkColors() const;

    QPainter &FCanvas;
    const TOverlayFrame FView;
    const TOverlayPrint FPrint;
};

// The four corners of an arrow's head.
QPolygonF ArrowHead(QPointF tip, QPointF tail, double penWidth);
