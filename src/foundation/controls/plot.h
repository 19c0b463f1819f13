#pragma once

#include <QColor>
#include <QFont>
#include <QImage>
#include <QPalette>
#include <QPointF>
#include <QRect>
#include <QStringList>
#include <QWidget>

#include <optional>
#include <vector>

struct TPlotSeries {
    QString Title; // in the legend, unless empty
    QColor Color;
    int LineWidth = 1;
    bool Filled = false;         // down to 0: a histogram
    std::vector<QPointF> Points; // in the order of x
};

// Where a plot lies in its rectangle, and what its axes show there.
struct TPlotArea {
    QRect Rect; // between the axes
    double MinX = 0, MaxX = 1, MinY = 0, MaxY = 1;

    double XToPixel(double x) const { return Rect.left() + (x - MinX) / (MaxX - MinX) * Rect.width(); }
    double PixelToX(double pixel) const
    {
        return MinX + (pixel - Rect.left()) / Rect.width() * (MaxX - MinX);
    }
    double YToPixel(double y) const { return Rect.top() + (MaxY - y) / (MaxY - MinY) * Rect.height(); }
};

// Histograms and curves over two axes; looks the same on the screen, in an image and
// on paper.
class TPlot {
public:
    std::vector<TPlotSeries> Series;
    QString BottomTitle, LeftTitle;
    double BottomStep = 0;             // between the numbers of the axis; 0: a round one that fits
    std::optional<double> LeftMaximum; // without: that of the data
    QStringList FootText;              // lines below the plot
    std::optional<QFont> FootFont;
    QColor FootColor; // invalid: that of the other texts

    TPlotArea Area(const QRect &rect, const QFont &font) const;
    // With the painter's font.
    void Draw(QPainter &canvas, const QRect &rect, const QPalette &palette) const;
    QImage ToImage(QSize size, const QFont &font, const QPalette &palette) const;

private:
    void DrawAxes(QPainter &canvas, const TPlotArea &area, const QPalette &palette) const;
    void DrawSeries(QPainter &canvas, const TPlotArea &area) const;
    void DrawLegend(QPainter &canvas, const TPlotArea &area) const;
    void DrawFootText(QPainter &canvas, const QRect &rect, const TPlotArea &area) const;
    int FootHeight(const QFont &font) const;
    int LegendWidth(const QFontMetrics &metrics) const;
};

class TPlotWidget : public QWidget {
public:
    using QWidget::QWidget;

    const TPlot &Plot() const { return FPlot; }
    void SetPlot(TPlot plot);
    TPlotArea Area() const { return FPlot.Area(rect(), font()); }
    QImage ToImage() const { return FPlot.ToImage(size(), font(), palette()); }

    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    TPlot FPlot;
};
