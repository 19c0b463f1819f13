/*
 * Checks the pixels that a view writes to files and to printed sheets. Each test loads a made
 * image with known values, sets ImageViewArea to a position and zoom, and measures the output. The
 * sheets are drawn by a TPrintDataItem, filled from the view first and then painted on a black
 * QImage.
 */
#include "viewer/panel_window.h"

#include "measure/measuring_tools/distance_line.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "viewer/panels/output/print_data.h"

#include <gtest/gtest.h>

#include <QPainter>
#include <QTemporaryDir>

#include <cmath>

namespace {

// The pictures are grey, so one channel tells the brightness.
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
    int count = 0;
    for (int i = 0; i < (across ? picture.width() : picture.height()); ++i)
        count += Level(picture, across ? i : through.x(), across ? through.y() : i) > 127;
    return count;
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
    window.View().SaveViewToFile(name);
    const QImage whole(name);
    ASSERT_EQ(whole.size(), QSize(60, 50));
    for (int y = 0; y < 50; ++y)
        for (int x = 0; x < 60; ++x)
            ASSERT_EQ(Level(whole, x, y), (x + y) % 2 ? 255 : 0) << x << ", " << y;

    // Pixel (10, 20) comes to (2, 2) in the view. Less 2 on each side, 204 x 124 leaves 200 x 120,
    // which at zoom 5 shows 40 x 24 pixels, all inside the image.
    window.View().IsobrData()->ImageViewArea = {{2 - 10 * 5, 2 - 20 * 5}, 5, zmPrevSet};
    for (const char *extension : {"tif", "JPG"}) {
        const QString part = folder.filePath(QString("part.") + extension);
        window.View().SaveViewToFile(part);
        TIsobr saved;
        saved.LoadFromFile(part);
        EXPECT_EQ(QSize(saved.Width(), saved.Height()), QSize(40, 24)) << extension;
    }
    EXPECT_THROW(window.View().SaveViewToFile(folder.filePath("view.png")), std::runtime_error);
    // The image now lies wholly outside the view. With nothing to save, the file written earlier
    // must remain as it was.
    window.View().IsobrData()->ImageViewArea.ImageViewPos = {1000, 1000};
    EXPECT_THROW(window.View().SaveViewToFile(name), std::runtime_error);
    EXPECT_EQ(QImage(name), whole);
}

// Every layer has its own way to the canvas.
TEST(ViewOutput, MeasurementsLieOnTheirPixels)
{
    TPanelWindow window(1, {304, 204}, {.ShowInfoMode = imIsmerVisible, .ShowScrollBar = false});
    window.Panel().SetColRowCount(1, 1);
    // An empty rectangle contains no point, so the image is all black and anything white comes
    // from the measurement.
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
        // Point (100, 200) at zoom 0.7 is (70, 140). Adding the image position and the item's
        // place on the sheet, then scaling by 4, gives (240, 520).
        const QPoint place(4 * (10 - 20 + 70), 4 * (20 - 30 + 140));
        const QImage around = sheet.copy(place.x() - 3, place.y() - 3, 7, 7);
        EXPECT_GT(WhiteLength(around, {3, 3}, true), 3);
    }
}

// Lengths on paper are the lengths on the sheet, whatever the width of the frames.
TEST(ViewOutput, SheetsAreToScale)
{
    TPanelWindow window(1, {150, 300}, {.ShowInfoMode = 0, .ShowScrollBar = false});
    window.Panel().SetColRowCount(1, 1);
    window.Load(Square(256, {78, 78, 100, 100}));
    constexpr double screenPerMM = 2, paperPerScreen = 12;
    // The zoom is 1, so an image pixel is one screen pixel and 12 on the sheet: the side of 100
    // must measure 1200.
    window.View().IsobrData()->ImageViewArea = {{-50, 20}, 0.5 * screenPerMM, zmPrevSet};
    TPrintDataItem item;
    item.FillPrintData(window.View(), 5, 5, paperPerScreen, paperPerScreen, screenPerMM, screenPerMM,
                       pdPaper);
    QImage sheet(2000, 3800, QImage::Format_RGB32);
    sheet.fill(Qt::black);
    QPainter canvas(&sheet);
    item.Draw(canvas);
    canvas.end();
    // The square runs from 78 to 178, so its middle is 128; on the sheet that is (996, 1836).
    const QPoint middle(static_cast<int>((5 - 50 + 128) * paperPerScreen),
                        static_cast<int>((5 + 20 + 128) * paperPerScreen));
    EXPECT_NEAR(WhiteLength(sheet, middle, true), 100 * paperPerScreen, 1);
    EXPECT_NEAR(WhiteLength(sheet, middle, false), 100 * paperPerScreen, 1);
}
