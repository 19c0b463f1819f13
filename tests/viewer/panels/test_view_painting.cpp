/*
 * Grabs a panel window as a picture and checks how an image is placed, scaled and overlaid on the
 * screen. In the fixture, Show has to come first, because Picture and Area reach through the
 * window it creates. Area refers to the position and zoom of the image now on view, which tests
 * read or overwrite. The other tests need no window and draw rulers onto a QImage or call the
 * placement arithmetic directly.
 */
#include "viewer/panel_window.h"

#include "platform/canvas.h"
#include "viewer/panels/scale_rulers.h"

#include <gtest/gtest.h>

#include <QPainter>

namespace {

// One image in one view without anything over it.
class ViewPainting : public testing::Test {
protected:
    static inline const TPanelOptions Plain = {.ShowInfoMode = 0, .ShowScrollBar = false};

    void Show(const TMadeImage &made, QSize size, const TPanelOptions &options = Plain)
    {
        Window = std::make_unique<TPanelWindow>(1, size, options);
        Window->Panel().SetColRowCount(1, 1);
        // A painted frame would colour the edges, which the pixel tests expect to be black.
        Window->Panel().SetPaintFrame(false);
        Window->Load(made);
    }
    QImage Picture() const { return Window->grab().toImage(); }
    TImageViewArea &Area() const { return Window->View().IsobrData()->ImageViewArea; }

    std::unique_ptr<TPanelWindow> Window;
};

bool IsGrey(QRgb color, int level)
{
    return qRed(color) == qGreen(color) && qGreen(color) == qBlue(color)
           && std::abs(qRed(color) - level) <= 1;
}

} // namespace

TEST_F(ViewPainting, PixelsAreSharpAndInPlaceOnBlack)
{
    const auto value = [](int x, int y) { return x == 0 ? -1000 : (x + y) % 2 ? 140 : -60; };
    Show({.Width = 40, .Height = 20, .Value = value}, {64, 44});
    Area() = {{12, 12}, 1, zmPrevSet};
    Window->View().RepaintImage();
    const QImage picture = Picture();
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x) {
            const bool inside = QRect(12, 12, 40, 20).contains(x, y);
            // The shift by 12 both ways keeps x + y odd or even, so window coordinates give the
            // same pattern as image coordinates. Column 12 is image column 0, black by its own
            // value.
            const int level = !inside || x == 12 ? 0 : (x + y) % 2 ? 191 : 64;
            ASSERT_TRUE(IsGrey(picture.pixel(x, y), level)) << x << ", " << y;
        }
}

TEST_F(ViewPainting, TextsBesideAPictureAreDarkOnPaper)
{
    Show({.Width = 10, .Height = 100}, {400, 300},
         {.ShowInfoMode = imText, .PanelType = ptPrint, .ShowScrollBar = false});
    const QImage picture = Picture();
    // Fitted by height, the image is about 30 pixels wide and stands in the middle, so this point
    // is bare paper.
    const int paper = qGray(picture.pixel(100, 150));
    int darkest = 255, brightest = 0;
    for (int y = 5; y < 60; ++y)
        for (int x = 5; x < 100; ++x) {
            darkest = std::min(darkest, qGray(picture.pixel(x, y)));
            brightest = std::max(brightest, qGray(picture.pixel(x, y)));
        }
    EXPECT_LT(darkest, 50);
    EXPECT_EQ(brightest, paper);
}

TEST_F(ViewPainting, ANewImageIsFittedIntoTheView)
{
    // Inside its borders the view is 400 by 400. zmMax shows the whole image: 400 / 1000 = 0.4,
    // 200 high, so y = 2 + (400 - 200) / 2 = 102. zmMin fills the view: 400 / 500 = 0.8, 800 wide,
    // so x = 2 + (400 - 800) / 2 = -198.
    const struct {
        TZoomMode Mode;
        double Zoom;
        TPointF Pos;
    } cases[] = {{zmMax, 0.4, {2, 102}}, {zmMin, 0.8, {-198, 2}}};
    Show({.Width = 1000, .Height = 500}, {404, 404});
    for (const auto &c : cases) {
        Window->Panel().ZoomImagesToMaxMinSize(c.Mode);
        EXPECT_DOUBLE_EQ(Area().Zoom, c.Zoom);
        EXPECT_EQ(Area().ImageViewPos, c.Pos);
    }
}

TEST_F(ViewPainting, AZoomedImageKeepsItsCentreWhenTheViewChanges)
{
    Show({.Width = 100, .Height = 100}, {200, 200});
    Area() = {{-60, 20}, 3, zmPrevSet};
    TPanelImage &panel = Window->Panel();
    const auto centre = [&] {
        const QSizeF size = panel.size();
        return CanvasToImagePoint(MakePointF(size.width() / 2, size.height() / 2), Area(),
                                  static_cast<float>(Area().Zoom));
    };
    const TPointF before = centre();
    panel.resize(400, 300);
    // Width grows by 2 and height by 1.5; their mean, 1.75, times the zoom of 3 is 5.25.
    EXPECT_DOUBLE_EQ(Area().Zoom, 5.25);
    EXPECT_NEAR(centre().X, before.X, 0.001);
    EXPECT_NEAR(centre().Y, before.Y, 0.001);

    // Scaling by an empty size would lose the zoom for good, so the old one must be back
    // afterwards, even after a grab in between.
    panel.resize(0, 0);
    Picture();
    panel.resize(400, 300);
    EXPECT_DOUBLE_EQ(Area().Zoom, 5.25);
}

