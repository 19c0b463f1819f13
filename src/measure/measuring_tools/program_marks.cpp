/*
 * Paints the program's marks as unfilled green outlines. Positions are converted from image to
 * canvas on every call, so the marks follow zoom and scrolling.
 */
#include "measure/measuring_tools/program_marks.h"

#include "platform/rounding.h"

#include <QPainter>
#include <QPolygon>

namespace {

void SetMarkPen(QPainter &canvas)
{
    canvas.setPen(QColor(0, 255, 0));
    canvas.setBrush(Qt::NoBrush);
}

} // namespace

void TCircle::Draw(QPainter &canvas, const TMeasuringScale &, const TImageViewArea &area)
{
    if (!Visible)
        return;
    const auto zoom = static_cast<float>(area.Zoom);
    const TPointF c = ImageToCanvasPoint(FCircleCenter, area, zoom);
    const float r = static_cast<float>(FCircleRadius) * zoom;
    // The radius is in image pixels and grows with the zoom: radius 10 at zoom 2 around canvas
    // point (50, 50) gives a box from 30 to 70.
    const TRect box{RoundTo<int>(c.X - r), RoundTo<int>(c.Y - r), RoundTo<int>(c.X + r),
                    RoundTo<int>(c.Y + r)};
    SetMarkPen(canvas);
    canvas.drawEllipse(ToQRect(box).adjusted(0, 0, -1, -1)); // the outline lies within the box
}

void TProfile::Draw(QPainter &canvas, const TMeasuringScale &, const TImageViewArea &area)
{
    if (!Visible || FProfilePoints.empty())
        return;
    QPolygon outline;
    for (const TPointF point : FProfilePoints)
        outline << ToQPoint(PointFToPoint(ImageToCanvasPoint(point, area, static_cast<float>(area.Zoom))));
    SetMarkPen(canvas);
    // Joins the last point to the first, so the list need not repeat it.
    canvas.drawPolygon(outline);
}
