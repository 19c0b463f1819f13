/*
 * Tests the three reconstructed views, axial, sagittal and coronary, that ShowMPR puts in place of
 * the normal panels. The fixture loads a small study with one bright point, and its helpers turn
 * the lines drawn in a view into patient points, so the tests can check that the planes still meet
 * in one place after drags and scrolls. Others check which images of a repeated series are shown,
 * how the views are arranged, and what is left when the work fails or is stopped. ShowMPR returns
 * false while the views are up, so HideMPR has to come before the next Show.
 */
#include "image_model/formats/object_identity.h"
#include "image_model/geometry/patient_space.h"
#include "image_model/image/image_routines.h"
#include "platform/errors.h"
#include "support/dialog_answers.h"
#include "viewer/panels/mpr/image_view_mpr.h"
#include "viewer/viewing_area_window.h"

#include <gtest/gtest.h>

namespace {

// A head-first study with one bright point.
class MPRViews : public testing::Test {
protected:
    static constexpr int Side = 64, Slices = 30, PointX = 40, PointY = 24, PointSlice = 12;

    MPRViews()
    {
        for (int number = 1; number <= Slices; ++number)
            W.Load({.NumberIsobr = number,
                    .Width = Side,
                    .Height = Side,
                    .PixelSpacing = 1,
                    .Value = [number](int x, int y) {
                        // The point lies at (40, 24, 24) mm in the patient: pixels are 1 mm wide
                        // and slice 12 lies at 2 * 12 mm.
                        return x == PointX && y == PointY && number == PointSlice ? 1000 : 40;
                    }});
    }

    bool Show() { return W.Area.ShowMPR(mmAverage, {}); }
    TImageView &View(TPanelTypeMPR type) { return *W.Area.GetPanelMPR(type)->ImageView(0); }

    // Pixel indices mean pixel centres here, hence the 0.5: index 40 lies 40.5 pixels from the
    // left edge of the picture.
    static QPointF ToCanvas(TImageView &view, TPointF pixel)
    {
        const TImageViewArea &area = view.IsobrData()->ImageViewArea;
        return {area.ImageViewPos.X + (pixel.X + 0.5) * area.Zoom,
                area.ImageViewPos.Y + (pixel.Y + 0.5) * area.Zoom};
    }

    // Where the lines of the two other planes cross in the patient.
    ThxPoint3D Crossing(TPanelTypeMPR type)
    {
        const auto &lines = Planes(type);
        TPointF pixel;
        // If the lines don't meet, the EXPECT only records a failure and goes on, and the point
        // computed below means nothing.
        EXPECT_TRUE(LinesIntersection(lines[0].Line().P1(), lines[0].Line().P2(), lines[1].Line().P1(),
                                      lines[1].Line().P2(), pixel));
        const TImagePlacement place = GetImagePlacement(*View(type).IsobrView());
        return PixelToPatientPoint(place.ImagePosition, place.ImageOrientation, pixel.X, pixel.Y,
                                   place.ScaleX, place.ScaleY);
    }
    const std::array<ThxLineMPR, 2> &Planes(TPanelTypeMPR type)
    {
        return static_cast<TImageViewMPR &>(View(type)).Planes()->LinesIn(type);
    }

    // Three planes have one point in common, which all views must agree on.
    void ExpectOneCrossing()
    {
        const ThxPoint3D axial = Crossing(ptAxial);
        EXPECT_LT(ThxPoint3D::GetDistance(axial, Crossing(ptSagital)), 0.01);
        EXPECT_LT(ThxPoint3D::GetDistance(axial, Crossing(ptCoronary)), 0.01);
    }

    // Takes a point on the second line by its fraction, 0 at one end and 1 at the other. It reads
    // the line anew at each call, so it still fits after earlier drags have moved the line.
    QPoint PointOnLine(TPanelTypeMPR type, double along)
    {
        const ThxLine2D &line = Planes(type)[1].Line();
        return ToCanvas(View(type), MakePointF(line.X1 + (line.X2 - line.X1) * along,
                                               line.Y1 + (line.Y2 - line.Y1) * along))
            .toPoint();
    }

    void DragLine(TPanelTypeMPR type, double along, QPoint way)
    {
        const QPoint from = PointOnLine(type, along);
        W.Window.Drag(View(type), from, {from + way / 2, from + way}, Qt::LeftButton);
    }

