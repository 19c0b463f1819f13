/*
 * Checks how lines are cut to a rectangle and how angles between points are measured, with lines
 * that miss the rectangle, points that coincide and angles that are exactly straight.
 */
#include "imaging/geometry/line_geometry.h"

#include <gtest/gtest.h>

#include <array>
#include <numbers>

TEST(LineGeometry, CutsLinesToARectangle)
{
    const TRect rect{10, 10, 100, 100};
    const struct {
        std::array<int, 4> Line, Cut;
        bool Inside;
    } cases[] = {
        {{20, 20, 90, 30}, {20, 20, 90, 30}, true},     {{0, 50, 200, 50}, {10, 50, 100, 50}, true},
        {{50, 200, 50, 0}, {50, 100, 50, 10}, true},    {{0, 0, 110, 110}, {10, 10, 100, 100}, true},
        {{-50, 20, 5, 90}, {-50, 20, 5, 90}, false},    {{0, 55, 55, 0}, {10, 45, 45, 10}, true},
        {{100, 100, 10, 10}, {100, 100, 10, 10}, true},
    };
    for (const auto &item : cases) {
        // The names are copies of the case's values, which ClipLineToRect changes in place.
        auto [x1, y1, x2, y2] = item.Line;
        EXPECT_EQ(ClipLineToRect(x1, y1, x2, y2, rect), item.Inside);
        EXPECT_EQ((std::array{x1, y1, x2, y2}), item.Cut);
    }
}

TEST(LineGeometry, MeasuresAngles)
{
    EXPECT_EQ(LineTurnAngle({0, 0}, {10, 0}, {20, 0}), 0);
    EXPECT_NEAR(LineTurnAngle({0, 0}, {10, 0}, {10, 10}), std::numbers::pi / 2, 1e-12);
    // Two equal points give no direction, and the angle counts as 0.
    EXPECT_EQ(LineTurnAngle({5, 5}, {5, 5}, {9, 9}), 0);
    EXPECT_NEAR(VertexAngleDeg(10, 0, 0, 0, 0, 10), 90, 1e-12);
    EXPECT_EQ(VertexAngleDeg(1, 1, 0, 0, 1, 1), 0);
    // Straight angles of any direction: rounding must not make them no number.
    for (int i = 1; i < 200; ++i)
        EXPECT_NEAR(VertexAngleDeg(i * 0.1, i * i * 0.3, 0, 0, -i * 0.7, -i * i * 2.1), 180, 1e-4) << i;
}
