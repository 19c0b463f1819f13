/*
 * Checks the geometry that links image pixels, patient space and the screen against results worked
 * out by hand. The first tests go from pixel to patient point and back, then on to orientation
 * letters, slice location and the line along which two images cut each other. The plane tests
 * turn, resize and shift rectangles in space; the last ones cover flat segments and the conversion
 * between image, canvas and print points. No state passes from one test to the next.
 */
#include "image_model/geometry/patient_space.h"
#include "image_model/geometry/view_area.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

constexpr ThxDirectionCos Axial{1, 0, 0, 0, 1, 0};
constexpr ThxDirectionCos Sagittal{0, 1, 0, 0, 0, -1};
constexpr ThxDirectionCos Coronal{1, 0, 0, 0, 0, -1};
// Both triples have length 1 and are perpendicular (-0.288 + 0.288 = 0), so row x column is a unit
// normal too.
constexpr ThxDirectionCos Oblique{0.8f, 0.6f, 0, -0.36f, 0.48f, 0.8f};

void ExpectNear(const ThxPoint3D &a, const ThxPoint3D &b, double slack = 1e-3)
{
    EXPECT_NEAR(a.X, b.X, slack);
    EXPECT_NEAR(a.Y, b.Y, slack);
    EXPECT_NEAR(a.Z, b.Z, slack);
}

void ExpectNear(const ThxLine2D &a, const ThxLine2D &b)
{
    EXPECT_NEAR(a.X1, b.X1, 1e-3);
    EXPECT_NEAR(a.Y1, b.Y1, 1e-3);
    EXPECT_NEAR(a.X2, b.X2, 1e-3);
    EXPECT_NEAR(a.Y2, b.Y2, 1e-3);
}

} // namespace

// The standard's equation: position + row direction x column spacing x column, and so on.
TEST(PatientSpace, PixelToPatientAndBack)
{
    for (const ThxDirectionCos &d : {Axial, Sagittal, Coronal, Oblique}) {
        const TImagePlacement image{{-120, 35, 700}, d, 0.5, 0.25, 300, 200};
        const ThxPoint3D p = PixelToPatientPoint(image.ImagePosition, d, 40, 100, image.ScaleX, image.ScaleY);
        ExpectNear(p, {-120 + d.RowX * 20 + d.ColX * 25, 35 + d.RowY * 20 + d.ColY * 25,
                       700 + d.RowZ * 20 + d.ColZ * 25});
        // Moves the point 3 off the image along row x column. The way back has to drop this part,
        // find pixel (40, 100) again and report 3 x 3 = 9.
        const ThxPoint3D above{p.X + 3 * (d.RowY * d.ColZ - d.RowZ * d.ColY),
                               p.Y + 3 * (d.RowZ * d.ColX - d.RowX * d.ColZ),
                               p.Z + 3 * (d.RowX * d.ColY - d.RowY * d.ColX)};
        const TNearestPixel pixel = PatientPointToPixel(above, image);
        EXPECT_EQ(pixel.Column, 40);
        EXPECT_EQ(pixel.Row, 100);
        EXPECT_NEAR(pixel.SquaredDistance, 9, 1e-2);
    }
}

TEST(PatientSpace, PointsBesideTheImageGoToItsEdge)
{
    // Columns and rows run from 0 to 9: y = -3 is held at row 0, x = 100 at column 9.
    const TImagePlacement image{{0, 0, 0}, Axial, 1, 1, 10, 10};
    const TNearestPixel before = PatientPointToPixel({4, -3, 0}, image);
    EXPECT_EQ(before.Column, 4);
    EXPECT_EQ(before.Row, 0);
    EXPECT_DOUBLE_EQ(before.SquaredDistance, 9);
    EXPECT_EQ(PatientPointToPixel({100, 2.5f, 0}, image).Column, 9);
    EXPECT_EQ(PatientPointToPixel({100, 2.5f, 0}, image).Row, 2); // between two: the lower
}

TEST(PatientSpace, OrientationLetters)
{
    struct TCase {
        ThxDirectionCos Cosines;
        const char *Text;
        TOrientationLetters Letters;
    };
    // Each pair names the side where the row or column starts, then the side it runs to, so L
    // gives R, L. Cosines win over the text, as the coronal case shows. In the text the first
    // letter of each part decides: LA\FP is read as L and F. X has no opposite and stands first
    // with 0 beside it; a single part gives no letters.
    const TCase cases[] = {
        {Axial, "", {'R', 'L', 'A', 'P'}},
        {Sagittal, "", {'A', 'P', 'S', 'I'}},
        {Coronal, "F\\A", {'R', 'L', 'S', 'I'}},
        {{}, "L\\P", {'R', 'L', 'A', 'P'}},
        {{}, " LA\\FP ", {'R', 'L', 'H', 'F'}},
        {{}, "X\\H", {'X', 0, 'F', 'H'}},
        {{}, "L", {}},
        {{}, "", {}},
    };
    for (const TCase &c : cases)
        EXPECT_EQ(GetOrientationLetters(c.Cosines, c.Text), c.Letters) << c.Text;
}

