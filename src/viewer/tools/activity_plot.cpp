/*
 * Draws the indicator line over the finished plot and moves it to the column that is pressed or
 * dragged to, then tells OnIndicatorMoved.
 */
#include "viewer/tools/activity_plot.h"

#include <QMouseEvent>
#include <QPainter>

void TActivityPlot::paintEvent(QPaintEvent *event)
{
    TPlotWidget::paintEvent(event);
    const QRect area = Area().Rect;
    QPainter canvas(this);
    canvas.setPen(QColor(0x00, 0xC0, 0x00));
    canvas.drawLine(IndicatorPos, area.top(), IndicatorPos, area.bottom());
}

void TActivityPlot::MoveIndicator(const QMouseEvent &event)
{
    const QRect area = Area().Rect;
    const int x = event.position().toPoint().x();
    // QRect::right() is left + width - 1, so with left 40 and width 100 the columns 40 to 140 are
    // accepted.
    if (!(event.buttons() & Qt::LeftButton) || x < area.left() || x > area.right() + 1)
        return;
    IndicatorPos = x;
    update();
    if (OnIndicatorMoved)
        OnIndicatorMoved();
}
