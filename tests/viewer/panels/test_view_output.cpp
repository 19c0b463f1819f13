/*
 * Checks what a view gives to files and to printed sheets, by loading made-up images into a panel
 * window and measuring pixels of the result. Files go through PictureForFile and SavePictureToFile
 * and are read back; sheets go through FillPrintData, which takes over the view's state, and then
 * Draw onto a QImage that serves as paper. Several tests set ImageViewArea by hand, and the
 * expected numbers follow from that position and zoom and from a border of 2 pixels around the
 * visible part.
 */
#include "viewer/panel_window.h"

#include "measure/measuring_tools/distance_line.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "support/programs.h"
#include "viewer/panels/output/picture_file.h"
#include "viewer/panels/output/print_data.h"

#include <gtest/gtest.h>

#include <QPainter>
#include <QTemporaryDir>

#include <cmath>

namespace {

int Level(const QImage &picture, int x, int y)
{
    return qGreen(picture.pixel(x, y));
}

// A white square on black.
TMadeImage Square(int size, QRect square)
{
    return {.Width = size, .Height = size, .Value = [=](int x, int y) {
                return square.contains(x, y) ? 1000 : -1000;
            }};
}

// How much of a row or column is white.
int WhiteLength(const QImage &picture, QPoint through, bool across)
{
    // Counts all bright pixels of the row or column, not one unbroken run, so it must cross
    // nothing else that is white.
    int count = 0;
    for (int i = 0; i < (across ? picture.width() : picture.height()); ++i)
        count += Level(picture, across ? i : through.x(), across ? through.y() : i) > 127;
    return count;
}

bool IsRed(const QImage &picture, int x, int y)
{
    // White has full red too, so the low green is what tells a line from white text.
    const QRgb pixel = picture.pixel(x, y);
    return qRed(pixel) > 200 && qGreen(pixel) < 60;
}

// Of measured lines that one picture has and the other lacks, also beside them.
int RedPixelsElsewhere(const QImage &picture, const QImage &other)
{
    int count = 0;
    // The outermost pixels are left out so that each pixel has all its neighbours in a picture of
    // the same size.
    for (int y = 1; y < picture.height() - 1; ++y)
        for (int x = 1; x < picture.width() - 1; ++x) {
            // Pixels that are not red start as found and are not counted. For a red one, i walks
            // the 3 by 3 block around it: i = 5 gives the offsets 1 and 0, the pixel to the right.
            bool found = !IsRed(picture, x, y);
            for (int i = 0; i < 9 && !found; ++i)
                found = IsRed(other, x + i % 3 - 1, y + i / 3 - 1);
            count += !found;
        }
    return count;
}

// The box around all pixels that differ, or a null QRect if none do. The second picture must be at
// least as large as the first.
QRect Difference(const QImage &a, const QImage &b)
{
    QRect rect;
    for (int y = 0; y < a.height(); ++y)
        for (int x = 0; x < a.width(); ++x)
            if (a.pixel(x, y) != b.pixel(x, y))
                rect |= QRect(x, y, 1, 1);
    return rect;
}

} // namespace

TEST(ViewOutput, FilesHaveTheVisiblePixels)
{
    TPanelWindow window(1, {204, 124}, {.ShowInfoMode = 0, .ShowScrollBar = false});
    window.Panel().SetColRowCount(1, 1);
    window.Load(
        {.Width = 60, .Height = 50, .Value = [](int x, int y) { return (x + y) % 2 ? 1000 : -1000; }});
    const QTemporaryDir folder;
    const QString name = folder.filePath("view.bmp");
    SavePictureToFile(window.View().PictureForFile(), name);
    const QImage whole(name);
    ASSERT_EQ(whole.size(), QSize(60, 50));
    for (int y = 0; y < 50; ++y)
        for (int x = 0; x < 60; ++x)
            ASSERT_EQ(Level(whole, x, y), (x + y) % 2 ? 255 : 0) << x << ", " << y;

    // Inside its borders the view is 200 by 120, so a zoom of 5 shows 40 by 24 image pixels. Image
    // pixel (10, 20) lies at the inner corner (2, 2), which leaves 50 columns and 30 rows, more
    // than fit.
    window.View().IsobrData()->ImageViewArea = {{2 - 10 * 5, 2 - 20 * 5}, 5, zmPrevSet};
    for (const char *extension : {"tif", "JPG"}) {
        const QString part = folder.filePath(QString("part.") + extension);
        SavePictureToFile(window.View().PictureForFile(), part);
        TIsobr saved;
        saved.LoadFromFile(part);
        EXPECT_EQ(QSize(saved.Width(), saved.Height()), QSize(40, 24)) << extension;
    }
    EXPECT_THROW(SavePictureToFile(window.View().PictureForFile(), folder.filePath("view.png")),
                 std::runtime_error);
    // Nothing of the image is visible here, so there is nothing to save. The name is that of the
    // first file, which a failed save must leave as it was.
    window.View().IsobrData()->ImageViewArea.ImageViewPos = {1000, 1000};
    EXPECT_THROW(SavePictureToFile(window.View().PictureForFile(), name), std::runtime_error);
    EXPECT_EQ(QImage(name), whole);
}