TEST(PatientSpace, SliceLocation)
{
    const ThxPoint3D position{11, 22, 33};
    EXPECT_NEAR(SliceLocationFromOrientation(position, Axial), 33, 1e-5);
    // Row x column is (-1, 0, 0) here, which would give -11; the location is expected with the
    // sign of the patient's axis.
    EXPECT_NEAR(SliceLocationFromOrientation(position, Sagittal), 11, 1e-5);
    EXPECT_NEAR(SliceLocationFromOrientation(position, Coronal), 22, 1e-5);
    EXPECT_EQ(SliceLocationFromOrientation(position, {}), 0);
}

TEST(PatientSpace, ScoutLineLiesInBothImages)
{
    // An axial slice at z = 50 cut by a sagittal image at x = 30 that reaches from y = -20 to 130.
    const TImagePlacement axial{{0, 0, 50}, Axial, 0.5, 0.5, 200, 200};
    const TImagePlacement sagittal{{30, -20, 100}, Sagittal, 1, 1, 150, 150};
    // The line is given in pixels of the second image and cut to its area: x = 30 at 0.5 is column
    // 60, and y from -20 to 130 is cut to 0 to 100, rows 0 to 200.
    ExpectNear(ImagesCrossingLine(sagittal, axial), {60, 0, 60, 200});
    ExpectNear(ImagesCrossingLine(axial, sagittal), {20, 50, 120, 50});

    const TImagePlacement oblique{{20, 20, 30}, Oblique, 0.7, 0.9, 100, 90};
    const ThxLine2D line = ImagesCrossingLine(oblique, axial);
    ASSERT_NE(line, ThxLine2D{});
    const ThxPlane3D plane{oblique.ImagePosition, Oblique, 100, 90, 0.7f, 0.9f};
    // Taken back to patient space through the axial image, both ends must also lie in the oblique
    // plane.
    for (const TPointF end : {line.P1(), line.P2()})
        EXPECT_NEAR(
            plane.DistancePointPlane(PixelToPatientPoint(axial.ImagePosition, Axial, end.X, end.Y, 0.5, 0.5)),
            0, 1e-3);

    const TImagePlacement nextSlice{{0, 0, 55}, Axial, 0.5, 0.5, 200, 200};
    EXPECT_EQ(ImagesCrossingLine(nextSlice, axial), ThxLine2D{});
    const TImagePlacement farAway{{300, -20, 100}, Sagittal, 1, 1, 150, 150};
    EXPECT_EQ(ImagesCrossingLine(farAway, axial), ThxLine2D{});
}

// The line enters through a corner, which belongs to two edges.
TEST(Plane3D, CrossingThroughCorners)
{
    const ThxPlane3D square{{0, 0, 0}, Axial, 10, 10, 1, 1};
    const float half = std::numbers::sqrt2_v<float> / 2;
    const ThxPlane3D diagonal{{-10, -10, -10}, {half, half, 0, 0, 0, 1}, 100, 20, 1, 1};
    // The diagonal runs through (0, 0) and (10, 10). Taking the two hits at one corner for the two
    // ends would give length 0 instead of 14.14.
    const ThxLine2D line = square.GetLine2DCrossingPlane(diagonal);
    EXPECT_NEAR(Line2DDistance(line.P1(), line.P2()), 10 * std::numbers::sqrt2, 1e-3);
    ThxPlane3D flat = square;
    flat.ScaleY = 0;
    EXPECT_EQ(ThxPlane3D::GetLine2DCrossingRects3D(flat, diagonal).Y2, 0);
}

