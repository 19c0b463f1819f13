/*
 * Checks the figures that drawn areas report, such as density, spread, area and volume, and the
 * mouse handling that makes and reshapes them. A test fills the shared Image, draws a tool by
 * simulated presses, moves and releases, and then questions the finished tool. Mouse points are
 * given in image pixels, so the same numbers serve as expected coordinates. Where a shape has a
 * simple formula, its statistics are compared with a plain walk over the whole image.
 */
#include "measure/tool_hand.h"

#include "measure/areas/outlined_areas.h"
#include "measure/areas/round_areas.h"

#include "image_model/study/isobr_list.h"

#include <cmath>
#include <numbers>
#include <numeric>

class Areas : public MeasuringHand {
protected:
    // Signed values that grow to the right and downward, -1 among them.
    void FillImage()
    {
        Image.SetPixelRepresentation(false);
        for (int y = 0; y < Image.Height(); ++y)
            for (int x = 0; x < Image.Width(); ++x)
                Image.SetPixels(x, y, x + 2 * y - 50);
        // On 400 by 300 pixels the values run from -50 to 399 + 598 - 50 = 947, so this range
        // covers them all.
        Image.SetPlotnMin(-50);
        Image.SetPlotnMax(1000);
        Image.PixelsChanged();
    }

    // By definition: every pixel of the image that `inside` tells, one by one.
    template <class TInside>
    void ExpectStatistics(TCustomArea &area, TInside inside)
    {
        // At least two pixels must lie inside: an empty list has no minimum, and the deviation
        // divides by the count less one.
        std::vector<double> values;
        for (int y = 0; y < Image.Height(); ++y)
            for (int x = 0; x < Image.Width(); ++x)
                if (inside(x, y))
                    values.push_back(Image.GetPixels(x, y));
        double sum = 0, squares = 0;
        for (const double value : values)
            sum += value;
        const double mean = sum / static_cast<double>(values.size());
        for (const double value : values)
            squares += (value - mean) * (value - mean);
        const TRegionStatistics &s = area.Statistics();
        EXPECT_EQ(s.ValueCount, values.size());
        EXPECT_NEAR(s.Density, mean, 1e-9);
        EXPECT_EQ(s.DensityMin, std::ranges::min(values));
        EXPECT_EQ(s.DensityMax, std::ranges::max(values));
        EXPECT_NEAR(s.PlotnSKO, std::sqrt(squares / static_cast<double>(values.size() - 1)), 1e-9);
        EXPECT_EQ(std::accumulate(s.Gistogram.begin(), s.Gistogram.end(), 0), values.size());
    }
    TCustomArea &Circle(TPointF center, float radius)
    {
        return DrawByDrags<TCustomArea>(ThxAreaCircle::ID, {center, {center.X + radius, center.Y}});
    }
};

TEST_F(Areas, EachShapeMeasuresItsPixels)
{
    FillImage();
    // The centre holds 50 + 2 * 50 - 50 = 100, which is also the mean of the symmetric disc; 317
    // whole points lie within 10 of it, rim included.
    TCustomArea &circle = Circle({50, 50}, 10);
    EXPECT_EQ(circle.PixelCount(), 317);
    ExpectStatistics(circle, [](int x, int y) { return std::hypot(x - 50, y - 50) <= 10; });
    EXPECT_EQ(Text(circle), "Dn:100 SD:11 Sq:3.17");

    // Drawn from right to left. The border pixels count, which makes 21 * 41 = 861 values, while
    // area and perimeter go by the distances between the corners: 20 * 40 / 100 = 8 and 120 / 10 =
    // 12.
    auto &rectangle = DrawByDrags<TCustomArea>(ThxAreaRectAngle::ID, {{30, 20}, {10, 60}});
    ExpectStatistics(rectangle, [](int x, int y) { return x >= 10 && x <= 30 && y >= 20 && y <= 60; });
    EXPECT_DOUBLE_EQ(rectangle.Area(), 8);
    EXPECT_DOUBLE_EQ(rectangle.Perimeter(), 12);
    EXPECT_DOUBLE_EQ(rectangle.Volume(), 20 * 40 * 20 / 1000.0);

    // A slanted one, against the sum of the distances from its foci.
    auto &ellipse = DrawByDrags<TCustomArea>(TAreaEllipse::ID, {{60, 60}, {140, 120}, {90, 90}, {90, 50}});
    // The long axis from 60, 60 to 140, 120 is 100 long, with its centre at 100, 90 and the
    // direction 0.8, 0.6. Half axes of 50 and 20 put the foci about 45.8 from the centre.
    const double focus = std::sqrt(50 * 50 - 20 * 20);
    ExpectStatistics(ellipse, [=](int x, int y) {
        return std::hypot(x - 100 - 0.8 * focus, y - 90 - 0.6 * focus)
                   + std::hypot(x - 100 + 0.8 * focus, y - 90 + 0.6 * focus)
               <= 100;
    });
    EXPECT_NEAR(ellipse.Area(), std::numbers::pi * 50 * 20 / 100, 0.1);
}