    TViewingAreaWindow W;
};

} // namespace

TEST_F(MPRViews, LinesMeetWhereThePlanesDo)
{
    ASSERT_TRUE(Show());
    ExpectOneCrossing();

    // Brought to the bright point, all three show it where their lines cross.
    for (const TPanelTypeMPR type : AllPanelTypesMPR) {
        TPanelImageMPR &panel = *W.Area.GetPanelMPR(type);
        int brightest = 0, found = -1;
        // Looks through every position for the peak and takes the first one that has it, because a
        // later equal value isn't greater.
        for (int pos = 0; pos <= panel.ScrollBar().MaxActual(); ++pos) {
            panel.ScrollBar().setValue(pos);
            TIsobr &image = *panel.Image();
            for (int y = 0; y < image.Height(); ++y)
                for (int x = 0; x < image.Width(); ++x)
                    if (image.GetPixels(x, y) > brightest) {
                        brightest = image.GetPixels(x, y);
                        found = pos;
                    }
        }
        EXPECT_EQ(brightest, 1000);
        panel.ScrollBar().setValue(found);
    }
    for (const TPanelTypeMPR type : AllPanelTypesMPR) {
        const ThxPoint3D point = Crossing(type);
        EXPECT_LT(ThxPoint3D::GetDistance(point, {PointX, PointY, 2.0F * PointSlice}), 0.01);
        const TNearestPixel pixel = PatientPointToPixel(point, GetImagePlacement(*View(type).IsobrView()));
        EXPECT_EQ(View(type).IsobrView()->GetPixels(pixel.Column, pixel.Row), 1000);
    }

    const ThxPoint3D before = Crossing(ptAxial);
    DragLine(ptAxial, 0.1, {60, 40}); // a circle: turns
    ExpectOneCrossing();
    DragLine(ptAxial, 0.35, {30, 30}); // the body: moves
    ExpectOneCrossing();
    DragLine(ptCoronary, 0.9, {-30, 40});
    ExpectOneCrossing();
    W.Area.GetPanelMPR(ptSagital)->ScrollImages(20);
    W.Area.GetPanelMPR(ptCoronary)->ScrollImages(33);
    ExpectOneCrossing();
    // Shows that the drags and scrolls really moved the planes; without it the checks above would
    // also pass on lines that didn't react.
    EXPECT_GT(ThxPoint3D::GetDistance(before, Crossing(ptAxial)), 3);
}

TEST_F(MPRViews, AreASeriesOfTheirOwnEachTime)
{
    std::set<std::string> series, images;
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(Show());
        for (const TPanelTypeMPR type : AllPanelTypesMPR) {
            TIsobr &image = *View(type).IsobrView();
            series.insert(image.CopyHeader()->SeriesUID());
            images.insert(image.CopyHeader()->ImageUID());
        }
        W.Area.HideMPR();
    }
    EXPECT_EQ(series.size(), 6);
    EXPECT_EQ(images.size(), 6) << "an archive has an object in one series only";
}

