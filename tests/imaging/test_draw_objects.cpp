/*
 * Checks what draw objects measure, that they stay on their pixels when the image is turned or
 * flipped, and how they are stored in presentation states and read back. The fixture's image has
 * pixels that count upwards and a known spacing, so lengths, areas and averages can be worked out
 * by hand. Objects keep their points in unturned pixels; a stored state has them in the pixels as
 * written, and reading it into a turned image turns them back. DCMTK programs serve as a second
 * reader of the states.
 */
#include "imaging/test_images.h"
#include "support/programs.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

constexpr int Width = 8, Height = 6;

class DrawObjects : public testing::Test {
protected:
    DrawObjects() : Source(Width, Height, 8, {Ramp()})
    {
        // A presentation state names the study and series of the image it belongs to.
        Source.Attributes.AddVariant(0x0010, 0x0010, "Test^Picture");
        Source.Attributes.AddVariant(0x0020, 0x000D, "1.2.5");
        Source.Attributes.AddVariant(0x0020, 0x000E, "1.2.6");
        // With 1 mm per pixel, ten pixels are one centimetre.
        SetSpacing(1, 1);
    }
    static TBytes Ramp()
    {
        TBytes pixels;
        // A value tells its place: row * 8 + column, counted from 0, so 19 is row 2, column 3.
        for (int i = 0; i < Width * Height; ++i)
            pixels.push_back(static_cast<std::uint8_t>(i));
        return pixels;
    }
    // The distance between rows comes first, as in the element itself.
    void SetSpacing(double y, double x) // millimetres
    {
        Source.Attributes.Add(0x0028, 0x0030).SetAsFloat(0, y);
        Source.Attributes.Add(0x0028, 0x0030).SetAsFloat(1, x);
    }
    TDicomDrawObjects &Objects() { return Source.Image().DrawObjects(); }
    TDicomDrawObject &Add(TLeaderMouserInspect kind, const std::vector<TPointF> &points)
    {
        TDicomDrawObject &object = Objects().Add(kind);
        for (const TPointF point : points)
            object.AddPoint(point.X, point.Y);
        return object;
    }

    TTestImage Source;
};

std::vector<TPointF> PointsOf(const TDicomDrawObject &object)
{
    std::vector<TPointF> points;
    for (int i = 0; i < object.GetCount(); ++i)
        points.push_back(object.Point(i));
    return points;
}

} // namespace

TEST_F(DrawObjects, SayWhatTheyMeasure)
{
    const std::vector<TPointF> square{{0, 0}, {10, 0}, {10, 10}, {0, 10}};
    // The ruler from (0, 0) to (3, 4) is 5 pixels or 0.50 cm long. The ratio W/H is left out when
    // the height is 0. The same square gives 3.00 as an open line and 4.00 as a closed outline. An
    // angle has its vertex at the middle point and stays without text until the third is there.
    // For the cross, the second line is the root of 50, or 7.07 mm, which gives 0.71 and the ratio
    // 1.41.
    const struct {
        TLeaderMouserInspect Kind;
        std::vector<TPointF> Points;
        const char *Text;
    } cases[] = {
        {ldmiRuler, {{0, 0}, {3, 4}}, "0.50CM"},
        {ldmiRulerCalc, {{0, 0}, {3, 4}}, "1.00CM"},
        {ldmiRulerVerHiz, {{0, 0}, {3, 4}}, "0.50CM\r\n,W:0.30\r\n,H:0.40,W/H:0.75"},
        {ldmiRulerVerHiz, {{0, 0}, {4, 0}}, "0.40CM\r\n,W:0.40\r\n,H:0.00"},
        {ldmiPoly, square, "3.00CM"},
        {ldmiPolyonA, square, "L:4.00CM\r\n;AREA:1.00"},
        {ldmiPolyonV, {{0, 0}, {0, 30}, {10, 30}, {10, 0}}, "V:10.35"},
        {ldmiAngle, {{5, 0}, {0, 0}, {0, 2}}, "a=90.00D"},
        {ldmiAngle, {{5, 0}, {0, 0}}, ""},
        {ldmiCross,
         {{0, 0}, {10, 0}, {0, 0}, {-5, 5}},
         "L1:1.00CM\r\n,L2:0.71CM\r\n,L1/L2:1.41\r\n,Angle:135.00"},
        {ldmiCross, {{0, 0}, {10, 0}}, "L1:1.00CM"},
        {ldmiArrow, square, ""},
    };
    for (const auto &c : cases)
        EXPECT_EQ(Add(c.Kind, c.Points).Calc2Text(), c.Text);
    Source.Image().SetRulerUnit(ruMillimeter);
    // Changing the unit renews the texts of objects that are already there; index 0 is the first
    // ruler above.
    EXPECT_EQ(Objects().GetDrawObject(0)->CalText, "5.00MM");
}

