/*
 * Checks TPolygonRows and PointInPolygon against Qt's winding fill on random polygons, then on
 * plain squares.
 */
#include "image_model/geometry/polygon.h"

#include <QPolygon>
#include <QRegion>

#include <gtest/gtest.h>

#include <random>

TEST(Polygon, HoldsThePixelsThatAWindingFillPaints)
{
    std::mt19937 random(7);
    std::uniform_int_distribution<int> place(-6, 26), corners(3, 9);
    // Smaller than the range of the corners, -6 to 26, so many polygons are cut at its sides.
    const TRect clip{-2, 0, 22, 20};
    for (int polygon = 0; polygon < 400; ++polygon) {
        std::vector<TPoint> points(static_cast<std::size_t>(corners(random)));
        QPolygon expected;
        for (TPoint &p : points) {
            p = {place(random), place(random)};
            expected << ToQPoint(p);
        }
        const QRegion region(expected, Qt::WindingFill);
        QRegion spans;
        TPolygonRows(points).ForEachSpan(clip, [&](const TPolygonRows::TSpan &span) {
            // Right is the first pixel after the span, so the width needs no added 1.
            spans += QRect(span.Left, span.Y, span.Right - span.Left, 1);
        });
        // The symmetric difference is empty just when both hold the same pixels.
        ASSERT_TRUE((spans ^ (region & ToQRect(clip))).isEmpty()) << polygon;
        for (int y = clip.Top; y < clip.Bottom; ++y)
            for (int x = clip.Left; x < clip.Right; ++x)
                ASSERT_EQ(PointInPolygon(points, {x, y}), region.contains(QPoint(x, y))) << polygon;
    }
}

TEST(Polygon, HoldsASquareOfAnySize)
{
    const std::vector<TPoint> square = {{0, 0}, {10, 0}, {10, 10}, {0, 10}};
    int pixels = 0;
    TPolygonRows(square).ForEachSpan(
        {0, 0, 100, 100}, [&](const TPolygonRows::TSpan &span) { pixels += span.Right - span.Left; });
    EXPECT_EQ(pixels, 100);
    // The corners fit an int, but a side is 4,000,000,000 long, which no longer fits 32 bits.
    constexpr int far = 2'000'000'000;
    const std::vector<TPoint> huge = {{-far, -far}, {far, -far}, {far, far}, {-far, far}};
    EXPECT_TRUE(PointInPolygon(huge, {5, 5}));
}