// Turned, mirrored, measured, with texts and rulers, for a view that shows the pixels one to one.
TEST(ViewOutput, FilesLookLikeTheScreen)
{
    constexpr int border = 2;
    const QSize seen(640, 500);
    TPanelWindow window(1, seen + QSize(2 * border, 2 * border),
                        {.ShowInfoMode = imText | imIsmerVisible, .ShowScrollBar = false});
    window.Panel().SetColRowCount(1, 1);
    window.Panel().SetActive(true);
    // Width and height are swapped because the turn by 90 degrees swaps them back: 500 by 640
    // becomes 640 by 500, exactly the visible part, which makes the zoom 1.
    const IIsobr image = window.Load(
        {.Modality = "DX", .Width = seen.height(), .Height = seen.width(), .Value = [](int x, int y) {
             return (x > 300 && y < 200) ? 200 : y / 4 - 150;
         }});
    window.Panel().RotateImages90(rtmRight);
    window.Panel().MirrorImages(mrX);
    window.MeasuringToolID = ThxMeasuringLine::ID;
    window.Drag(window.View(), {150, 200}, {{300, 250}, {450, 330}}, Qt::LeftButton);
    window.Drag(window.View(), {500, 100}, {{510, 300}, {520, 400}}, Qt::LeftButton);
    ASSERT_EQ(image->MeasuringToolList().Count(), 2);
    const QTemporaryDir folder;
    const QRect withoutMark(0, 0, 600, seen.height()); // by which the user selects it
    const auto screen = [&] {
        return window.View().grab().toImage().copy(withoutMark.translated(border, border));
    };
    // Each call overwrites view.bmp, and the comparison by convert further down reads what the
    // last call left.
    const auto file = [&] {
        SavePictureToFile(window.View().PictureForFile(), folder.filePath("view.bmp"));
        const QImage picture(folder.filePath("view.bmp"));
        EXPECT_EQ(picture.size(), seen);
        return picture.copy(withoutMark);
    };
    const QImage seenLines = screen(), savedLines = file();
    QImage black(seenLines.size(), QImage::Format_RGB32);
    black.fill(Qt::black);
    // Against black, all red pixels count. This proves that the lines were drawn, as two pictures
    // without any would also agree.
    EXPECT_GT(RedPixelsElsewhere(seenLines, black), 500);
    constexpr int besideLabels = 10; // which have other letters
    // Both directions are needed, since one call finds just the red that its first picture has in
    // excess.
    EXPECT_LT(RedPixelsElsewhere(seenLines, savedLines), besideLabels);
    EXPECT_LT(RedPixelsElsewhere(savedLines, seenLines), besideLabels);

    // The flag is global, so it is reset before the next drawing, and view.bmp is then written
    // again with the real name.
    PatientAnonymization = true;
    const QRect changed = Difference(savedLines, file());
    PatientAnonymization = false;
    EXPECT_TRUE(QRect(320, 0, 320, 35).contains(changed)) << "another name in the same corner";
    EXPECT_GT(changed.width(), 100);
    file();
    for (const char *name : {"view.tif", "view.jpg"}) { // which is not kind to thin red lines
        SavePictureToFile(window.View().PictureForFile(), folder.filePath(name));
        // Halving both pictures averages out noise around thin lines; the metric then counts the
        // pixels that still differ by more than 15 percent.
        const QByteArray different = RunProgram(
            "convert", {"-quiet", folder.filePath(name), folder.filePath("view.bmp"), "-resize", "50%",
                        "-metric", "AE", "-fuzz", "15%", "-compare", "-format", "%[distortion]", "info:"});
        EXPECT_LT(different.toDouble(), 50) << name << ' ' << different.toStdString();
    }

    window.Panel().SetShowInfoMode(0);
    EXPECT_EQ(Difference(screen(), file()), QRect());
}

// Every layer has its own way to the canvas.
TEST(ViewOutput, MeasurementsLieOnTheirPixels)
{
    TPanelWindow window(1, {304, 204}, {.ShowInfoMode = imIsmerVisible, .ShowScrollBar = false});
    window.Panel().SetColRowCount(1, 1);
    const IIsobr image = window.Load(Square(400, {}));
    window.View().IsobrData()->ImageViewArea = {{-20, -30}, 0.7, zmPrevSet};
    auto line = std::make_unique<ThxMeasuringLine>();
    line->StartDrawing({100, 200}, {});
    image->MeasuringToolList().Add(std::move(line));

    for (const TPrintDest dest : {pdPaper, pdDicom}) {
        QImage sheet(1400, 1000, QImage::Format_RGB32);
        sheet.fill(Qt::black);
        TPrintDataItem item;
        item.FillPrintData(window.View(), 10, 20, 4, 4, 3, 3, dest);
        QPainter canvas(&sheet);
        item.Draw(canvas);
        canvas.end();
        // The zoom of 0.7 takes image point (100, 200) to (70, 140). The view's position (-20,
        // -30) and its place (10, 20) on the sheet make that (60, 130), and four sheet pixels per
        // screen pixel give (240, 520).
        const QPoint place(4 * (10 - 20 + 70), 4 * (20 - 30 + 140));
        const QImage around = sheet.copy(place.x() - 3, place.y() - 3, 7, 7);
        EXPECT_GT(WhiteLength(around, {3, 3}, true), 3);
    }
}