TEST_F(Areas, OnlyPixelsThatExistHaveADensity)
{
    std::fill_n(reinterpret_cast<std::uint16_t *>(Image.BitsPtr()), 400 * 300, std::uint16_t{100});
    // Columns -20 to 19 and rows 10 to 29 make 40 * 20 = 800 pixels, but only the 20 columns from
    // 0 on hold values.
    TCustomArea &half = DrawByDrags<TCustomArea>(ThxAreaRectAngle::ID, {{-20, 10}, {19, 29}});
    EXPECT_EQ(half.PixelCount(), 800);
    EXPECT_EQ(half.Statistics().ValueCount, 400);
    EXPECT_EQ(half.Statistics().Density, 100);
    EXPECT_EQ(half.Statistics().PlotnSKO, 0);
    TCustomArea &outside = Circle({-50, 50}, 10);
    EXPECT_EQ(Text(outside), "");
    EXPECT_EQ(outside.Statistics().Density, 0);

    Area.Zoom = 0.01; // a circle of 100,000 pixels
    TCustomArea &vast = Circle({0, 0}, 50'000);
    // About 7.85e9 pixels, more than 32 bits can count, whereas the statistics stop at the image's
    // 120,000.
    EXPECT_NEAR(static_cast<double>(vast.PixelCount()), std::numbers::pi * 2.5e9, 1e6);
    EXPECT_EQ(vast.Statistics().ValueCount, 400 * 300);
}

TEST_F(Areas, ColoursCountAsTheSumOfTheirParts)
{
    Image.CreateIsobrBuffer(400, 300, 24);
    std::fill_n(Image.BitsPtr(), Image.SizeIsobr(), std::uint8_t{50});
    Image.SetPlotnMax(255);
    const TRegionStatistics &s = Circle({50, 50}, 10).Statistics();
    EXPECT_EQ(s.Density, 150);
    EXPECT_EQ(s.Gistogram[50], 317);
}

TEST_F(Areas, FiguresFollowPixelsSpacingAndTurns)
{
    FillImage();
    auto &area = DrawByDrags<TCustomArea>(ThxAreaRectAngle::ID, {{10, 20}, {30, 60}});
    // Makes the area work out its figures for the old spacing first; any that outlived the change
    // would fail the checks below.
    Text(area);
    Image.SetScaleX(0.25);
    Image.SetScaleY(0.5);
    // The sides are now 5 and 20, so 100 / 100 = 1. The depth is the shorter side until one is
    // typed, then the volume is 100 * 7 / 1000 = 0.7.
    EXPECT_DOUBLE_EQ(area.Area(), 1);
    EXPECT_DOUBLE_EQ(area.Depth(), 5);
    area.SetDepth(7);
    EXPECT_DOUBLE_EQ(area.Volume(), 0.7);

    const double before = area.Statistics().Density;
    Image.SetPixels(15, 25, 5000);
    Image.PixelsChanged();
    EXPECT_GT(area.Statistics().Density, before);
    EXPECT_DOUBLE_EQ(area.Depth(), 7);
    Drag({20, 40}, {25, 45});
    EXPECT_DOUBLE_EQ(area.Depth(), 5) << "the typed depth was for the old place";
}

TEST_F(Areas, FiguresAreThoseOfTheFilmsFrameOnTheScreenAtEveryZoom)
{
    TIsobrItemList frames;
    for (const std::uint8_t value : {10, 90}) {
        const auto frame = std::make_shared<TIsobr>();
        ASSERT_TRUE(frame->CreateIsobrBuffer(400, 300, 8));
        std::fill_n(frame->BitsPtr(), frame->SizeIsobr(), value);
        frames.Add(frame);
    }
    Image.CreateImageKinoFromImageList(frames);
    for (const double zoom : {0.25, 1.0, 7.0}) {
        Area.Zoom = zoom;
        auto &area = DrawByDrags<TCustomArea>(ThxAreaRectAngle::ID, {{20, 40}, {60, 80}});
        // Frame 1 comes first so that each later step really changes the frame, the zoom before
        // having ended on frame 0.
        for (const int frame : {1, 0}) {
            Image.MoveImageFrameFromKino(frame);
            EXPECT_EQ(area.Statistics().Density, frame == 1 ? 90 : 10) << zoom;
            EXPECT_EQ(area.PixelCount(), 41 * 41) << zoom;
        }
    }
}

TEST_F(Areas, AnOutlineHasNoLabelWhileItIsDrawn)
{
    FillImage();
    constexpr int stepsOfARound = 360;
    constexpr TPointF middle{200, 150};
    int step = 0;
    Press({middle.X + 60, middle.Y}, Qt::LeftButton, ThxAreaFreeForm::ID);
    // Each round visits the same 360 points, so two more leave the outline's picture as it was,
    // while a label with the perimeter would change. `step` runs on between the calls.
    const auto drawRounds = [&](int count) {
        for (const int last = step + count * stepsOfARound; step < last; ++step)
            Move(PolarPoint(middle, 60, 2 * std::numbers::pi * step / stepsOfARound));
        return Paint();
    };
    const QImage few = drawRounds(2);
    EXPECT_EQ(drawRounds(2), few);
    Release({middle.X + 60, middle.Y});
    EXPECT_NE(Paint(), few);
}

TEST_F(Areas, ARectangleIsDraggedByAnyCorner)
{
    auto &area = DrawByDrags<TCustomArea>(ThxAreaRectAngle::ID, {{50, 50}, {100, 100}});
    // The corner taken need not be a stored point: 100, 50 gives its x to the right edge and its y
    // to the top, and the points stay upper left and lower right.
    Drag({100, 50}, {120, 40});
    EXPECT_EQ(area.Points(), (std::vector<TPointF>{{50, 40}, {120, 100}}));
    Drag({50, 100}, {60, 110});
    EXPECT_EQ(area.Points(), (std::vector<TPointF>{{60, 40}, {120, 110}}));
    Drag({60, 40}, {50, 50});
    EXPECT_EQ(area.Points(), (std::vector<TPointF>{{50, 50}, {120, 110}}));
}

TEST_F(Areas, PolygonsEndWithTheRightButtonAndFreeFormsWithTheRelease)
{
    Press({0, 0}, Qt::LeftButton, ThxAreaPoligon::ID);
    Release({0, 0});
    for (const TPointF p : {TPointF{10, 0}, {10, 10}}) {
        Press(p);
        EXPECT_EQ(Release(p), murNewToolInProcessing);
    }
    Press({0, 10}, Qt::RightButton);
    EXPECT_EQ(Release({0, 10}, Qt::RightButton), murNewToolEndProcMSReset);
    EXPECT_EQ(LastTool<TCustomArea>().PixelCount(), 100);
    EXPECT_DOUBLE_EQ(LastTool<TCustomArea>().Perimeter(), 4);

    // The press and two moves make three points, too few for an outline. The release adds none, or
    // both rounds would end alike. The short form is removed, so the polygon is first alone and
    // then one of two.
    for (const bool enough : {false, true}) {
        Press({50, 50}, Qt::LeftButton, ThxAreaFreeForm::ID);
        Move({60, 50});
        Move({60, 60});
        if (enough)
            Move({50, 60});
        EXPECT_EQ(Release({50, 60}), enough ? murNewToolEndProcMSReset : murNewToolRemove);
        EXPECT_EQ(Tools().Count(), enough ? 2 : 1);
    }
    EXPECT_EQ(LastTool<TCustomArea>().PixelCount(), 100);
}