// A series whose device went to some places more than once.
TEST_F(MPRViews, ShowThePassInFront)
{
    // Front is the number of the image that is scrolled to, counted from 1 in loading order. Shown
    // lists the image numbers expected in the axial view, ordered by place.
    struct TCase {
        const char *Name;
        std::vector<std::pair<int, int>> Images; // the place of each and its acquisition
        int Front;
        std::vector<int> Shown; // by place
    };
    // The pass of the image in front is wanted, and places it doesn't cover are filled from
    // another pass. In "a shorter one" image 4 is in front: its pass has places 1 and 2, so place
    // 0 comes from image 1 and the result is 1, 4, 5. In "stopped in the last" the pass of image 5
    // ended after place 0, and place 1 comes from image 4 of the pass before, not from image 2.
    const TCase cases[] = {
        {"the first", {{0, 1}, {1, 1}, {2, 1}, {0, 2}, {1, 2}, {2, 2}}, 2, {1, 2, 3}},
        {"the second", {{0, 1}, {1, 1}, {2, 1}, {0, 2}, {1, 2}, {2, 2}}, 5, {4, 5, 6}},
        {"told apart by the image number", {{0, 1}, {0, 1}, {1, 1}, {1, 1}, {2, 1}, {2, 1}}, 4, {2, 4, 6}},
        {"each slice an acquisition", {{0, 1}, {1, 2}, {2, 3}, {0, 4}, {1, 5}, {2, 6}}, 4, {4, 5, 6}},
        {"acquisitions counted anew", {{0, 1}, {1, 2}, {2, 3}, {2, 1}, {1, 2}, {0, 3}}, 4, {6, 5, 4}},
        {"a shorter one", {{0, 1}, {1, 1}, {2, 1}, {1, 2}, {2, 2}}, 4, {1, 4, 5}},
        {"where only a longer one reaches", {{0, 1}, {1, 1}, {0, 2}, {1, 2}, {2, 2}}, 5, {3, 4, 5}},
        {"stopped in the last", {{0, 1}, {1, 1}, {0, 1}, {1, 1}, {0, 1}}, 5, {5, 4}},
        {"blocks that overlap", {{0, 1}, {1, 1}, {2, 1}, {2, 2}, {3, 2}}, 5, {1, 2, 4, 5}}};
    int series = 10;
    for (const TCase &c : cases) {
        SCOPED_TRACE(c.Name);
        int number = 0;
        IIsobr front;
        for (const auto &[place, acquisition] : c.Images) {
            ++number;
            // The whole image is filled with its own number, so one pixel of the axial view tells
            // which image was used there.
            const IIsobr image = W.Load({.NumberSerii = series,
                                         .NumberIsobr = number,
                                         .PixelSpacing = 1,
                                         .Position = {0, 0, 1.0 * place},
                                         .Value = [number](int, int) { return number; },
                                         .Elements = {{0x00080018, "1.2"}, // damaged: all have the same
                                                      {0x00200012, std::to_string(acquisition)}}});
            if (number == c.Front)
                front = image;
        }
        series += 10;
        W.Panel(0).ScrollToImage(front);
        ASSERT_TRUE(Show());
        std::vector<int> shown;
        for (int position = 0; position <= W.Area.GetPanelMPR(ptAxial)->ScrollBar().MaxActual(); ++position) {
            W.Area.GetPanelMPR(ptAxial)->ScrollImages(position);
            shown.push_back(View(ptAxial).IsobrView()->GetPixels(5, 5));
        }
        EXPECT_EQ(shown, c.Shown);
        W.Area.HideMPR();
    }
}

// The last digit of a position can change from pass to pass.
TEST_F(MPRViews, KeepThePassApartWherePositionsAreRounded)
{
    // Images 1 to 3 are one pass and 4 to 6 the next. Sorted by position alone they would come as
    // 1, 4, 5, 2, 3, 6, so neither the smaller nor the greater of two close positions belongs to
    // the same pass throughout.
    const std::vector<double> places = {100, 110.000008, 120, 100.000008, 110, 120.000008};
    std::vector<IIsobr> images;
    for (int number = 1; number <= 6; ++number)
        images.push_back(W.Load({.NumberSerii = 2,
                                 .NumberIsobr = number,
                                 .PixelSpacing = 10,
                                 .Position = {0, 0, places[static_cast<std::size_t>(number - 1)]},
                                 .Value = [number](int, int) { return number; }}));
    for (const int first : {0, 3}) {
        W.Panel(0).ScrollToImage(images[static_cast<std::size_t>(first)]);
        ASSERT_TRUE(Show());
        for (int position = 0; position < 3; ++position) {
            W.Area.GetPanelMPR(ptAxial)->ScrollImages(position);
            EXPECT_EQ(View(ptAxial).IsobrView()->GetPixels(5, 5), first + position + 1);
        }
        W.Area.HideMPR();
    }
}

