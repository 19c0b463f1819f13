/*
 * Tests how image panels in one viewing area act on one another: a cursor that marks one patient
 * point in several series, slice lines, coupled scrolling, and a double click that shows one
 * series alone. Slice makes images of a synthetic cube, the fixture loads them into three panels,
 * and the tests move things by mouse or direct calls and then compare patient points, shown image
 * numbers or grabbed pictures. Scroll positions count from 0 and image numbers from 1, so position
 * 8 shows slice 9. Where a panel is made active first, that order matters, as the others follow
 * it.
 */
#include "image_model/image/image_routines.h"
#include "viewer/tools/fragment_dlg.h"
#include "viewer/viewing_area_window.h"

#include <QToolButton>

#include <gtest/gtest.h>

#include <cmath>

namespace {

constexpr int Axial = 1, Coronal = 2, Sagittal = 3;
constexpr int Size = 64; // millimetres and pixels; slices lie 2 mm apart

// A slice of the same cube in one of three directions, head up.
TMadeImage Slice(int direction, int number)
{
    // Slices 1 to 30 lie at 2 to 60 mm, inside the 64 mm cube, so the three stacks cross.
    const double offset = 2.0 * number;
    TMadeImage made{.NumberSerii = direction, .NumberIsobr = number, .PixelSpacing = 1};
    if (direction == Coronal) {
        made.Position = {0, offset, Size};
        // Rows run down from z = 64, so row 20 lies at 44 mm and the head stays at the top.
        made.Orientation = {1, 0, 0, 0, 0, -1};
    } else if (direction == Sagittal) {
        made.Position = {offset, 0, Size};
        made.Orientation = {0, 1, 0, 0, 0, -1};
    }
    return made;
}

class LinkedPanels : public testing::Test, protected TViewingAreaWindow {
protected:
    void LoadCube()
    {
        Area.SetColRowCount(3, 1, 1, 1, aldNone);
        Panel(0).SetShowAllSeries(false);
        for (const int direction : {Axial, Coronal, Sagittal})
            for (int number = 1; number <= 30; ++number)
                Load(Slice(direction, number));
    }

    static QPoint CanvasPoint(const TImageView &view, double x, double y)
    {
        const TImageViewArea &area = view.IsobrData()->ImageViewArea;
        return QPointF(x * area.Zoom + area.ImageViewPos.X, y * area.Zoom + area.ImageViewPos.Y).toPoint();
    }
};

} // namespace

TEST_F(LinkedPanels, The3DCursorMarksOnePointInThreeDirections)
{
    LoadCube();
    ASSERT_EQ(Series(), "1 2 3");
    Area.Show3DCursor();
    struct {
        int Panel;
        double X, Y;
    } const drags[] = {{0, 10.5, 50.5}, {1, 40.5, 20.5}, {2, 30.5, 7.5}, {0, 55.5, 12.5}};
    for (const auto &drag : drags) {
        TImageView &view = View(drag.Panel);
        // The drag has to begin on the cursor, and earlier drags in other panels have moved it, so
        // its place is read anew from the view and turned into the centre of its pixel.
        const ThxPoint3D from = *view.Cursor3DPatientPoint();
        const auto pixel = PatientPointToPixel(from, GetImagePlacement(*view.IsobrView()));
        const QPoint to = CanvasPoint(view, drag.X, drag.Y);
        Window.Drag(view, CanvasPoint(view, pixel.Column + 0.5, pixel.Row + 0.5), {to}, Qt::LeftButton);
        EXPECT_EQ(Area.ActivePanel(), &Panel(drag.Panel));
        const ThxPoint3D wanted = *view.Cursor3DPatientPoint();
        const auto reached = PatientPointToPixel(wanted, GetImagePlacement(*view.IsobrView()));
        EXPECT_EQ(reached.Column, static_cast<int>(drag.X));
        EXPECT_EQ(reached.Row, static_cast<int>(drag.Y));
        for (int i = 0; i < 3; ++i) {
            const ThxPoint3D point = *View(i).Cursor3DPatientPoint();
            // Half a pixel and half a slice are a millimetre.
            EXPECT_LE(std::abs(point.X - wanted.X), 1.01) << i;
            EXPECT_LE(std::abs(point.Y - wanted.Y), 1.01) << i;
            EXPECT_LE(std::abs(point.Z - wanted.Z), 1.01) << i;
        }
    }
    // Scrolling takes the cursor along.
    Panel(0).ScrollImages(Panel(0).ScrollPos() > 10 ? 3 : 20);
    // The scroll above goes at least 8 slices away, 16 mm, so a coronal cursor that stayed behind
    // would miss by far more than the 1.01 allowed.
    EXPECT_NEAR(View(1).Cursor3DPatientPoint()->Z, View(0).Cursor3DPatientPoint()->Z, 1.01);
}