TEST(Plane3D, RotatePlaneTurnsAboutTheNormal)
{
    const double quarter = std::numbers::pi / 2;
    ThxPlane3D plane{{10, 0, 0}, Axial, 5, 5, 1, 1};
    // The last plane only supplies the axis, its normal +z. A positive quarter turn takes x to y
    // and y to -x.
    plane.RotatePlane({0, 0, 0}, quarter, {{}, Axial, 1, 1, 1, 1});
    ExpectNear(plane.Origin, {0, 10, 0});
    EXPECT_TRUE(plane.DirCos.Equival({0, 1, 0, -1, 0, 0}));

    // About -x, the normal of a sagittal image, y turns to -z.
    ThxPlane3D sagittal{{0, 10, 0}, Sagittal, 5, 5, 1, 1};
    sagittal.RotatePlane({0, 0, 0}, quarter, ThxPlane3D(sagittal));
    ExpectNear(sagittal.Origin, {0, 0, -10});
    EXPECT_TRUE(sagittal.DirCos.Equival({0, 0, -1, 0, -1, 0}));
}

TEST(Plane3D, ResizePlaneKeepsTheOppositeCorner)
{
    const ThxPoint3D center{50, 50, 0};
    struct TCase {
        ThxPoint3D From;
        ThxPlane3D Result;
    };
    // The dragged corner moves by (3, 4) and the one across from it stays. From the left bottom
    // corner the origin takes only the 3: width 100 - 3 = 97, height 100 + 4 = 104.
    const TCase cases[] = {
        {{0, 0, 0}, {{3, 4, 0}, Axial, 97, 96, 1, 1}},
        {{0, 100, 0}, {{3, 0, 0}, Axial, 97, 104, 1, 1}},
        {{100, 100, 0}, {{0, 0, 0}, Axial, 103, 104, 1, 1}},
        {{100, 0, 0}, {{0, 4, 0}, Axial, 103, 96, 1, 1}},
    };
    for (const TCase &c : cases) {
        ThxPlane3D plane{{0, 0, 0}, Axial, 100, 100, 1, 1};
        plane.ResizePlane(center, c.From, {c.From.X + 3, c.From.Y + 4, 0});
        EXPECT_EQ(plane.Origin, c.Result.Origin);
        EXPECT_EQ(plane.Width, c.Result.Width);
        EXPECT_EQ(plane.Height, c.Result.Height);
    }
}

TEST(Plane3D, DistancesAndVoxelOffsets)
{
    ThxPlane3D plane{{1, 2, 3}, Axial, 10, 10, 1, 1};
    EXPECT_FLOAT_EQ(plane.DistancePointPlane({9, 9, 10}), -7);
    EXPECT_FLOAT_EQ(plane.GetDistanceFromCenterSystemCoordinat(), 3);
    ExpectNear(plane.GetCrossingPerpendicularPoint({9, 9, 10}), {9, 9, 3});
    plane.MoveInMPRPlane({1, 1}, {3, 5});
    ExpectNear(plane.Origin, {3, 6, 3});
    TVoxelCoordArray voxels;
    // A thickness of 4 reaches 2 to each side: the plane itself first, then along the normal, then
    // against it.
    plane.GetVoxelsThicknessNormal(voxels, 4, 1);
    EXPECT_EQ(voxels, (TVoxelCoordArray{{0, 0, 0}, {0, 0, 1}, {0, 0, 2}, {0, 0, -1}, {0, 0, -2}}));
    // Half of 0.5 is less than a step, and a step of 0 leads nowhere, so just the plane itself
    // remains in the refilled array.
    plane.GetVoxelsThicknessNormal(voxels, 0.5f, 1);
    EXPECT_EQ(voxels.size(), 1u);
    plane.GetVoxelsThicknessNormal(voxels, 4, 0);
    EXPECT_EQ(voxels.size(), 1u);
}

TEST(PlaneGeometry, Segments)
{
    EXPECT_TRUE(Segments2DIntersect({0, 0, 10, 10}, {0, 10, 10, 0}));
    EXPECT_FALSE(Segments2DIntersect({0, 0, 4, 4}, {0, 10, 10, 0}));
    EXPECT_FALSE(Segments2DIntersect({0, 0, 10, 10}, {2, 2, 5, 5}));
    const TRectF rect{0, 0, 10, 10};
    EXPECT_TRUE(LineIntersectsRect({-5, 5, 15, 6}, rect));
    EXPECT_TRUE(LineIntersectsRect({2, 2, 3, 3}, rect));
    EXPECT_FALSE(LineIntersectsRect({-5, 5, -1, 6}, rect));
    EXPECT_EQ(ProjectPointOnLine2D({4, 0, 4, 9}, {7, 3}), (TPointF{4, 3}));
    EXPECT_EQ(ProjectPointOnLine2D({0, 0, 10, 10}, {0, 4}), (TPointF{2, 2}));
    EXPECT_EQ(PointProjectionOnLine({0, 0}, {10, 10}, {0, 4}), (TPointF{2, 2}));
    EXPECT_EQ(PointProjectionOnLine({1, 1}, {1, 1}, {0, 4}), (TPointF{0, 4}));

    TPointF crossing;
    // The points only give directions: the lines meet at (5, 5), beyond both pairs. Parallel ones
    // also clear the earlier result.
    EXPECT_TRUE(LinesIntersection({0, 0}, {1, 1}, {0, 10}, {1, 9}, crossing));
    EXPECT_EQ(crossing, (TPointF{5, 5}));
    EXPECT_FALSE(LinesIntersection({0, 0}, {1, 1}, {0, 1}, {1, 2}, crossing));
    EXPECT_EQ(crossing, TPointF{});
}