// A phase's image that was measured or filtered comes back beside its source when it was saved.
TEST_F(MPRViews, TakeACopyForNoPassOfItsOwn)
{
    std::map<int, IIsobr> images;
    for (const int value : {1, 100, 2, 20, 3, 300, 4, 5, 6}) {
        // The first digit gives the source: 100 belongs to image 1, 20 to image 2 and 300 to image
        // 3, while 1 to 6 are the images themselves.
        const int number = value / (value < 10 ? 1 : value < 100 ? 10 : 100);
        TMadeImage made{.NumberSerii = 2,
                        .NumberIsobr = number,
                        .PixelSpacing = 1,
                        .Position = {0, 0, (number - 1) % 3 + (value < 10 ? 0 : 0.000004)}, // turned and back
                        .Value = [value](int, int) { return value; }};
        if (value >= 100)
            made.Elements = {{0x00080018, "1.2"}}; // other pixels are another object
        const IIsobr image = images[value] = W.Load(made);
        if (value >= 100)
            WriteIdentity(image->DicomDataset()->Attributes(), {"1.2", made.SOPInstanceUID(), {}});
    }
    for (const std::vector<int> &values : {std::vector{1, 2, 3}, {1, 20, 3}, {100, 2, 300}, {4, 5, 6}}) {
        // The largest value is the image put in front: 20 comes with the plain 1 and 3, while 300
        // brings the other filtered copy, 100, with it.
        W.Panel(0).ScrollToImage(images[*std::ranges::max_element(values)]);
        ASSERT_TRUE(Show());
        std::vector<int> shown;
        for (int position = 0; position < 3; ++position) {
            W.Area.GetPanelMPR(ptAxial)->ScrollImages(position);
            shown.push_back(View(ptAxial).IsobrView()->GetPixels(5, 5));
        }
        EXPECT_EQ(shown, values);
        W.Area.HideMPR();
    }
}

TEST_F(MPRViews, LetTheUserDrawAcrossTheLines)
{
    ASSERT_TRUE(Show());
    TImageView &view = View(ptAxial);
    int moves = 0;
    // Counts the moves that reach the view's own handler; a line that takes the mouse keeps them
    // from it.
    view.OnMouseMove = [&moves](TImageView &, QMouseEvent &) { ++moves; };
    struct TCase {
        const char *Name;
        bool ToolChosen, HalfDrawn;
        bool BodyMoves, HandleMoves; // with the mouse
    };
    for (const TCase &c : {TCase{"nothing to draw", false, false, true, true},
                           {"a tool is chosen", true, false, false, true},
                           {"a shape is clicked point by point", true, true, false, false}}) {
        W.Window.LeftMode = c.ToolChosen ? bmIsmer : bmWindowWidthCenter;
        // A painter set here stands for a shape in progress, and an empty function means that
        // nothing is half drawn.
        view.OnPaintDrawing = c.HalfDrawn ? [](QPainter &) {} : std::function<void(QPainter &)>();
        for (const auto &[along, lineMoves] : {std::pair(0.35, c.BodyMoves), {0.19, c.HandleMoves}}) {
            SCOPED_TRACE(std::string(c.Name) + ", " + std::to_string(along));
            const ThxPoint3D before = Crossing(ptAxial);
            moves = 0;
            DragLine(ptAxial, along, {24, 24});
            EXPECT_EQ(ThxPoint3D::GetDistance(before, Crossing(ptAxial)) > 1, lineMoves);
            // Leaves the line first, so the next move comes onto it from outside, and the counter
            // is cleared after that. The point is computed anew because the drag may have moved
            // the line.
            W.Window.Move(view, {2, 2});
            moves = 0;
            W.Window.Move(view, PointOnLine(ptAxial, along));
            EXPECT_EQ(moves, lineMoves ? 0 : 1) << "without a button";
        }
    }
}

TEST_F(MPRViews, GetSmallerByTheirEndsButNeverInsideOut)
{
    ASSERT_TRUE(Show());
    const ThxLine2D line = Planes(ptAxial)[1].Line();
    const double zoom = View(ptAxial).IsobrData()->ImageViewArea.Zoom;
    const QPointF length(zoom * (line.X2 - line.X1), zoom * (line.Y2 - line.Y1));
    DragLine(ptAxial, 0.01, (length * 0.25).toPoint());
    // The end was pulled in by a quarter of the line, which leaves 64 * 0.75 = 48 pixels; the 2
    // allows for rounding to whole mouse pixels.
    EXPECT_NEAR(View(ptSagital).IsobrView()->Width(), Side * 0.75, 2);
    ExpectOneCrossing();
    // The first drag left three quarters of the line, so 0.9 of the old length would carry this
    // end past the other. The plane has to keep a width of at least 1.
    DragLine(ptAxial, 0.01, (length * 0.9).toPoint());
    EXPECT_GE(View(ptSagital).IsobrView()->Width(), 1);
}

TEST_F(MPRViews, StandUpright)
{
    ASSERT_TRUE(Show());
    const auto letters = [&](TPanelTypeMPR type) {
        const TOrientationLetters found =
            GetOrientationLetters(View(type).IsobrView()->DicomHeaderData().ImageOrientation, {});
        // The order is left, right, top, bottom: RLAP has the patient's right at the left of the
        // picture and the front at the top.
        return std::string{found.Left, found.Right, found.Top, found.Bottom};
    };
    EXPECT_EQ(letters(ptAxial), "RLAP");
    EXPECT_EQ(letters(ptCoronary), "RLSI");
    EXPECT_EQ(letters(ptSagital), "APSI");
}