TEST_F(LinkedPanels, The3DCursorLeavesImagesWithoutAPlaceAlone)
{
    Area.SetColRowCount(3, 1, 1, 1, aldNone);
    Panel(0).SetShowAllSeries(false);
    for (int number = 1; number <= 8; ++number) {
        Load(Slice(Axial, number));
        Load({.Modality = "DX", .NumberSerii = 2, .NumberIsobr = number, .Orientation = {}});
        Load({.NumberSerii = 3, .NumberIsobr = number});
    }
    Panel(1).ScrollImages(4);
    Panel(2).SetColRowCount(2, 2);
    Area.Show3DCursor();
    Panel(0).SetActive(true);
    Panel(0).ScrollImages(7);
    // Panel 2 has four views for eight images, so it stops with 5 6 7 8 and slice 8 lands in its
    // last view. The panel of images without orientation keeps its 5.
    EXPECT_EQ(Shown(), "8 5 5 6 7 8");
    EXPECT_EQ(Panel(2).View3DCursor(), &View(2, 3)) << "at the end of the list the last view shows the slice";
    EXPECT_FALSE(View(1).Cursor3DPatientPoint());
    Panel(1).SetActive(true);
    Panel(1).ScrollImages(0);
    EXPECT_EQ(Shown(), "8 1 5 6 7 8");
    Area.Hide3DCursor();
    EXPECT_FALSE(Panel(2).View3DCursor());
}

TEST_F(LinkedPanels, LinesAndTheCursorStayWithOnePatient)
{
    Area.SetColRowCount(3, 1, 1, 1, aldNone);
    Panel(0).SetShowAllSeries(false);
    constexpr std::uint32_t name = 0x00100010;
    for (int number = 1; number <= 8; ++number) {
        TMadeImage axial = Slice(Axial, number), own = Slice(Coronal, number), foreign = own;
        // The foreign series copies the geometry of the own one, so a check by position alone
        // would take it for the same patient.
        foreign.NumberSerii = 3;
        axial.Elements = own.Elements = {{name, "One"}};
        foreign.Elements = {{name, "Two"}};
        for (const TMadeImage &image : {axial, own, foreign})
            Load(image);
    }
    const auto pictures = [&] { return std::pair(View(1).grab().toImage(), View(2).grab().toImage()); };
    const auto before = pictures();
    Area.SetShowSliceLine(View(0).IsobrView());
    EXPECT_NE(pictures().first, before.first);
    EXPECT_EQ(pictures().second, before.second);
    Panel(0).SetActive(true);
    Area.Show3DCursor();
    // The coronal slices reach from 2 to 16 mm, and the marked point is nearest to the last of
    // them, so panel 1 goes to 8 while the other patient's panel stays at 1.
    EXPECT_EQ(Shown(), "1 8 1");
    EXPECT_TRUE(View(1).Cursor3DPatientPoint());
    EXPECT_FALSE(View(2).Cursor3DPatientPoint());
    Panel(2).SetActive(true);
    EXPECT_TRUE(View(1).Cursor3DPatientPoint());
    Panel(2).ScrollImages(3);
    EXPECT_TRUE(View(2).Cursor3DPatientPoint()) << "now it marks this patient";
    EXPECT_FALSE(View(0).Cursor3DPatientPoint() || View(1).Cursor3DPatientPoint());
}

TEST_F(LinkedPanels, The3DCursorStaysAtItsPointWhenOtherPanelsScroll)
{
    LoadCube();
    Panel(0).SetActive(true);
    Area.Show3DCursor();
    View(0).Set3DCursorImagePoint({10.5F, 50.5F});
    Area.Cursor3DMoved(View(0));
    const auto expectOnePoint = [&](const char *after) {
        // Read afresh on each call, as the active image can have been replaced. The bound of 2 mm
        // is one slice distance, since a panel can mark the point only on a slice it has.
        const ThxPoint3D wanted = *Area.ActiveImage()->Cursor3DPatientPoint();
        for (int i = 0; i < 3; ++i) {
            const ThxPoint3D point = *View(i).Cursor3DPatientPoint();
            EXPECT_LE(ThxPoint3D::GetDistance(point, wanted), 2) << after << ", panel " << i;
        }
    };
    Area.CombineScrollSincro();
    expectOnePoint("the series were brought together");
    Panel(1).AssignImageList(Window.List, Panel(2).ImageSerFilterList(), false);
    expectOnePoint("another series came");
    for (int i = 0; i < 5; ++i) // the first of those in the other panels
        Window.List.DeleteIsobr(View(2).IsobrView());
    Area.ReLoadPanelImageAll();
    expectOnePoint("images were deleted");
}

