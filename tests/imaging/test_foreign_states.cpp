/*
 * Applies presentation states made by DCMTK's command line programs to an image of two frames and
 * checks which objects appear, where they are drawn and how they are saved again. The fixture
 * writes the image to a temporary folder and derives a state file from it. A test then edits that
 * file with Change, loads it with Apply and measures the picture with Drawn. Edits pile up in the
 * one file for the length of a test, so a later step starts from what the earlier ones left.
 */
#include "imaging/draw/draw_target.h"
#include "imaging/test_images.h"
#include "support/programs.h"

#include <QPainter>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

constexpr int Width = 80, Height = 60;

// Presentation states that DCMTK's programs have written for an image of several frames.
class ForeignStates : public testing::Test {
protected:
    ForeignStates() : Source(Width, Height, 8, {TBytes(Width * Height, 60), TBytes(Width * Height, 90)})
    {
        // These elements have to be set before the image is saved, because dcmpsmk derives the
        // state from the saved file.
        Source.Attributes.AddVariant(0x0020, 0x000D, "1.2.5");
        Source.Attributes.AddVariant(0x0020, 0x000E, "1.2.6");
        Source.Attributes.AddVariant(0x0028, 0x1050, 70);
        Source.Attributes.AddVariant(0x0028, 0x1051, 40);
        Source.Attributes.Add(0x0028, 0x0030).SetAsFloat(0, 1);
        Source.Attributes.Add(0x0028, 0x0030).SetAsFloat(1, 1);
        Source.Object.SaveToFile(Folder.filePath("image.dcm"));
        RunProgram("dcmpsmk", {Folder.filePath("image.dcm"), Folder.filePath("state.dcm")});
    }
    // Edits the state file in place: -i inserts an element, or overwrites it if it is there, and
    // creates the sequence items on its path. What a call doesn't name stays as it was, so a new
    // graphic with index 0 takes the place of the last one.
    void Change(const QStringList &elements)
    {
        QStringList arguments{"-nb"};
        for (const QString &element : elements)
            arguments << "-i" << element;
        RunProgram("dcmodify", arguments << Folder.filePath("state.dcm"));
    }
    // Reads the state file afresh, so it has to follow Change. The returned reference belongs to
    // the image in Source, not to the local data set, which is gone by then.
    TDicomDrawObjects &Apply()
    {
        TDicomDataset state;
        state.LoadFromFile(Folder.filePath("state.dcm"), false);
        Source.Image().SetPresentationSate(state.Attributes());
        return Source.Image().DrawObjects();
    }
    // Around everything that is drawn on a frame.
    QRect Drawn(int frame)
    {
        QImage picture(Width, Height, QImage::Format_RGB32);
        picture.fill(Qt::black);
        QPainter canvas(&picture);
        TPainterTarget target(canvas, Width, Height, dtBitmap32);
        // The labels would widen the measured rectangle, so they are emptied in the objects
        // themselves. A test that looks at CalText has to do so before it calls Drawn, or apply
        // the state again.
        for (int i = 0; i < Source.Image().DrawObjects().GetCount(); ++i)
            Source.Image().DrawObjects().GetDrawObject(i)->CalText.clear();
        Source.Image().DrawObjects().DrawAll(target, frame);
        canvas.end();
        QRect drawn;
        // Joins the bright pixels one by one. If nothing was drawn, the rectangle stays null, and
        // the tests rely on that to tell an empty frame.
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < Width; ++x)
                if (picture.pixelColor(x, y).red() > 128)
                    drawn |= QRect(x, y, 1, 1);
        return drawn;
    }

    const QTemporaryDir Folder;
    TTestImage Source;
};

// Gives the dcmodify assignments for one graphic item. The number of points follows from the
// separators: "10\20\40\20\40\50" has five, hence six values and three points.
QStringList Graphic(int index, const char *type, const char *data, const char *units = "PIXEL")
{
    const QString item = "(0070,0001)[0].(0070,0009)[" + QString::number(index) + "].";
    return {item + "(0070,0005)=" + units, item + "(0070,0020)=2",
            item + "(0070,0021)=" + QString::number((QString(data).count('\\') + 1) / 2),
            item + "(0070,0022)=" + data, item + "(0070,0023)=" + type};
}

} // namespace

TEST_F(ForeignStates, ShowWhatTheyDrawWhereItLies)
{
    // The circle is given by its centre and a point on its edge: from (40, 30) to (43, 34) is 5
    // pixels, hence 35 to 45 and 25 to 35. The leaning ellipse has half axes (10, 10) and (5, -5)
    // around (40, 30), so it reaches sqrt(100 + 25), about 11 pixels, to each side.
    const struct {
        const char *Type, *Data;
        QRect Drawn;
        const char *Saved;
    } cases[] = {
        {"POINT", "20\\30", {QPoint(16, 26), QPoint(24, 34)}, "POINT"},
        {"POLYLINE", "10\\20\\40\\20\\40\\50", {QPoint(10, 20), QPoint(40, 50)}, "POLYLINE"},
        {"INTERPOLATED", "10\\20\\40\\20\\40\\50", {QPoint(10, 20), QPoint(40, 50)}, "POLYLINE"},
        {"CIRCLE", "40\\30\\43\\34", {QPoint(35, 25), QPoint(45, 35)}, "ELLIPSE"},
        {"ELLIPSE", "20\\30\\60\\30\\40\\20\\40\\40", {QPoint(20, 20), QPoint(60, 40)}, "ELLIPSE"},
        {"ELLIPSE", "30\\20\\50\\40\\45\\25\\35\\35", {QPoint(29, 19), QPoint(51, 41)}, "ELLIPSE"}, // leaning
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.Data);
        Change(Graphic(0, c.Type, c.Data));
        EXPECT_EQ(Apply().GetCount(), 1);
        const QRect drawn = Drawn(0);
        // The edge may be off by one pixel either way: the drawing must fit in the rectangle grown
        // by one and cover the one shrunk by one.
        EXPECT_TRUE(c.Drawn.adjusted(-1, -1, 1, 1).contains(drawn)
                    && drawn.contains(c.Drawn.adjusted(1, 1, -1, -1)))
            << drawn.left() << ' ' << drawn.top() << ' ' << drawn.right() << ' ' << drawn.bottom();
        // Saving goes through the program's own objects, so an interpolated line comes back as a
        // polyline and a circle as an ellipse.
        const auto saved = Source.Image().CreatePresentationStateEx();
        EXPECT_EQ(saved->GetItem(0x0070, 0x0001)
                      ->GetAttributes(0)
                      ->GetItem(0x0070, 0x0009)
                      ->GetAttributes(0)
                      ->GetString(0x0070, 0x0023),
                  c.Saved);
    }
    EXPECT_EQ(Source.Image().WindowCenter(), 70);
    EXPECT_DOUBLE_EQ(Source.Image().PixelSpacingX(), 0.1);
}