TEST(PlaneGeometry, AnglesAndShifts)
{
    EXPECT_NEAR(AngleBetweenSegments({0, 0}, {5, 0}, {1, 1}, {1, 8}), 90, 1e-6);
    EXPECT_EQ(AngleBetweenSegments({0, 0}, {0, 0}, {1, 1}, {1, 8}), 0);
    for (int i = 1; i < 200; ++i) { // parallel ones never leave the range of the cosine
        // Rounding can lift the cosine just above 1, where acos gives NaN.
        const float x = 0.1f * i, y = 0.37f * i;
        EXPECT_NEAR(AngleBetweenSegments({0, 0}, {x, y}, {0, 0}, {x, y}), 0, 1e-3);
    }
    const TPointF up = PolarPoint({10, 10}, 5, std::numbers::pi / 2);
    EXPECT_NEAR(up.Y, 5, 1e-5);
    EXPECT_EQ(ExtendLinePoint({0, 0}, {6, 8}, 5), (TPointF{9, 12}));
    EXPECT_EQ(ShiftPointPerpendicular({0, 0}, {10, 0}, {3, 3}, 2), (TPointF{3, 5}));
    // 4 off the line or 4 past an end is near, 6 off or 7 past is not, so the limit lies between.
    EXPECT_TRUE(PointNearSegment({10, 4}, {0, 0}, {100, 0}));
    EXPECT_TRUE(PointNearSegment({-4, 0}, {0, 0}, {100, 0}));
    EXPECT_FALSE(PointNearSegment({10, 6}, {0, 0}, {100, 0}));
    EXPECT_FALSE(PointNearSegment({107, 0}, {0, 0}, {100, 0}));
}

TEST(ViewArea, CanvasAndBack)
{
    const TImageViewArea area{{-30, 12}, 2.5, zmPrevSet};
    // Zoom first, then the offset: 20 x 2.5 - 30 = 20 and 8 x 2.5 + 12 = 32. Printing scales this
    // canvas point and adds the origin: 100 + 20 x 3 = 160.
    const TPointF canvas = ImageToCanvasPoint({20, 8}, area, 2.5f);
    EXPECT_EQ(canvas, (TPointF{20, 32}));
    EXPECT_EQ(CanvasToImagePoint(canvas, area, 2.5f), (TPointF{20, 8}));
    EXPECT_EQ(ImageToPrintPoint({20, 8}, area, 2.5f, 100, 200, 3, 4), (TPointF{160, 328}));
    // The same view seen from its first visible point.
    const TImageCanvasPos pos{{12.8f, 0}, {2, 12}};
    // (20 - 2) / 2.5 + 12.8 = 20; the area's offset of -30 is 2 - 12.8 x 2.5.
    EXPECT_NEAR(CanvasToImagePosF(canvas, pos, 2.5).X, 20, 1e-5);
    EXPECT_EQ(ShiftZoomPointPos({20, 32}, pos, 2.5), (TPoint{50, 20}));
}

TEST(ViewArea, LabelLinkLeavesFromTheNearestCorner)
{
    const TImageViewArea area;
    const TRect label{100, 50, 160, 70};
    int index = 7;
    EXPECT_EQ(FindLabelLinkCorner({}, label, index, area), laLeftBottom);
    EXPECT_EQ(index, 7);
    const TPointF points[] = {{0, 0}, {161, 71}, {159, 69}};
    EXPECT_EQ(FindLabelLinkCorner(points, label, index, area), laRightBottom);
    EXPECT_EQ(index, 1); // the first of two equally near ones
    // The sign and the fraction drop out: 4.2 times 3 gives 12. For 40 the result does not fall
    // below the 3 itself.
    EXPECT_EQ(ScaleByThousands(-4200, 3), 12);
    EXPECT_EQ(ScaleByThousands(40, 3), 3);
}