TEST_F(LinkedPanels, The3DCursorStaysAtItsPointWhenImagesAreTurnedOrCut)
{
    LoadCube();
    Panel(1).AssignImageList(Window.List, Panel(0).ImageSerFilterList(), false); // the same images
    Panel(0).SetActive(true);
    Area.Show3DCursor();
    // Column 10.25 is off the middle of its pixel, so a turn that rounded to pixel centres would
    // shift the point by 0.25 mm, far beyond the 0.01 allowed below.
    View(0).Set3DCursorImagePoint({10.25F, 50.5F});
    Area.Cursor3DMoved(View(0));
    std::vector<ThxPoint3D> marked;
    for (int i = 0; i < 3; ++i)
        marked.push_back(*View(i).Cursor3DPatientPoint());
    // The changes add up: each runs on what the ones before left, so their order is part of the
    // test. Panels 0 and 1 share their images, and a change made in one has to leave the cursor
    // right in both.
    const std::pair<const char *, std::function<void()>> changes[] = {
        {"turned", [&] { Panel(0).RotateImages90(rtmRight); }},
        {"mirrored in the other panel", [&] { Panel(1).MirrorImages(mrX); }},
        {"turned back", [&] { Panel(0).RotateImages90(rtmLeft); }},
        {"another series", [&] { Panel(2).MirrorImages(mrY); }},
        {"cut",
         [&] {
             const IIsobr image = View(0).IsobrView();
             TFragmentDlg dialog(nullptr, {image}, image);
             dialog.findChild<QToolButton *>("sbtApply")->click();
             EXPECT_LT(image->Width(), Size);
         }},
    };
    for (const auto &[name, change] : changes) {
        change();
        for (int i = 0; i < 3; ++i)
            EXPECT_LE(ThxPoint3D::GetDistance(*View(i).Cursor3DPatientPoint(), marked[i]), 0.01)
                << name << ", panel " << i;
    }
    Panel(0).ScrollImages(Panel(0).ScrollPos() + 1);
    for (int i = 0; i < 3; ++i)
        EXPECT_LE(ThxPoint3D::GetDistance(*View(i).Cursor3DPatientPoint(), marked[i]), 4)
            << "at the next slice, which isn't cut, panel " << i;
}

TEST_F(LinkedPanels, SeriesScrollTogetherAndAnotherPanelCorrectsTheirDistance)
{
    Area.SetColRowCount(3, 1, 1, 1, aldNone);
    Panel(0).SetShowAllSeries(false);
    for (int i = 1; i <= 20; ++i)
        Load(Slice(Axial, i));
    for (int i = 3; i <= 18; i += 3)
        Load({.NumberSerii = 2, .NumberIsobr = i, .PixelSpacing = 1}); // thicker slices
    for (int i = 1; i <= 20; ++i)
        Load({.NumberSerii = 3, .NumberIsobr = i, .Orientation = {}});
    Panel(0).SetActive(true);
    Panel(0).ScrollImages(8);
    EXPECT_EQ(Shown(), "9 3 1");
    Area.CombineScrollSincro();
    // Slice 9 is in both series and is matched by its place. The series without orientation can't
    // be matched and stays at 1 through the whole test.
    EXPECT_EQ(Shown(), "9 9 1");
    Window.SinchroScroll = true;
    Area.StartScrollSincro();
    Panel(0).ScrollImages(15);
    // Slice 16 lies between the thick slices 15 and 18, and 15 is nearer.
    EXPECT_EQ(Shown(), "16 15 1");

    Panel(1).SetActive(true);
    Panel(1).ScrollImages(3); // slice 12; the others stay
    EXPECT_EQ(Shown(), "16 12 1");
    Panel(1).ScrollImages(2);
    // The step before left the panels 16 - 12 = 4 slices apart, and this one keeps that distance:
    // 9 + 4 = 13.
    EXPECT_EQ(Shown(), "13 9 1");
    Panel(0).SetActive(true);
    Panel(0).ScrollImages(11);
    Panel(0).ScrollImages(9);
    // Slice 6 is the nearest thick one for a distance of 4 slices, 10 - 4 = 6, and also for 3, 10
    // - 3 = 7.
    EXPECT_EQ(Shown(), "10 6 1");
}

