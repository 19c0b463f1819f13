/*
 * Puts the strokes of overlays on the screen or on paper. Callers give canvas pixels of the view;
 * Place maps them once, while pen widths, marks and arrow heads are sized in paper units. Each
 * stroke sets the painter's pen itself, so nothing may rely on the pen that an earlier one left.
 */
#include "measure/overlays/overlay_canvas.h"

#include <QPainter>

#include <algorithm>
#include <cmath>

namespace {

constexpr double MarkRadius = 3; // pen widths

} // namespace

QPointF TOverlayCanvas::Place(QPointF viewPoint) const
{
    return {FPrint.Offset.x() + FPrint.Mxprn * viewPoint.x(),
            FPrint.Offset.y() + FPrint.Myprn * viewPoint.y()};
}

void TOverlayCanvas::Polyline(const QPolygonF &points) const
{
    // Order matters: white over a black line three times as wide leaves one pen width of black on
    // either side.
    if (!FPrint.ColorPrint) {
        FCanvas.setPen(QPen(Qt::black, 3 * FPrint.PenWidth));
        FCanvas.drawPolyline(points);
    }
    FCanvas.setPen(QPen(FPrint.ColorPrint ? Qt::red : Qt::white, FPrint.PenWidth));
    FCanvas.drawPolyline(points);
}

void TOverlayCanvas::Line(QPointF a, QPointF b) const
{
    Polyline({Place(a), Place(b)});
}

void TOverlayCanvas::Outline(QPolygonF points) const
{
    for (QPointF &point : points)
        point = Place(point);
    // An empty outline has no first point to close with.
    if (!points.isEmpty())
        points << points.first();
    Polyline(points);
}

void TOverlayCanvas::DottedLine(QPointF a, QPointF b) const
{
    const QPointF from = Place(a), to = Place(b);
    if (FPrint.ColorPrint) {
        // A pen of 5 gives 2; a pen of 1 would round to 0 and is kept at 1.
        QPen pen(Qt::red, std::max(std::round(0.4 * FPrint.PenWidth), 1.0));
        pen.setDashPattern({3, 3});
        FCanvas.setPen(pen);
        FCanvas.drawLine(from, to);
        return;
    }
    // Without colours the line is solid, and its half width tells it from Line.
    const double width = std::max(std::round(FPrint.PenWidth / 2), 1.0);
    FCanvas.setPen(QPen(Qt::black, 3 * width));
    FCanvas.drawLine(from, to);
    FCanvas.setPen(QPen(Qt::white, width));
    FCanvas.drawLine(from, to);
}

void TOverlayCanvas::SetMarkColors() const
{
    FCanvas.setPen(QPen(FPrint.ColorPrint ? Qt::red : Qt::black, FPrint.PenWidth));
    FCanvas.setBrush(FPrint.ColorPrint ? Qt::yellow : Qt::white);
}

void TOverlayCanvas::Mark(QPointF point) const
{
    // Not scaled by Mxprn and Myprn, so the mark stays round where these differ.
    const double radius = MarkRadius * FPrint.PenWidth;
    SetMarkColors();
    FCanvas.drawEllipse(Place(point), radius, radius);
}

void TOverlayCanvas::Arrow(QPointF tip, QPointF tail) const
{
    // The head needs places on the paper, but Line and Mark do their own mapping and get the
    // view's points.
    const QPolygonF head = ArrowHead(Place(tip), Place(tail), FPrint.PenWidth);
    Line(tip, tail);
    SetMarkColors();
    FCanvas.drawPolygon(head);
    Mark(tail);
}

// Starts one pen width behind the tip. With the tip at (0,0), the tail at (100,0) and pen 1 the
// corners are (1,0), about (11.3,3.8), (10,0) and (11.3,-3.8).
QPolygonF ArrowHead(QPointF tip, QPointF tail, double penWidth)
{
    constexpr double halfAngle = 20 * M_PI / 180, side = 11, notch = 9;
    const double direction = std::atan2(tail.y() - tip.y(), tail.x() - tip.x());
    const auto from = [&](QPointF start, double angle, double length) {
        return start + length * penWidth * QPointF(std::cos(angle), std::sin(angle));
    };
    const QPointF base = from(tip, direction, 1);
    return {base, from(base, direction + halfAngle, side), from(base, direction, notch),
            from(base, direction - halfAngle, side)};
}