TEST_F(ViewPainting, AnImageThatCannotBeDrawnLeavesNothingOfTheLastOne)
{
    Show({.Value = [](int, int) { return 1000; }}, {100, 100});
    // Shows that the view was white first; otherwise the black below would prove nothing.
    ASSERT_TRUE(IsGrey(Picture().pixel(50, 50), 255));
    const auto report = std::make_shared<TIsobr>(); // without a picture
    report->SetProtocol(Window->Study);
    Window->Panel().IsobrListPanel().AddIsobr(report);
    Window->Panel().ScrollImages(1);
    EXPECT_TRUE(IsGrey(Picture().pixel(50, 50), 0));

    Window->Panel().ScrollImages(0);
    Area().ImageViewPos = {500, 0}; // moved out of the view
    Window->View().RepaintImage();
    EXPECT_TRUE(IsGrey(Picture().pixel(50, 50), 0));
}

TEST_F(ViewPainting, AReferenceImageShowsWhereTheSliceLies)
{
    Show({.NumberIsobr = 10}, {404, 404});
    const IIsobr scout = TMadeImage{.NumberIsobr = 30,
                                    .Width = 64,
                                    .Height = 128,
                                    .Position = {0, 10, 60},
                                    .Orientation = {1, 0, 0, 0, 0, -1},
                                    .Value = [](int, int) { return 240; }}(Window->Study);
    Window->View().IsobrView()->SetRefImage(scout);
    Window->Panel().SetShowInfoMode(imShowRefImage);
    const QImage picture = Picture();
    // The scout is drawn 50 by 100 in the lower left corner, from (2, 302), so y = 300 is above it
    // and x = 53 beside it. The slice's line is known by its lack of blue: 80 / 128 of 100 is
    // 62.5, which puts it in row 364.
    EXPECT_TRUE(IsGrey(picture.pixel(3, 305), 255));
    EXPECT_FALSE(IsGrey(picture.pixel(3, 300), 255));
    EXPECT_FALSE(IsGrey(picture.pixel(53, 305), 255));
    // 40 mm below the top of the scout, 80 of its 128 rows.
    for (int y = 303; y < 401; ++y)
        EXPECT_EQ(picture.pixelColor(20, y).blue() < 100, y == 364) << y;
}

TEST(ScaleRulers, MeasureTheImageInItsUnits)
{
    // 500 pixels of half a millimetre, less the margins: ticks 20 mm apart.
    QImage picture(600, 400, QImage::Format_RGB32);
    picture.fill(Qt::gray);
    QPainter canvas(&picture);
    canvas.setFont(FontByCellHeight("Verdana", 12));
    DrawScaleRulers(canvas, {0, 0, 600, 400}, {50, 0, 550, 400}, {0, 0, 600, 400}, 0.5, 0.5);
    canvas.end();
    std::vector<int> shortTicks, longTicks;
    // Row 394 crosses all ticks, row 392 just the long ones. 20 mm are 40 pixels here, so 59 to
    // 539 makes 12 steps and 13 ticks; the long ones stand 200 pixels apart, with one more at the
    // end.
    for (int x = 0; x < 580; ++x) {
        if (picture.pixelColor(x, 394) == Qt::white)
            shortTicks.push_back(x);
        if (picture.pixelColor(x, 392) == Qt::white)
            longTicks.push_back(x);
    }
    EXPECT_EQ(longTicks, (std::vector{59, 259, 459, 539}));
    EXPECT_EQ(shortTicks.size(), 13u);
    EXPECT_EQ(shortTicks[1], 99);
    EXPECT_EQ(picture.pixelColor(300, 398), Qt::white);
    EXPECT_EQ(picture.pixelColor(300, 399), Qt::black);
}

// Digits over digits would read as another number.
TEST(ScaleRulers, LeaveValuesAtTheRightAlone)
{
    QImage picture(600, 400, QImage::Format_RGB32);
    picture.fill(Qt::black);
    QPainter canvas(&picture);
    canvas.setFont(FontByCellHeight("Verdana", 14));
    DrawScaleRulers(canvas, {0, 0, 600, 400}, {-100, 0, 700, 400}, {0, 60, 600, 400}, 0.8, 0.8);
    canvas.end();
    const QSize value(50, 14);
    for (int y = 0; y < picture.height(); ++y) {
        // From x = 590 a value 50 wide would reach to 640, beyond the picture, so WholeIn has to
        // move it inwards. That place must be free of ruler at each height.
        const QPointF place = WholeIn(picture.rect(), QRectF(QPointF(590, y), value), 1, 5);
        const QImage below = picture.copy(QRect(place.toPoint(), value));
        QImage black = below;
        black.fill(Qt::black);
        EXPECT_EQ(below, black) << y;
    }
}

TEST(ImageCanvasPos, StartsAtTheFirstVisiblePoint)
{
    // The image starts 102 pixels left of the border at 2, and at a zoom of 2 these are 51 hidden
    // image pixels.
    const TImageCanvasPos hidden = TImageView::GetImageCanvasPos({-100, 50}, 2);
    EXPECT_EQ(hidden.ImageDestPos, (TPointF{2, 50}));
    EXPECT_EQ(hidden.ImageSourcePos, (TPointF{51, 0}));
    const TImageCanvasPos whole = TImageView::GetImageCanvasPos({10, 10}, 0.5);
    EXPECT_EQ(whole.ImageDestPos, (TPointF{10, 10}));
    EXPECT_EQ(whole.ImageSourcePos, (TPointF{0, 0}));
}
