/*
 * Plays mouse input to the draw objects of an image and checks which objects are made, moved or
 * left alone. Click and Drag take positions in pixels of the unturned image and convert them to
 * screen positions through ImageCood(), so the same test data serves however the image is turned
 * or flipped. The mouse handlers return true where they leave the event unused and false where an
 * object is taken hold of.
 */
#include "imaging/test_images.h"

#include <gtest/gtest.h>

namespace {

constexpr int Width = 200, Height = 120;

class DrawObjectEditing : public testing::Test {
protected:
    DrawObjectEditing() : Source(Width, Height, 8, {TBytes(Width * Height, 60)}), Image(Source.Image())
    {
        // No offset and a zoom of 2, so image point (10, 10) is at (20, 20) on the screen.
        Image.UpdateCood(0, 0, 2);
    }
    void Click(float x, float y, Qt::MouseButton button = Qt::LeftButton)
    {
        const TPoint mouse = Image.ImageCood().Bmp2Scr({x, y});
        Objects.MouseDown(button, mouse, 0);
        Objects.MouseUp(button, mouse);
    }
    // From one pixel of the unturned image to another.
    void Drag(TPointF from, TPointF to)
    {
        // The release comes at a place that no move has reached, so MouseUp has to carry the
        // object the second half of the way.
        const TCoodZoom cood = Image.ImageCood();
        Objects.MouseDown(Qt::LeftButton, cood.Bmp2Scr(from), 0);
        Objects.MouseMove(cood.Bmp2Scr({(from.X + to.X) / 2, (from.Y + to.Y) / 2}));
        Objects.MouseUp(Qt::LeftButton, cood.Bmp2Scr(to));
    }
    std::vector<TPointF> Box() const
    {
        const TDicomDrawObject &box = *Objects.GetDrawObject(0);
        return {box.Point(0), box.Point(1)};
    }

    TTestImage Source;
    // Members are initialised in the order of their declaration: Image refers into Source and
    // Objects into Image, so this order must stay.
    TDicomImage &Image;
    TDicomDrawObjects &Objects = Image.DrawObjects();
};

} // namespace

TEST_F(DrawObjectEditing, MakesObjectsByClicks)
{
    // Left clicks come first, then right clicks; Points is what the finished object keeps. Five
    // left clicks and a right one leave a ldmiPoly of 5 points, while one of each leaves no object
    // at all. A rectangle gets both its points from a single click.
    const struct {
        TLeaderMouserInspect Kind;
        int Clicks, RightClicks, Points;
    } cases[] = {
        {ldmiRuler, 2, 0, 2},   {ldmiAngle, 3, 0, 3},   {ldmiROI_Rect, 1, 0, 2}, {ldmiPoly, 5, 1, 5},
        {ldmiPolyonA, 2, 2, 4}, {ldmiPolyonV, 3, 1, 3}, {ldmiPoly, 1, 1, 0}, // too few to stay
    };
    for (const auto &c : cases) {
        Objects.RemoveAll();
        Objects.SetLeaderMouserInspect(c.Kind);
        for (int i = 0; i < c.Clicks + c.RightClicks; ++i) {
            // Looked at before each click: nothing is being made before the first one, and the
            // object stays open until the last.
            EXPECT_EQ(Objects.ObjectInserting(), i > 0) << c.Kind;
            Click(10.0F * static_cast<float>(i + 1), 10, i < c.Clicks ? Qt::LeftButton : Qt::RightButton);
        }
        EXPECT_FALSE(Objects.ObjectInserting()) << c.Kind;
        EXPECT_EQ(Objects.GetCount(), c.Points > 0);
        EXPECT_EQ(c.Points > 0 ? Objects.GetDrawObject(0)->GetCount() : 0, c.Points) << c.Kind;
    }
    EXPECT_TRUE(Objects.MouseDown(Qt::RightButton, {1, 1}, 0));
}

