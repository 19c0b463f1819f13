/*
 * Checks the texts laid over an image in two stages. GetOverText turns an image, its panel data, a
 * mode and a destination into lists of lines for the corners, and the table in the first test pins
 * those down one corner at a time. DrawOverText then paints such lists and narrows the limits
 * rectangle it is given; the later tests fill the lists by hand, paint into a QImage, and check
 * either the limits or the pixels.
 */
#include "viewer/panel_window.h"

#include "platform/canvas.h"
#include "support/programs.h"

#include <gtest/gtest.h>

#include <QPainter>
#include <QTemporaryDir>

namespace {

// One row of the table: the image to make, how it is shown, and what a single corner must then
// say.
struct TCase {
    TMadeImage Image;
    TShowInfoMode Mode;
    TPrintDest Dest;
    TImageViewSide Side;
    QStringList Lines; // without empty ones at the end
};

// Only the empty strings at the end go. Those in front or in the middle stay, because the place of
// a line carries meaning: {"", "Thorax", ""} becomes {"", "Thorax"}.
QStringList Lines(const TImageViewOverText &text, TImageViewSide side)
{
    QStringList lines = text.TextArr[side];
    while (!lines.isEmpty() && lines.last().isEmpty())
        lines.removeLast();
    return lines;
}

} // namespace

TEST(OverText, TellsWhatIsShown)
{
    const TMadeImage slice = {.NumberSerii = 2,
                              .NumberIsobr = 5,
                              .Elements = {{0x00080080, "Клиника №1"},
                                           {0x0008103E, "Thorax"},
                                           {0x00100010, "Иванов^Иван"},
                                           {0x00100020, "77"},
                                           {0x00080022, "2019-04-02"},
                                           {0x00080032, "10:11:12"},
                                           {0x00201041, "-12.25"},
                                           {0x00180050, "1.5"}}};
    // The fractions show the rounding: 2500.4 is written as 2500 and 95.6 as 96.
    const TMadeImage magnetic = {
        .Modality = "MR", .Elements = {{0x0008103E, "T2"}, {0x00180080, "2500.4"}, {0x00180081, "95.6"}}};
    // A slice place of zero is a real value and must still give "SL: 0"; only a missing element
    // leaves its line out.
    const TMadeImage centre = {.Modality = "MR", .Elements = {{0x00201041, "0"}}};
    const TMadeImage breast = {.Modality = "MG", .Elements = {{0x00181400, "LMLO"}}};
    // The slice rows share one image, so differences come from mode and destination. Its elements
    // hold the date 2019-04-02, which appears in the imDICOMText row only; the imText rows show
    // another date.
    const TCase cases[] = {
        {slice, imText, pdScreen, isLeftTop, {"2/5(1)", "03.04.2019", "14:07"}},
        {slice, imText, pdDicom, isLeftTop, {"2/5(1)", "03.04.2019", "14:07", "77"}},
        {slice, imText, pdScreen, isRightTop, {"", "Щербакова Ю. Ф.", "04.12.1961", "15/4464"}},
        {slice, imText, pdPaper, isRightTop, {"Клиника", "Щербакова Ю. Ф.", "04.12.1961", "15/4464"}},
        {slice, imDICOMText, pdScreen, isLeftTop, {"Sr: 2", "Im: 5(1)", "02.04.2019", "10:11:12"}},
        {slice, imDICOMText, pdScreen, isRightTop, {"Клиника №1", "Иванов Иван", "", "ID: 77"}},
        {slice, imText, pdScreen, isLeftBottom, {"W: 400 L: 40", "64x64", "SL: -12.25", "ST: 1.5"}},
        {slice, imText, pdScreen, isRightBottom, {"", "Thorax"}},
        {magnetic, imText, pdScreen, isRightBottom, {"", "T2", "TR: 2500", "TE: 96"}},
        {centre, imText, pdScreen, isLeftBottom, {"W: 400 L: 40", "64x64", "SL: 0"}},
        {centre, imText, pdScreen, isRightBottom, {}},
        {breast, imText, pdScreen, isRightBottom, {"", "L MLO"}},
    };
    TPanelWindow window;
    for (const TCase &c : cases) {
        const IIsobr image = c.Image(window.Study);
        TIsobrList list;
        list.AddNewIsobr(image, false, 0);
        TIsobrPanelData data;
        // No panel has filled this data, so the image's own window is copied in by hand.
        data.WindowWidth = image->WindowWidth();
        data.WindowCenter = image->WindowCenter();
        const TImageViewOverText text = GetOverText(*image, data, c.Mode, c.Dest, window);
        // Joining with a bar keeps empty lines visible in a failure message: {"", "T2"} reads
        // "|T2".
        EXPECT_EQ(Lines(text, c.Side).join('|').toStdString(), c.Lines.join('|').toStdString());
        EXPECT_EQ(text.LeftCenterText, "R");
        EXPECT_EQ(text.TopCenterText, "A");
    }
}

