#pragma once

#include "foundation/controls/plot.h"

#include <functional>

// A plot with a line at a moment, which the mouse moves.
class TActivityPlot : public TPlotWidget {
public:
    using TPlotWidget::TPlotWidget;

    double IndicatorTime() const { return Area().PixelToX(IndicatorPos); }
    void SetIndicatorPos(int value) { IndicatorPos = value; }
    std::function<void()> OnIndicatorMoved;

protected:
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override { MoveIndicator(*event); }
    void mouseMoveEvent(QMouseEvent *event) override { MoveIndicator(*event); }

private:
    void MoveIndicator(const QMouseEvent &event);

    int IndicatorPos = 0; // the pixel column
};