TEST_F(DrawObjectEditing, ForgetsWhatIsRemovedWhileItIsMade)
{
    Objects.SetLeaderMouserInspect(ldmiReferenceLine);
    Click(5, 5);
    // Removes the line while it still waits for its second point; the move that follows must not
    // touch the removed object. The same is then tried by way of the selection.
    Image.ClearTopoLine();
    Objects.MouseMove({9, 9});
    Click(5, 5);
    Objects.RemoveSelectedDrawObject();
    Objects.MouseMove({9, 9});
    Click(5, 5);
    Objects.SetLeaderMouserInspect(ldmiNone); // one point is no line
    EXPECT_EQ(Objects.GetCount(), 0);
    EXPECT_TRUE(Objects.MouseUp(Qt::LeftButton, {9, 9}));

    Objects.SetLeaderMouserInspect(ldmiArrow);
    // Called in the middle of the click that finishes the arrow. When it returns, the object that
    // the text was meant for is gone, so nothing may be written to it.
    Objects.OnAskText = [&] {
        Objects.RemoveAll(); // by another window, while the question is open
        return QString("text");
    };
    Click(5, 5);
    Click(50, 50);
    EXPECT_EQ(Objects.GetCount(), 0);
}

TEST_F(DrawObjectEditing, PullsWhatTheMouseHoldsHoweverTheImageLies)
{
    // Each drag starts from the box (20, 30) to (100, 80). A corner moves two sides, an edge one,
    // and the inside the whole box: from (80, 60) to (84, 62) shifts both points by (4, 2).
    const struct {
        TPointF From, To;
        std::vector<TPointF> Box;
    } cases[] = {
        {{20, 30}, {24, 36}, {{24, 36}, {100, 80}}}, // first point
        {{20, 80}, {24, 86}, {{24, 30}, {100, 86}}}, // the corners between
        {{100, 30}, {106, 36}, {{20, 36}, {106, 80}}},
        {{80, 30}, {80, 36}, {{20, 36}, {100, 80}}}, // edges
        {{100, 60}, {106, 60}, {{20, 30}, {106, 80}}},
        {{80, 80}, {80, 86}, {{20, 30}, {100, 86}}},
        {{20, 70}, {26, 70}, {{26, 30}, {100, 80}}},
        {{80, 60}, {84, 62}, {{24, 32}, {104, 82}}}, // all of it
    };
    // Four turns, each with and without a flip, are all the ways an image can lie. The expected
    // boxes stay the same, since points are kept in unturned pixels.
    for (int lie = 0; lie < 8; ++lie) {
        Image.SetRotate(lie % 4);
        Image.SetHozFlip(lie >= 4);
        for (const auto &c : cases) {
            Objects.RemoveAll();
            TDicomDrawObject &box = Objects.Add(ldmiROI_Rect);
            box.AddPoint(20, 30);
            box.AddPoint(100, 80);
            // Far from the box, so that no drag catches the label instead.
            box.TextPoint = {170, 100};
            Drag(c.From, c.To);
            EXPECT_EQ(Box(), c.Box) << lie << ' ' << c.From.X << ' ' << c.From.Y;
            // All pixels are 60, so the text shows that the region was measured.
            EXPECT_TRUE(box.CalText.starts_with("AV:60"));
        }
    }
}

TEST_F(DrawObjectEditing, LeavesFixedObjectsAlone)
{
    TDicomDrawObject &line = Objects.Add(ldmiReferenceLine);
    line.AddPoint(10, 10);
    line.AddPoint(50, 10);
    line.CanNotMove = line.CanNotResize = true;
    // At zoom 2 this is the first point of the line, where a press would otherwise resize or move
    // it.
    EXPECT_TRUE(Objects.MouseDown(Qt::LeftButton, {20, 20}, 0));
    line.CanNotMove = false;
    // Image point (20, 10), between the ends, where the line can be moved although its ends stay
    // fixed.
    EXPECT_FALSE(Objects.MouseDown(Qt::LeftButton, {40, 20}, 0));
    EXPECT_TRUE(Objects.MouseDown(Qt::LeftButton, {40, 20}, 1)); // of another frame
}
