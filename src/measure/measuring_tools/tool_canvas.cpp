/*
 * Draws the lines and marks of tools through a QPainter, on the screen or on a printed sheet.
 * Image points pass through Place first, and everything after that works in canvas coordinates.
 * The constructor picks colour and pen width once. Methods that switch to another pen end with
 * SetPens, so the next call finds the usual pen and brush. The painter's earlier pen and brush are
 * not put back, so a caller that needs them saves them itself.
 */
#include "measure/measuring_tools/tool_canvas.h"

#include "image_model/geometry/view_area.h"

#include <QFontMetrics>
#include <QPainter>

#include <algorithm>
#include <cmath>

namespace {

QPen DottedPen(const QColor &color, double width)
{
    QPen pen(color, width);
    // Qt counts dash patterns in pen widths: a pen of width 2 asks for dashes and gaps of 6.
    pen.setDashPattern({3, 3});
    return pen;
}

// Half a pen's width to the left of the line, seen from a.
QPointF SideOffset(QPointF a, QPointF b, double penWidth)
{
    // From (0,0) to (10,0) with a pen of 4 the result is (0,-2): upwards, as y grows downwards on
    // the canvas.
    const double length = std::hypot(b.x() - a.x(), b.y() - a.y());
    // Without a direction the division below would be by zero; a diagonal shift still keeps the
    // two strokes apart.
    if (length == 0)
        return {penWidth / 2, penWidth / 2};
    return QPointF(b.y() - a.y(), a.x() - b.x()) * (penWidth / 2 / length);
}

} // namespace

TToolCanvas::TToolCanvas(QPainter &canvas, const TImageViewArea &area, bool active)
    : TToolCanvas(canvas, area, nullptr, 1, active)
{
}

// The print pen takes its width from the painter, so it is read here before SetPens replaces that
// pen; it is at least 1.
TToolCanvas::TToolCanvas(QPainter &canvas, const TImageViewArea &area, const TMeasuringPrint &print,
                         bool active)
    : TToolCanvas(canvas, area, &print, std::max(canvas.pen().widthF(), 1.0), active)
{
    // Marks grow with the printed font: a height of 60 gives a radius of 12, and small fonts still
    // get 5.
    MarkRadius = std::max(FFontHeight / 5, 5.0);
}

// Monochrome() reads FPrint, so FPrint must stay declared before FPenColor. Area and print
// settings are kept by reference and pointer and must outlive this canvas.
TToolCanvas::TToolCanvas(QPainter &canvas, const TImageViewArea &area, const TMeasuringPrint *print,
                         double penWidth, bool active)
    : FCanvas(canvas),
      FArea(area),
      FPrint(print),
      FPenWidth(penWidth),
      FFontHeight(canvas.fontMetrics().height()),
      FPenColor(Monochrome() ? Qt::black
                : active     ? Qt::yellow
                             : Qt::red)
{
    SetPens();
}

void TToolCanvas::SetPens() const
{
    FCanvas.setPen(QPen(FPenColor, FPenWidth));
    FCanvas.setBrush(Monochrome() ? Qt::white : Qt::yellow);
}

QPointF TToolCanvas::Place(TPointF imagePoint) const
{
    const auto zoom = static_cast<float>(FArea.Zoom);
    const TPointF p = FPrint ? ImageToPrintPoint(imagePoint, FArea, zoom, FPrint->OfsX, FPrint->OfsY,
                                                 FPrint->Mxprn, FPrint->Myprn)
                             : ImageToCanvasPoint(imagePoint, FArea, zoom);
    return {p.X, p.Y};
}

void TToolCanvas::CanvasLine(QPointF a, QPointF b) const
{
    if (!Monochrome()) {
        FCanvas.drawLine(a, b);
        return;
    }
    const QPointF side = SideOffset(a, b, FPenWidth);
    FCanvas.drawLine(a + side, b + side);
    FCanvas.setPen(QPen(Qt::white, FPenWidth));
    FCanvas.drawLine(a - side, b - side);
    SetPens();
}

void TToolCanvas::CanvasPolyline(const QPolygonF &points) const
{
    if (!Monochrome()) {
        FCanvas.drawPolyline(points);
        return;
    }
    // Each segment needs its own sideways shift, so on monochrome sheets the line is drawn piece
    // by piece.
    for (int i = 1; i < points.size(); ++i)
        CanvasLine(points[i - 1], points[i]);
}

void TToolCanvas::DottedLine(TPointF a, TPointF b) const
{
    // Dotted lines are thinner than the print pen: a width of 5 gives 3.
    const double width = Printing() ? std::max(std::round(FPenWidth / 1.7), 1.0) : 1;
    const QPointF from = Place(a), to = Place(b);
    if (Monochrome()) {
        const QPointF side = SideOffset(from, to, FPenWidth);
        FCanvas.setPen(DottedPen(Qt::black, width));
        FCanvas.drawLine(from + side, to + side);
        FCanvas.setPen(DottedPen(Qt::white, width));
        FCanvas.drawLine(from - side, to - side);
    } else {
        FCanvas.setPen(DottedPen(FPenColor, width));
        FCanvas.drawLine(from, to);
    }
    SetPens();
}

void TToolCanvas::Polyline(std::span<const TPointF> points, bool closed) const
{
    QPolygonF places;
    for (const TPointF point : points)
        places << Place(point);
    // drawPolyline leaves the ends open, so the first place is repeated to close the outline.
    if (closed && !places.isEmpty())
        places << places.first();
    CanvasPolyline(places);
}

void TToolCanvas::Mark(TPointF point) const
{
    FCanvas.drawEllipse(Place(point), MarkRadius, MarkRadius);
}

void TToolCanvas::SquareMark(TPointF point) const
{
    const QPointF half(MarkRadius, MarkRadius), center = Place(point);
    FCanvas.drawRect(QRectF(center - half, center + half));
}