TEST_F(LinkedPanels, ADoubleClickShowsOneSeriesAloneAndAnotherBringsAllBack)
{
    Load(1, 3);
    const auto doubleClick = [&](TImageView &view) {
        QTest::mouseDClick(Window.windowHandle(), Qt::LeftButton, {}, view.mapTo(&Window, QPoint(100, 100)));
        // Widgets given to deleteLater would linger without this, as the test runs outside an
        // event loop that would destroy them.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    };
    doubleClick(View(0));
    EXPECT_EQ(Area.ImagePanels().size(), 1U) << "there is nothing else";

    for (const int series : {2, 3, 4})
        Load(series, 9);
    Area.SetColRowCount(2, 2, 1, 1, aldView);
    Panel(2).SetColRowCount(2, 1);
    Panel(2).ScrollImages(5);
    Panel(1).ScrollImages(2);
    View(1).SetSelected(true);
    ASSERT_EQ(Series(), "1 2 3 4");
    ASSERT_EQ(Shown(), "1 3 6 7 1");

    doubleClick(View(2, 1));
    EXPECT_EQ(Series(), "3");
    EXPECT_EQ(Shown(), "7");
    // One image arrives for a hidden series and one for the series shown alone. Both have to be in
    // their panels when the layout returns, so each count ends at 10.
    Load({.NumberSerii = 4, .NumberIsobr = 10});
    Load({.NumberSerii = 3, .NumberIsobr = 10});
    Panel(0).SetWindowWidthCenterImages(77, 33);
    EXPECT_EQ(Panel(0).IsobrListPanel().Count(), 10);

    doubleClick(View(0));
    EXPECT_EQ(Series(), "1 2 3 4");
    EXPECT_EQ(Shown(), "1 3 6 7 1");
    EXPECT_EQ(Area.ActiveImage(), &View(2, 1));
    EXPECT_EQ(View(2, 1).IsobrData()->WindowWidth, 77);
    EXPECT_TRUE(View(1).Selected());
    EXPECT_EQ(Panel(3).IsobrListPanel().Count(), 10);
    EXPECT_EQ(Panel(2).IsobrListPanel().Count(), 10);
}

TEST_F(LinkedPanels, ASeriesAloneKeepsTheWindowOfItsPanel)
{
    Load(1, 3);
    Area.SetColRowCount(2, 1, 1, 1, aldNone);
    // Both panels show the same images with different windows, so the window has to be kept for
    // each panel. Otherwise panel 0 would come up alone with the 1500 that was set last.
    Panel(1).AssignImageList(Window.List, Panel(0).ImageSerFilterList(), true);
    Panel(0).SetActive(true);
    Panel(0).SetWindowWidthCenterImages(300, 30);
    Panel(1).SetActive(true);
    Panel(1).SetWindowWidthCenterImages(1500, -600);
    const auto width = [&](int panel) { return View(panel).IsobrData()->WindowWidth; };
    Panel(0).SetActive(true);
    Area.MouseDblClick(View(0));
    EXPECT_EQ(width(0), 300);
    Panel(0).SetWindowWidthCenterImages(80, 40);
    Area.MouseDblClick(View(0));
    EXPECT_EQ(std::pair(width(0), width(1)), std::pair(80, 1500));
}

TEST_F(LinkedPanels, ShowWhatWasChangedOnASeriesAlone)
{
    LoadCube();
    Panel(1).SetActive(true);
    const QImage before = View(1).grab().toImage();
    Area.MouseDblClick(View(1));
    Panel(0).SetWindowWidthCenterImages(40, 20);
    Area.MouseDblClick(View(0));
    const QImage back = View(1).grab().toImage();
    // A forced repaint must change nothing, which shows that the picture grabbed on return already
    // had the new window. The comparison with the first picture makes sure that the window made a
    // visible difference.
    View(1).RepaintImage();
    EXPECT_EQ(back, View(1).grab().toImage());
    EXPECT_NE(back, before);
}