TEST_F(ForeignStates, MayPlaceThingsOnTheDisplay)
{
    // Pixels 21 to 60 of the rows 11 to 50 are shown.
    const QString area = "(0070,005A)[0].";
    // The point lies a quarter across and half way down the shown area of 40 by 40 pixels.
    // Unturned that is 20 + 10 = 30 and 10 + 20 = 30. Mirrored, it counts from the right edge: 60
    // - 10 = 50. Turned by 90 degrees, the way across the display runs up the image: y = 50 - 10 =
    // 40, and x = 20 + 20 = 40.
    const struct {
        const char *First, *Last, *Turned, *Mirrored;
        TPointF Point;
    } cases[] = {
        {"21\\11", "60\\50", "0", "N", {30, 30}},   {"60\\11", "21\\50", "0", "Y", {50, 30}},
        {"21\\50", "60\\11", "90", "N", {40, 40}},  {"21\\11", "60\\50", "90", "Y", {40, 20}},
        {"60\\50", "21\\11", "180", "N", {50, 30}}, {"60\\11", "21\\50", "270", "N", {40, 20}},
    };
    for (const auto &c : cases) {
        Change(Graphic(0, "POINT", "0.25\\0.5", "DISPLAY")
               << area + "(0070,0052)=" + c.First << area + "(0070,0053)=" + c.Last
               << QString("(0070,0042)=") + c.Turned << QString("(0070,0041)=") + c.Mirrored);
        EXPECT_EQ(Apply().GetDrawObject(0)->Point(0), c.Point) << c.Turned << c.Mirrored;
    }
    // This overwrites the only graphic, so an empty list shows that points in these units are left
    // out rather than misplaced.
    Change(Graphic(0, "POINT", "3\\4", "MATRIX")); // of a mosaic of images
    EXPECT_EQ(Apply().GetCount(), 0);
}

TEST_F(ForeignStates, HoldSeveralThingsForSomeOfTheFrames)
{
    const QString text = "(0070,0001)[0].(0070,0008)[0].", image = "(0070,0001)[0].(0008,1140)[0].";
    Change(Graphic(0, "POLYLINE", "10\\10\\20\\10") + Graphic(1, "POLYLINE", "10\\20\\20\\20")
           << "(0008,0005)=ISO_IR 192" << text + "(0070,0006)=Киста" << text + "(0070,0004)=PIXEL"
           << text + "(0070,0014)=30\\40");
    ASSERT_EQ(Apply().GetCount(), 3);
    // The line is 10 pixels long at a spacing of 1 mm, which makes one centimetre.
    EXPECT_EQ(Apply().GetDrawObject(1)->CalText, "1.00CM");
    // The state holds the text as UTF-8, but the object is expected to hold it in Windows-1251,
    // one byte a letter.
    EXPECT_EQ(Apply().GetDrawObject(2)->UserText, "\xCA\xE8\xF1\xF2\xE0");
    EXPECT_EQ(Apply().GetDrawObject(2)->Point(0), (TPointF{30, 40}));
    EXPECT_FALSE(Drawn(0).isNull());
    // Without a reference to an image the graphics belong to both frames.
    EXPECT_EQ(Drawn(0), Drawn(1));

    // Frame numbers in the file count from 1, so 2 is the frame with index 1. The repeated number
    // must not double the objects, and 99, beyond the two frames, must do no harm.
    Change({image + "(0008,1155)=1.2.3.4", image + "(0008,1160)=2\\2\\99"});
    EXPECT_EQ(Apply().GetCount(), 3);
    EXPECT_TRUE(Drawn(0).isNull());
    EXPECT_FALSE(Drawn(1).isNull());

    Change({image + "(0008,1155)=1.2.3.5"});
    EXPECT_EQ(Apply().GetCount(), 0);
}

TEST_F(ForeignStates, OfOtherImagesChangeNothing)
{
    // The state now refers to a foreign image, so neither its point nor its spacing may be taken
    // over: 5 mm would show up as 0.5 instead of 0.1.
    Change(Graphic(0, "POINT", "3\\4") << "(0028,0030)=5\\5"
                                       << "(0008,1115)[0].(0008,1140)[0].(0008,1155)=9.9");
    // Change can only insert, so the removal calls dcmodify directly; -ea erases each match, those
    // inside sequence items too.
    RunProgram("dcmodify", {"-nb", "-ea", "(0028,3110)", Folder.filePath("state.dcm")});
    EXPECT_EQ(Apply().GetCount(), 0);
    EXPECT_DOUBLE_EQ(Source.Image().PixelSpacingX(), 0.1);
}
