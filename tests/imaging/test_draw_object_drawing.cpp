/*
 * Draws the objects of an image onto a black picture, paper or 16-bit film and checks where
 * something appears, without comparing whole pictures. Add puts an object into the list of the
 * Source image, Draw paints that list through a TPainterTarget, and Drawn reduces the result to a
 * rectangle. The image's own pixels are not painted, so what is not black comes from an object.
 */
#include "imaging/bitmap16.h"
#include "imaging/draw/draw_target.h"
#include "imaging/test_images.h"

#include <QPainter>

#include <gtest/gtest.h>

namespace {

constexpr int Width = 120, Height = 80;

class DrawObjectDrawing : public testing::Test {
protected:
    DrawObjectDrawing() : Source(Width, Height, 8, {TBytes(Width * Height, 60)}) {}
    TDicomDrawObject &Add(TLeaderMouserInspect kind, const std::vector<TPointF> &points)
    {
        TDicomDrawObject &object = Source.Image().DrawObjects().Add(kind);
        for (const TPointF point : points)
            object.AddPoint(point.X, point.Y);
        return object;
    }
    QImage Draw(TDrawTargetKind kind = dtBitmap32)
    {
        // Takes the present size of the image, since a quarter turn makes it 80 x 120.
        QImage picture(Source.Image().Width(), Source.Image().Height(), QImage::Format_RGB32);
        picture.fill(Qt::black);
        // Declared after the picture, so it is destroyed first; Qt needs a paint device to outlive
        // its painter.
        QPainter canvas(&picture);
        TPainterTarget target(canvas, picture.width(), picture.height(), kind);
        Source.Image().DrawObjects().DrawAll(target);
        return picture;
    }

    TTestImage Source;
};

// Around all pixels that are not black.
QRect Drawn(const QImage &picture)
{
    // Starts as a null rectangle, which adds nothing to a union, so a picture that stayed black
    // gives an empty result.
    QRect drawn;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            if (picture.pixelColor(x, y) != Qt::black)
                drawn |= QRect(x, y, 1, 1);
    return drawn;
}

} // namespace

TEST_F(DrawObjectDrawing, FollowsTheTurnedImage)
{
    Add(ldmiROI_Rect, {{10, 20}, {40, 30}});
    EXPECT_EQ(Drawn(Draw()), QRect(QPoint(10, 20), QPoint(40, 30)));
    Source.Image().SetRotate(1);
    // Points keep their unturned coordinates and are mapped when drawn: (x, y) goes to (y, Width -
    // x), so (10, 20) lands on (20, 110).
    EXPECT_EQ(Drawn(Draw()), QRect(QPoint(20, Width - 40), QPoint(30, Width - 10)));
    Source.Image().SetVerFlip(true);
    // The flip acts on the turned picture, 120 high: rows 80 and 110 become 40 and 10.
    EXPECT_EQ(Drawn(Draw()), QRect(QPoint(20, 10), QPoint(30, 40)));
}

TEST_F(DrawObjectDrawing, EndsWhateverTheCoordinates)
{
    // Close to the largest float, so the distance between -far and far is already infinite.
    constexpr float far = 3e38F;
    for (int kind = ldmiNone; kind <= ldmiQuantitativeCoronaryAnaliysis; ++kind) {
        for (const int count : {0, 1, 2, 3, 4}) {
            // Each kind gets the first 0 to 4 of these points, and so also fewer than it may need.
            const std::vector<TPointF> points{{-far, -5}, {far, far}, {5, -far}, {10, 10}};
            TDicomDrawObject &object =
                Add(static_cast<TLeaderMouserInspect>(kind), {points.begin(), points.begin() + count});
            object.CalText = "1.00CM";
            object.UserText = "text";
            object.LabelPosition = dlmFreeMove;
        }
    }
    // Nothing is compared from here on: the test passes when drawing comes to an end on all three
    // targets.
    Draw();
    Draw(dtCanvas);
    TDicomBitmap16 film;
    film.SetSize(Width, Height);
    TBitmap16Target target(film);
    Source.Image().DrawObjects().DrawAll(target);
}

TEST_F(DrawObjectDrawing, PutsTheTextsIntoALegend)
{
    // Two objects belong to frame 1, and just the last, at index 2, to the frame that is drawn.
    for (const int frame : {1, 1, 0})
        Add(ldmiNone, {{2, 2}}).RelateFrameIndex = frame;
    TDicomDrawObject &shown = *Source.Image().DrawObjects().GetDrawObject(2);
    shown.Name = "name";
    EXPECT_TRUE(Drawn(Draw(dtCanvas)).isEmpty()); // paper shows only what was measured
    EXPECT_FALSE(Drawn(Draw()).isEmpty());
    EXPECT_EQ(shown.TextIndex, 0);
    Source.Image().DrawObjects().SetLabelPosition(dlmBottomOfImage);
    // TextIndex is set while drawing, so each change of position needs a Draw before it can be
    // read. It is positive for a legend at the bottom, negative for one at the top and 0 without a
    // legend.
    Draw();
    EXPECT_EQ(shown.TextIndex, 3);
    Source.Image().DrawObjects().SetLabelPosition(dlmTopOfImage);
    Draw();
    EXPECT_EQ(shown.TextIndex, -3);
}
