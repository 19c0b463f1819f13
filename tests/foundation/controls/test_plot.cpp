/*
 * Draws plots into images and checks pixels against the coordinates that the plot area reports.
 * Each test builds a one-series plot, asks for its area and renders it. Area and image must get
 * the same size and font, or the computed pixel positions would not fit the drawing.
 */
#include "foundation/controls/plot.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace {

TPlot Histogram(std::vector<QPointF> points)
{
    TPlot plot;
    plot.Series = {{"", Qt::red, 1, true, std::move(points)}};
    return plot;
}

// The 400 by 300 size is the one the tests pass to Area. The palette is black, so the red series
// stands out.
QImage Drawn(const TPlot &plot)
{
    return plot.ToImage({400, 300}, QFont(), QPalette(Qt::black));
}

} // namespace

TEST(Plot, PixelsAndValuesMatchWhatIsDrawn)
{
    // The tiny gap between 0 and 1e-9 makes a jump at 0: the height is 0.5 to its left and 1 to
    // its right.
    const TPlot plot = Histogram({{-1000, 0.5}, {0, 0.5}, {1e-9, 1}, {3000, 1}});
    const TPlotArea area = plot.Area({0, 0, 400, 300}, QFont());
    for (const double x : {-1000.0, 12.5, 3000.0})
        EXPECT_NEAR(area.PixelToX(area.XToPixel(x)), x, 1e-6);

    const QImage image = Drawn(plot);
    // At height 0.75 the left side must be empty and the right side filled, while 0.25 is filled
    // on the left too. Looking 3 pixels away from the jump keeps its edge out of the samples.
    const int quarter = static_cast<int>(area.YToPixel(0.75)), zero = static_cast<int>(area.XToPixel(0));
    EXPECT_NE(image.pixelColor(zero - 3, quarter), QColor(Qt::red));
    EXPECT_EQ(image.pixelColor(zero + 3, quarter), QColor(Qt::red));
    EXPECT_EQ(image.pixelColor(zero - 3, static_cast<int>(area.YToPixel(0.25))), QColor(Qt::red));
}

TEST(Plot, APeakBetweenManyPointsIsSeen)
{
    // 100,000 points share fewer than 400 pixel columns, so hundreds fall into each. Drawing just
    // a sample of them could lose the single point of height 1.
    std::vector<QPointF> points;
    for (int i = 0; i < 100'000; ++i)
        points.emplace_back(i, i == 50'000 ? 1 : 0.1);
    const TPlot plot = Histogram(std::move(points));
    const TPlotArea area = plot.Area({0, 0, 400, 300}, QFont());
    const QImage image = Drawn(plot);
    int red = 0;
    // Counts columns that are reddish at half height. The threshold of 100 lets blended edge
    // pixels count, hence up to 3 columns for one peak.
    for (int x = area.Rect.left(); x <= area.Rect.right(); ++x)
        red += image.pixelColor(x, static_cast<int>(area.YToPixel(0.5))).red() > 100;
    EXPECT_GE(red, 1);
    EXPECT_LE(red, 3);
}

TEST(Plot, NumbersOfTheBottomAxisStayApart)
{
    for (const double last : {0.3, 2.0, 5.0, 3000.0}) {
        TPlot plot = Histogram({{0, 0}, {last, 1}});
        // The data end at 1, half the axis height, so the row near the top that is searched below
        // shows grid lines without the series.
        plot.LeftMaximum = 2;
        const QImage image = plot.ToImage({1000, 300}, QFont(), QPalette(Qt::black));
        const QRect axes = plot.Area(image.rect(), QFont()).Rect;
        // Cuts a strip one pixel wide from below the axis to the image bottom, where the numbers
        // stand.
        const auto numbersAt = [&](int x) {
            return image.copy(x, axes.bottom() + 2, 1, image.height() - axes.bottom() - 2);
        };
        std::vector<int> grid;
        for (int x = axes.left() + 1; x < axes.right(); ++x)
            if (image.pixel(x, axes.top() + 2) != image.pixel(axes.left() + 1, axes.top() + 2))
                grid.push_back(x);
        ASSERT_GE(grid.size(), 2U) << last;
        // Halfway between two grid lines the strip must equal the one at the left image edge, so
        // no number reaches that far.
        for (std::size_t i = 1; i < grid.size(); ++i)
            EXPECT_EQ(numbersAt((grid[i - 1] + grid[i]) / 2), numbersAt(0)) << last << " after line " << i;
    }
}

TEST(Plot, OddDataAndSizes)
{
    const double nan = std::numeric_limits<double>::quiet_NaN();
    for (const std::vector<QPointF> &points : {std::vector<QPointF>{},
                                               {{5, 0}},
                                               {{1e300, nan}, {2, 3}},
                                               {{1e9, 1}, {1e9, 2}},
                                               {{0, -5}, {1, -3}}}) {
        TPlot plot = Histogram(points);
        plot.FootText = {"1", "2", "3"};
        // A step this small would ask for an enormous number of grid lines over these ranges.
        plot.BottomStep = 1e-9;
        const TPlotArea area = plot.Area({0, 0, 1, 1}, QFont());
        // The ranges must have a width even for no points, one point or equal coordinates, since
        // converting between pixels and values would otherwise divide by zero.
        EXPECT_GT(area.MaxX, area.MinX);
        EXPECT_GT(area.MaxY, area.MinY);
        EXPECT_TRUE(std::isfinite(area.PixelToX(area.XToPixel(area.MinX))));
        // Nothing is compared here: drawing into one pixel, and then at normal size, just has to
        // finish.
        plot.ToImage({1, 1}, QFont(), QPalette());
        Drawn(plot);
    }
}