TEST(OverText, NamesFilmAndFrame)
{
    const QTemporaryDir folder;
    const QString name = folder.filePath("film.avi");
    // The film is synthesised, so ffmpeg must be installed where the test runs. One second at 5
    // frames per second gives 5 frames.
    RunProgram("ffmpeg", {"-f", "lavfi", "-i", "testsrc=size=64x48:rate=5", "-t", "1", "-c:v", "rawvideo",
                          "-pix_fmt", "bgr24", name});
    TPanelWindow window;
    TIsobr film;
    film.LoadFromFile(name);
    film.SetDataID({3, 1, 0, {}});
    // Frames count from zero here and from one in the text, so index 2 is written as 3.
    film.MoveImageFrameFromKino(2);
    EXPECT_EQ(GetOverText(film, {}, imText, pdScreen, window).TextArr[isLeftTop][0], "K:3/3");
}

TEST(OverText, LeavesTheRulersTheirRoom)
{
    QImage picture(400, 300, QImage::Format_RGB32);
    picture.fill(0);
    QPainter canvas(&picture);
    canvas.setFont(FontByCellHeight("Verdana", 20));
    const int top = canvas.fontMetrics().height();
    TImageViewOverText text;
    // Each corner has an empty string among its lines, so counting strings instead of filled lines
    // would give wrong limits below.
    text.TextArr = {QStringList{"1", "", "2"}, {"", "Имя", "04.12.1961"}, {"", "512x512"}, {"", "a", "b"}};
    TRectF limits = {0, 0, 380, 280};
    DrawOverText(canvas, {2, 2, 398, 298}, text, 0, 20, limits);
    // The lower texts are smaller, three quarters of the upper line height, so their expected size
    // has to be measured with that font.
    canvas.setFont(FontByCellHeight("Verdana", top * 3 / 4));
    const int bottom = canvas.fontMetrics().height();
    EXPECT_EQ(limits.Top, 2 + 2 * top); // empty lines take no room
    // The rectangle begins at 2 and one more pixel is kept, hence 3 plus the width of the lower
    // left text.
    EXPECT_EQ(limits.Left, 3 + canvas.fontMetrics().horizontalAdvance("512x512"));
    // Two filled lines at the lower right decide the height, not the single one at the left; the
    // 20 is the room passed to DrawOverText.
    EXPECT_EQ(limits.Bottom, 298 - 1 - 20 - 2 * bottom);
    EXPECT_EQ(limits.Right, 380);
}

// In a small view a series description must not cover the window and the size.
TEST(OverText, LongDescriptionsKeepClearOfTheLeftTexts)
{
    const auto draw = [](const QString &description) {
        QImage picture(200, 150, QImage::Format_RGB32);
        picture.fill(0);
        QPainter canvas(&picture);
        canvas.setFont(FontByCellHeight("Verdana", 16));
        TImageViewOverText text;
        text.TextArr[isLeftBottom] = {"W: 400 L: 40", "512x512"};
        text.TextArr[isRightBottom] = {"", description};
        TRectF limits;
        DrawOverText(canvas, {0, 0, 200, 150}, text, 0, 5, limits);
        // Only the lower left corner is compared, where the two left lines stand.
        return picture.copy(0, 110, 60, 40);
    };
    // Sixty letters are far wider than the 200 pixel picture, yet the corner must look as it does
    // with no description.
    EXPECT_EQ(draw(QString(60, 'a')), draw({}));
}

TEST(OverText, LongNamesKeepTheirBeginning)
{
    const auto draw = [](const QString &name, const QString &letter) {
        QImage picture(200, 100, QImage::Format_RGB32);
        picture.fill(0);
        QPainter canvas(&picture);
        canvas.setFont(FontByCellHeight("Verdana", 12));
        TImageViewOverText text;
        text.TextArr[isLeftTop] = {"2/5(12)"};
        text.TextArr[isRightTop] = {name};
        text.TopCenterText = letter;
        TRectF limits;
        DrawOverText(canvas, {0, 0, 200, 100}, text, 0, 0, limits);
        return picture;
    };
    const QString rest(60, 'a');
    // The names differ in their first letter only. If the front were cut off, both pictures would
    // show the same run of letters and be equal.
    EXPECT_NE(draw("A" + rest, {}), draw("W" + rest, {}));
    const QRect imageNumber(0, 0, 40, 10), nameLine(0, 0, 200, 10);
    EXPECT_EQ(draw(rest, {}).copy(imageNumber), draw({}, {}).copy(imageNumber));
    EXPECT_EQ(draw(rest, "S").copy(nameLine), draw(rest, {}).copy(nameLine))
        << "the letter keeps clear of it";
}