TEST_F(MPRViews, GiveTheLayoutBack)
{
    W.Load(2, 3);
    W.Area.SetColRowCount(2, 1, 1, 1, aldView);
    W.Panel(0).ScrollImages(7);
    const std::string series = W.Series(), shown = W.Shown();
    ASSERT_TRUE(Show());
    EXPECT_EQ(W.Area.ImagePanels().size(), 3);
    EXPECT_FALSE(Show());
    // An image that arrives meanwhile has to be in its panel afterwards, 3 + 1 = 4. Hiding also
    // has to work from the state below, where one view fills the area.
    W.Load({.NumberSerii = 2, .NumberIsobr = 4});
    W.Area.MouseDblClick(View(ptCoronary));
    EXPECT_TRUE(View(ptAxial).parentWidget()->isHidden());
    EXPECT_EQ(View(ptCoronary).parentWidget()->size(), W.Area.size());
    W.Area.HideMPR();
    EXPECT_EQ(W.Series(), series);
    EXPECT_EQ(W.Shown(), shown);
    EXPECT_EQ(W.Panel(1).IsobrListPanel().Count(), 4);

    W.Panel(1).SetActive(true); // a series of one slice has no volume
    W.Load(3, 1);
    W.Panel(1).SetVisibleSerii(W.Window.List, W.Window.List.Images().back()->SeriesID());
    EXPECT_FALSE(Show());
    EXPECT_EQ(W.Area.ImagePanels().size(), 2);
}

TEST_F(MPRViews, AStoppedReconstructionLeavesTheSeries)
{
    const std::string shown = W.Shown();
    const IIsobr slice = W.Area.GetIsobrList()->Items(Slices / 2);
    slice->Lock(); // the reconstruction has to wait for it
    // The lock and this answer have to be in place before Show, which doesn't return until it is
    // done or stopped. The slice is unlocked right after the stop, as the reconstruction could
    // otherwise go on waiting for it.
    WhenAsked([&slice](QWidget &progress) {
        ClickStop(progress);
        slice->UnLock();
    });
    EXPECT_THROW(Show(), ECancelled);
    EXPECT_FALSE(W.Area.HasMPR());
    EXPECT_EQ(W.Shown(), shown);
}

TEST_F(MPRViews, PlanesThatNoPictureCanHoldLeaveTheSeries)
{
    int series = 1;
    for (const double distance : {0.0005, 1e39}) { // the second is damaged: infinite once it is read
        ++series;
        W.Load({.NumberSerii = series, .NumberIsobr = 1, .Position = {0, 0, 0}});
        W.Load({.NumberSerii = series, .NumberIsobr = 2, .Position = {0, 0, distance}});
        W.Panel(0).SetVisibleSerii(W.Window.List, W.Window.List.Images().back()->SeriesID());
        const std::string shown = W.Shown();
        EXPECT_THROW(Show(), std::runtime_error);
        EXPECT_FALSE(W.Area.HasMPR());
        EXPECT_EQ(W.Shown(), shown);
    }
}

TEST_F(MPRViews, KeepTheArrangementOfTheUser)
{
    ASSERT_TRUE(Show());
    TPanelsMPRConfig layout;
    W.Area.PrepareSaveConfig(layout);
    EXPECT_EQ(layout, TPanelsMPRConfig::Preset(0));
    W.Area.SetMPRSlice(ptSagital);
    W.Area.PrepareSaveConfig(layout);
    EXPECT_EQ(layout.PanelMPRConfigItem,
              (decltype(layout.PanelMPRConfigItem){{{1, 2, 1}, {2, 1, 1}}, {{}, {0, 1, 1}}}));
    W.Area.HideMPR();
    // The layout saved before HideMPR carries the arrangement over; ShowMPR gets it back here, and
    // the sagittal view has to be taller than the axial one again.
    ASSERT_TRUE(W.Area.ShowMPR(mmMax, layout));
    EXPECT_GT(W.Area.GetPanelMPR(ptSagital)->height(), W.Area.GetPanelMPR(ptAxial)->height());
    for (int mode = 0; mode < TPanelsMPRConfig::PresetCount; ++mode) {
        W.Area.SetSmotrModeMPR(static_cast<std::uint8_t>(mode));
        W.Area.PrepareSaveConfig(layout);
        EXPECT_EQ(layout, TPanelsMPRConfig::Preset(mode));
    }
}

