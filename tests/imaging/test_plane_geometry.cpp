/*
 * Checks where planes and segments meet, how far points lie from segments and which letters name a
 * direction. Most answers are whole numbers that can be worked out by hand; slanting planes are
 * tested by what must hold for the result instead. The functions write points and directions into
 * variables of the caller, which the tests reuse from call to call.
 */
#include "imaging/geometry/plane_geometry.h"

#include <gtest/gtest.h>

TEST(PlaneGeometry, PlanesMeetInALineUnlessParallel)
{
    const TStructPlane3D axial{{0, 0, 10}, {0, 0, 1}, {}, {}}, coronal{{0, 0, 0}, {0, 1, 0}, {}, {}};
    TStructMatrix3D point, direction;
    ASSERT_EQ(IntersectPlanes(axial, coronal, point, direction), piLine);
    EXPECT_EQ(point, (TStructMatrix3D{0, 0, 10}));
    // The direction is the first normal times the second as a cross product: (0, 0, 1) x (0, 1, 0)
    // = (-1, 0, 0). Swapping the planes would reverse it.
    EXPECT_EQ(direction, (TStructMatrix3D{-1, 0, 0}));
    EXPECT_EQ(IntersectPlanes(axial, {{0, 0, 15}, {0, 0, 1}, {}, {}}, point, direction), piParallel);

    // Whatever the axis, the point lies in both planes and the direction along both.
    const TStructMatrix3D normals[] = {{0.6, 0.8, 0}, {0, 0.6, 0.8}, {0.8, 0, 0.6}, {1, 0, 0}};
    for (const auto &n1 : normals) {
        for (const auto &n2 : normals) {
            const TStructPlane3D a{{3, -4, 5}, n1, {}, {}}, b{{-7, 2, 1}, n2, {}, {}};
            // Each normal also meets itself, and such planes have no line to check.
            if (IntersectPlanes(a, b, point, direction) != piLine)
                continue;
            // A point lies in a plane if its way from the plane's position is at right angles to
            // the normal; a direction runs along the plane if it is so itself.
            EXPECT_NEAR(Vec3Dot(n1, Vec3Sub(point, a.Position)), 0, 1e-5);
            EXPECT_NEAR(Vec3Dot(n2, Vec3Sub(point, b.Position)), 0, 1e-5);
            EXPECT_NEAR(Vec3Dot(n1, direction), 0, 1e-6);
            EXPECT_NEAR(Vec3Dot(n2, direction), 0, 1e-6);
        }
    }
}

TEST(PlaneGeometry, SegmentsCutPlanes)
{
    const TStructPlane3D plane{{0, 0, 0}, {0, 0, 1}, {}, {}};
    TStructMatrix3D point{9, 9, 9};
    // The result is 0 for no contact, also for a parallel segment beside the plane, 1 for a single
    // point and 2 for a segment within the plane. A point is only checked after 1.
    EXPECT_EQ(IntersectSegmentPlane({0, 0, 1}, {0, 0, 2}, plane, point), 0);
    EXPECT_EQ(IntersectSegmentPlane({1, 0, 0}, {2, 5, 0}, plane, point), 2);
    EXPECT_EQ(IntersectSegmentPlane({1, 0, 3}, {2, 5, 3}, plane, point), 0);
    ASSERT_EQ(IntersectSegmentPlane({0, 2, -1}, {4, 2, 1}, plane, point), 1);
    // The height runs from -1 to 1, so the cut is half way: x = 2.
    EXPECT_EQ(point, (TStructMatrix3D{2, 2, 0}));
}

TEST(PlaneGeometry, DistancesGoToTheNearestPointOfASegment)
{
    const TSegment2D segment{{0, 0}, {10, 0}};
    TVec2D nearest;
    double t = -1;
    // Beyond an end the distance goes to that end, here sqrt(3 * 3 + 4 * 4) = 5, not 4 to the
    // prolonged line.
    EXPECT_EQ(DistancePointToSegment2D({-3, 4}, segment, nearest, t), 5);
    EXPECT_EQ(nearest, segment.A);
    EXPECT_EQ(DistancePointToSegment2D({13, 4}, segment, nearest, t), 5);
    EXPECT_EQ(nearest, segment.B);
    EXPECT_EQ(DistancePointToSegment2D({4, 2}, segment, nearest, t), 2);
    EXPECT_EQ(nearest, (TVec2D{4, 0}));
    // The place along the segment is a fraction of its length, 4 of 10.
    EXPECT_EQ(t, 0.4);
    EXPECT_EQ(DistancePointToSegment3D({0, 0, 0}, {0, 0, 10}, {3, 4, 5}), 5);
    EXPECT_EQ(DistancePointToSegment3D({0, 0, 0}, {0, 0, 10}, {0, 4, 13}), 5);
}

TEST(PlaneGeometry, NamesDirectionsStrongestFirst)
{
    // Positive x is left, negative y front and positive z head. The weak part of 0.1 gets no
    // letter, and equal parts keep the order of the axes.
    EXPECT_EQ(GetOrientationText({0.7, -0.7, 0.1}, false), "L A");
    EXPECT_EQ(GetOrientationText({0.7, -0.7, 0.1}, true), "R P");
    EXPECT_EQ(GetOrientationText({-0.3, 0, 0.9}, false), "S R");
    EXPECT_EQ(GetOrientationText({0.1, 0.1, 0.1}, false), "");
}