TEST_F(DrawObjects, MeasureAcrossPixelsThatAreNotSquare)
{
    // Rows are 2 mm apart and columns 1 mm, so 5 rows are as long as 10 columns.
    SetSpacing(2, 1);
    EXPECT_EQ(Add(ldmiRuler, {{0, 0}, {0, 5}}).Calc2Text(), "1.00CM");
    EXPECT_EQ(Add(ldmiRuler, {{0, 0}, {10, 0}}).Calc2Text(), "1.00CM");
    EXPECT_EQ(Add(ldmiPolyonA, {{0, 0}, {10, 0}, {10, 5}, {0, 5}}).Calc2Text(), "L:4.00CM\r\n;AREA:1.00");
}

TEST_F(DrawObjects, MeasureTheSamePixelsHoweverTheImageLies)
{
    // These references are used after further calls of Add, so objects must not move in memory
    // when the list grows.
    const TDicomDrawObject &rectangle = Add(ldmiROI_Rect, {{2, 3}, {4, 4}});
    // Cut to the image, this leaves column 1 with the values 0, 8, 16, 24, 32, 40, whose mean is
    // 20.
    const TDicomDrawObject &beyond = Add(ldmiROI_Rect, {{-1e9F, 0}, {1, 1e9F}});
    const TDicomDrawObject &circle = Add(ldmiROI_Cycle, {{2, 2}, {4, 4}});
    TDicomImage &image = Source.Image();
    // The image turns at each step and is flipped at some, so that turns and flips meet in
    // changing order. The first round measures the unturned image.
    for (int step = 0; step < 12; ++step) {
        // columns 2 to 4 of rows 3 and 4, counted from 1
        EXPECT_DOUBLE_EQ(rectangle.CalAverage().AV, (17 + 18 + 19 + 25 + 26 + 27) / 6.0) << step;
        // Six pixels of 0.1 x 0.1 cm.
        EXPECT_DOUBLE_EQ(rectangle.CalAverage().AR, 0.06);
        EXPECT_DOUBLE_EQ(beyond.CalAverage().AV, (0 + 40) / 2.0);
        EXPECT_DOUBLE_EQ(circle.CalAverage().AV, (18 + 25 + 26 + 27) / 4.0);
        image.SetRotate(step + 1);
        if (step % 3 == 0)
            image.SetHozFlip(!image.HozFlip());
        if (step % 4 == 1)
            image.SetVerFlip(!image.VerFlip());
    }
}

TEST_F(DrawObjects, LieOnTheirPixelsHoweverTheImageLies)
{
    // Pixel 19 is at column 3, row 2; the object points at its middle.
    const TDicomDrawObject &object = Add(ldmiArrow, {{3.5F, 2.5F}});
    TDicomImage &image = Source.Image();
    // Pixel (3, 2) now covers 112 to 115 by 58 to 61 on the screen. Its middle is at (114, 60),
    // and the whole-number division below leads back to (3, 2).
    image.UpdateCood(100, 50, 4);
    for (int step = 0; step < 12; ++step) {
        const TPoint screen = object.ScreenPoint(0);
        EXPECT_EQ(image.getPixelValue(nullptr, (screen.X - 100) / 4, (screen.Y - 50) / 4), 19) << step;
        const TPointF back = image.ImageCood().Scr2Bmp(screen);
        // Screen positions are whole numbers, so the way back is not exact.
        EXPECT_NEAR(back.X, 3.5F, 0.5F);
        EXPECT_NEAR(back.Y, 2.5F, 0.5F);
        image.SetRotate(step + 1);
        if (step % 3 == 0)
            image.SetHozFlip(!image.HozFlip());
        if (step % 4 == 1)
            image.SetVerFlip(!image.VerFlip());
    }
}

TEST_F(DrawObjects, AreStoredOnThePixelsThatAreStored)
{
    TDicomImage &image = Source.Image();
    Add(ldmiRuler, {{1, 1}, {4, 5}}).TextPoint = {2, 3};
    Add(ldmiReferenceLine, {{1, 1}, {4, 5}}); // belongs to no state
    Add(ldmiText, {{1, 2}, {6, 4}}).UserText = "note";
    image.SetRotate(1);
    // Puts the state into the attributes of the image, so it has to come before the object is
    // saved.
    image.SavePresentationSate();

    TMemoryStream file;
    Source.Object.SaveToStream(file);
    TDicomDataset read;
    read.LoadFromStream(file, false);
    const TDicomDrawObjects &again = read.Attributes().ImageData()->DrawObjects();
    ASSERT_EQ(again.GetCount(), 2);
    const TDicomDrawObject &ruler = *again.GetDrawObject(0), &text = *again.GetDrawObject(1);
    EXPECT_EQ(ruler.Kind(), ldmiRuler);
    // The stored pixels are turned, so the points are too: (x, y) becomes (y, 8 - x), and (4, 5)
    // is stored as (5, 4).
    EXPECT_EQ(PointsOf(ruler), (std::vector<TPointF>{{1, Width - 1}, {5, Width - 4}}));
    EXPECT_EQ(ruler.TextPoint, (TPointF{3, Width - 2}));
    EXPECT_EQ(ruler.CalText, "0.50CM");
    EXPECT_EQ(text.UserText, "note");

    // The turned image itself takes them back where they were.
    image.SetPresentationSate(*Source.Attributes.GetItem(0x2813, 0x2000)->GetAttributes(0));
    EXPECT_EQ(PointsOf(*Objects().GetDrawObject(0)), (std::vector<TPointF>{{1, 1}, {4, 5}}));
}