TEST_F(MPRViews, TakeTheMouseForTheGapsBetweenThemAlone)
{
    ASSERT_TRUE(Show());
    W.Window.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&W.Window));
    const auto isGap = [&](QPoint pos) {
        W.Window.Move(W.Area, pos);
        return QApplication::overrideCursor() != nullptr;
    };
    for (int mode = 0; mode < TPanelsMPRConfig::PresetCount; ++mode) {
        W.Area.SetSmotrModeMPR(static_cast<std::uint8_t>(mode));
        for (const TPanelImage *panel : W.Area.ImagePanels()) {
            SCOPED_TRACE(std::to_string(mode) + ", " + std::to_string(panel->x()) + ", "
                         + std::to_string(panel->y()));
            // The geometry is taken before the drags, so the checks at the end compare the panel
            // with what it was. It is read anew for each panel, because dragging a gap also
            // changes the neighbours.
            const QRect place = panel->geometry();
            const QPoint right(place.right(), place.top() + place.height() / 4),
                below(place.left() + place.width() / 4, place.bottom());
            // A panel has a gap at its right or lower edge if more than 10 pixels of the area lie
            // beyond it; at the outer edge there is nothing to drag.
            const bool hasRight = place.right() + 10 < W.Area.width(),
                       hasBelow = place.bottom() + 10 < W.Area.height();
            ASSERT_EQ(isGap(right), hasRight);
            if (hasRight)
                W.Window.Drag(W.Area, right, {right - QPoint(30, 0)}, Qt::LeftButton);
            ASSERT_EQ(isGap(below), hasBelow);
            if (hasBelow)
                W.Window.Drag(W.Area, below, {below - QPoint(0, 30)}, Qt::LeftButton);
            EXPECT_NEAR(panel->width(), place.width() - (hasRight ? 30 : 0), 1);
            EXPECT_NEAR(panel->height(), place.height() - (hasBelow ? 30 : 0), 1);
        }
        W.Area.MouseDblClick(View(ptCoronary));      // fills the area
        // Goes down the diagonal in steps of 4 pixels, across places where gaps lay in the
        // arrangement, and none of them may react while one view covers the area.
        for (int i = 0; i < W.Area.height(); i += 4) // from corner to corner
            ASSERT_FALSE(isGap({i * W.Area.width() / W.Area.height(), i})) << mode << ", " << i;
        W.Area.MouseDblClick(View(ptCoronary));
    }
}

TEST_F(MPRViews, FollowThicknessAndMode)
{
    ASSERT_TRUE(Show());
    const auto positions = [&] {
        std::vector<int> result;
        for (const TPanelTypeMPR type : AllPanelTypesMPR)
            for (const int value :
                 {W.Area.GetPanelMPR(type)->ScrollBar().MaxActual(), W.Area.GetPanelMPR(type)->ScrollPos()})
                result.push_back(value);
        return result;
    };
    // The axial view covers 29 gaps of 2 mm, positions 0 to 58 in steps of 1 mm; the two others
    // cross 64 pixels, 0 to 63. With a thickness of 4 the ends become 58 / 4 = 14 and 63 / 4 = 15,
    // rounded down.
    EXPECT_EQ(positions(), (std::vector{58, 29, 63, 32, 63, 32}));
    W.Area.SetSliceMPRThickness(false, 4);
    EXPECT_EQ(positions(), (std::vector{14, 7, 15, 7, 15, 7}));
    const int number = View(ptAxial).IsobrView()->DataID().NumberIsobr;
    // A change of mode must keep the slice in view, which its image number shows.
    W.Area.SetMPRMode(mmMax);
    EXPECT_EQ(View(ptAxial).IsobrView()->DataID().NumberIsobr, number);
    // The slab is far thicker than the study, and in maximum mode it takes in the bright point
    // from where the view stands, so slice 12 needn't be scrolled to.
    W.Area.SetSliceMPRThickness(false, 1e9);
    EXPECT_EQ(View(ptAxial).IsobrView()->GetPixels(PointX, PointY), 1000);
}