// Where the paper or the picture is white, the patient's name must still be there.
TEST(ViewOutput, TextsHaveBlackOnAllSides)
{
    TPanelWindow window(1, {404, 404}, {.ShowInfoMode = imText, .ShowScrollBar = false});
    window.Panel().SetColRowCount(1, 1);
    window.Load({.Width = 400, .Height = 100, .Value = [](int, int) { return 1000; }});
    for (const TPrintDest dest : {pdPaper, pdDicom, pdFile}) {
        TPrintDataItem item;
        item.FillPrintData(window.View(), 0, 0, 4, 4, 3, 3, dest);
        item.ImageViewOverText = {};
        item.ImageViewOverText.TextArr[isLeftTop] = {"H"};
        QImage sheet(1616, 1616, QImage::Format_RGB32);
        sheet.fill(Qt::white);
        QPainter canvas(&sheet);
        item.Draw(canvas);
        canvas.end();
        // Across a leg of the letter: black, white, black.
        const int frame = dest == pdFile ? 0 : 2 * item.PenWidth, y = frame + item.FontHeight * 2 / 5;
        // A colour is added only when it changes, so a run of any length becomes one letter:
        // bbbwwbb is kept as "bwb".
        QString colors;
        for (int x = frame; x < frame + item.FontHeight / 3; ++x)
            if (const QChar color = Level(sheet, x, y) > 127 ? 'w' : 'b'; !colors.endsWith(color))
                colors += color;
        EXPECT_TRUE(colors.contains("bwb")) << dest << ": " << colors.toStdString();
    }
}

// Seen on a screen, a line of one pixel would vanish in a large picture.
TEST(ViewOutput, LinesGrowWithTheLettersOfFiles)
{
    for (const auto &[size, least] : {std::pair{600, 1}, {2400, 3}}) {
        TPanelWindow window(1, {304, 304}, {.ShowInfoMode = imIsmerVisible, .ShowScrollBar = false});
        window.Panel().SetColRowCount(1, 1);
        const IIsobr image = window.Load({.Modality = "DX", .Width = size, .Height = size});
        window.MeasuringToolID = ThxMeasuringLine::ID;
        window.Drag(window.View(), {50, 150}, {{250, 150}}, Qt::LeftButton);
        const QImage picture = window.View().PictureForFile();
        ASSERT_EQ(picture.width(), size);
        int width = 0;
        // The line runs level from x = 50 to 250 in a view 300 wide. A column at two thirds of the
        // picture cuts it near x = 200, so its red pixels are the line's thickness.
        for (int y = 0; y < size; ++y)
            width += IsRed(picture, size * 2 / 3, y);
        EXPECT_EQ(width, least) << size;
    }
}

// Lengths on paper are the lengths on the sheet, whatever the width of the frames.
TEST(ViewOutput, SheetsAreToScale)
{
    TPanelWindow window(1, {150, 300}, {.ShowInfoMode = 0, .ShowScrollBar = false});
    window.Panel().SetColRowCount(1, 1);
    window.Load(Square(256, {78, 78, 100, 100}));
    constexpr double screenPerMM = 2, paperPerScreen = 12;
    window.View().IsobrData()->ImageViewArea = {{-50, 20}, 0.5 * screenPerMM, zmPrevSet};
    TPrintDataItem item;
    item.FillPrintData(window.View(), 5, 5, paperPerScreen, paperPerScreen, screenPerMM, screenPerMM,
                       pdPaper);
    QImage sheet(2000, 3800, QImage::Format_RGB32);
    sheet.fill(Qt::black);
    QPainter canvas(&sheet);
    item.Draw(canvas);
    canvas.end();
    // The zoom is 0.5 * 2 = 1, so an image pixel takes 12 paper pixels. The middle of image and
    // square, (128, 128), falls at (996, 1836), and the square of 100 pixels must measure 1200
    // both ways, give or take one for rounding.
    const QPoint middle(static_cast<int>((5 - 50 + 128) * paperPerScreen),
                        static_cast<int>((5 + 20 + 128) * paperPerScreen));
    EXPECT_NEAR(WhiteLength(sheet, middle, true), 100 * paperPerScreen, 1);
    EXPECT_NEAR(WhiteLength(sheet, middle, false), 100 * paperPerScreen, 1);
}