TEST_F(DrawObjects, OfAStateAreTakenWithCare)
{
    Add(ldmiPoly, {{1, 1}, {4, 5}, {2, 2}});
    TDicomImage &image = Source.Image();
    const auto state = image.CreatePresentationStateEx();
    state->Remove(0x0070, 0x005A); // without a displayed area too
    // Both references lead into the state, so each edit below acts on the state that is applied
    // next.
    TDicomAttributes &item = *state->GetItem(0x0070, 0x0001)->GetAttributes(0);
    TDicomAttributes &graphic = *item.GetItem(0x0070, 0x0009)->GetAttributes(0);

    // A negative number of points gives an object without points, and nothing is read for it.
    graphic.AddVariant(0x0070, 0x0021, -5);
    image.SetPresentationSate(*state);
    EXPECT_EQ(Objects().GetDrawObject(0)->GetCount(), 0);

    // The data holds three pairs; the fourth point must be the default one and not come from
    // beyond the data.
    graphic.AddVariant(0x0070, 0x0021, 4); // one more than there are
    image.SetPresentationSate(*state);
    EXPECT_EQ(Objects().GetDrawObject(0)->GetCount(), 4);
    EXPECT_EQ(Objects().GetDrawObject(0)->Point(3), TPointF());

    // Index 1 is the y of the first point. One coordinate that is not a number drops the whole
    // object.
    graphic.GetItem(0x0070, 0x0022)->SetAsFloat(1, NAN);
    image.SetPresentationSate(*state);
    EXPECT_EQ(Objects().GetCount(), 0);

    // Valid again, so that just the foreign image reference can be what keeps the object out.
    graphic.GetItem(0x0070, 0x0022)->SetAsFloat(1, 1);
    item.GetItem(0x0008, 0x1140)->GetAttributes(0)->AddVariant(0x0008, 0x1155, "9.9"); // of another image
    image.SetPresentationSate(*state);
    EXPECT_EQ(Objects().GetCount(), 0);
}

TEST_F(DrawObjects, AreUnderstoodByOthers)
{
    Add(ldmiPoly, {{1, 1}, {4, 5}, {2, 2}});
    Add(ldmiText, {{1, 2}, {6, 4}}).UserText = "note";
    // The folder is deleted with this variable, so the files last as long as the test runs.
    const QTemporaryDir folder;
    const QString file = folder.filePath("state.dcm");
    Source.Image().CreatePresentationState()->SaveToFile(file);
    // dcmpschk checks a presentation state against the standard and reports the result in its
    // output.
    const QByteArray report = RunProgram("dcmpschk", {file});
    EXPECT_TRUE(report.contains("Test passed")) << report.constData();

    // Kinds that only this system has do not keep others from the rest.
    Add(ldmiRuler, {{1, 1}, {4, 5}});
    Source.Object.SaveToFile(folder.filePath("image.dcm"));
    Source.Image().CreatePresentationState()->SaveToFile(file);
    // dcmp2pgm renders the image through the state, so it has to read a state that also holds the
    // ruler.
    RunProgram("dcmp2pgm", {"-p", file, folder.filePath("image.dcm"), folder.filePath("picture.pgm")});
}

TEST_F(DrawObjects, AreCopiedFrameByFrame)
{
    Add(ldmiRuler, {{1, 1}, {4, 5}});
    Add(ldmiRuler, {{2, 2}, {4, 5}}).RelateFrameIndex = 2;
    Add(ldmiSelectRect, {{3, 3}, {4, 5}}).RelateFrameIndex = 2;
    // Source and target are the same list, which grows while it is copied. Of the two objects on
    // frame 2 the ruler is copied and the selection rectangle is not, so 3 objects become 4, and
    // the copy belongs to frame 0.
    Objects().CopyFrom(Objects(), 2);
    ASSERT_EQ(Objects().GetCount(), 4);
    EXPECT_EQ(Objects().GetDrawObject(3)->Point(0), (TPointF{2, 2}));
    EXPECT_EQ(Objects().GetDrawObject(3)->RelateFrameIndex, 0);
}

TEST_F(DrawObjects, FindTheSliceOfALine)
{
    Add(ldmiReferenceLine, {{0, 2}, {7, 2}}).ImageNumber = 5;
    Add(ldmiReferenceLine, {{0, 4}, {7, 4}}).ImageNumber = 6;
    const TDicomImage &image = Source.Image();
    EXPECT_EQ(image.GetTopoLine(3, 3), 6); // the later of two that are near
    EXPECT_EQ(image.GetTopoLine(3, 0), 5);
    // Distance counts to the line between its two points: (20, 3) is one row from both lines if
    // they went on, but 13 columns beyond their ends.
    EXPECT_EQ(image.GetTopoLine(20, 3), -1);
}
