/*
 * Places a small reference image in the corner of a view and draws the cutting line over it, once
 * for the screen and once for print. Both drawing functions take the rectangle that the image
 * occupies and map the line's ends into it through CanvasPoint.
 */
#include "viewer/panels/reference_image.h"

#include "image_model/geometry/view_area.h"

#include <QPainter>

#include <algorithm>

// Starts from a quarter of the area each way and shrinks one side to keep the image's proportions.
// An image of 200 x 100 in an area of 400 x 400 gets 100 x 50. Without a width it counts as
// square, which avoids dividing by zero.
TRectF CalcRefImageRect(const TRectF &area, int refWidth, int refHeight)
{
    float width = area.Width() / 4, height = area.Height() / 4;
    const float ratio = refWidth > 0 ? static_cast<float>(refHeight) / static_cast<float>(refWidth) : 1;
    if (width * ratio <= height)
        height = width * ratio;
    else
        width = height / ratio;
    return {area.Left, area.Bottom - height, area.Left + width, area.Bottom};
}

namespace {

QPoint CanvasPoint(TPointF point, const TRectF &rect, double scale)
{
    const TPointF p = ScalePointFromOrigin(point, {rect.Left, rect.Top}, {}, scale);
    // Each coordinate is limited on its own, so both ends stay inside the rectangle.
    return ToQPoint(
        PointFToPoint({std::clamp(p.X, rect.Left, rect.Right), std::clamp(p.Y, rect.Top, rect.Bottom)}));
}

} // namespace

void DrawRefLine(QPainter &canvas, const TRectF &refRect, const ThxLine2D &line, double scale)
{
    if (line == ThxLine2D())
        return; // the planes don't cross
    const QPoint p1 = CanvasPoint(line.P1(), refRect, scale), p2 = CanvasPoint(line.P2(), refRect, scale);
    canvas.setPen(QColor(0, 128, 0));
    canvas.drawLine(p1, p2);
    // The solid green line stays visible in the gaps between the yellow dashes.
    QPen dots(Qt::yellow);
    dots.setDashPattern({3, 3});
    canvas.setPen(dots);
    canvas.drawLine(p1, p2);
}

void PrintRefLine(QPainter &canvas, const TRectF &refRect, const ThxLine2D &line, double scale)
{
    if (line == ThxLine2D())
        return;
    const QPointF p1 = CanvasPoint(line.P1(), refRect, scale), p2 = CanvasPoint(line.P2(), refRect, scale);
    // Taken before setPen replaces the caller's pen.
    const double width = canvas.pen().widthF();
    const QPointF side(width / 2, width / 2);
    canvas.setPen(QPen(Qt::black, width));
    canvas.drawLine(p1 + side, p2 + side);
    canvas.setPen(QPen(Qt::white, width));
    canvas.drawLine(p1 - side, p2 - side);
}
