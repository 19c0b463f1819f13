/*
 * Checks the mode that shows a large image whole in one panel and a view-sized piece of it, pixel
 * for pixel, in the panel beside it. Both panels scroll over the pieces, numbered row by row, and
 * a click in the whole image jumps to the piece under it. The fixture builds three panels with
 * their own grids and positions, because leaving the mode has to bring that layout back.
 */
#include "image_model/image/image_routines.h"
#include "viewer/viewing_area_window.h"

#include <gtest/gtest.h>

namespace {

class SectorViewing : public testing::Test, protected TViewingAreaWindow {
protected:
    // The radiograph's values change by 7 per column and 13 per row, so a piece cut one pixel off
    // would be noticed. The panels get differing positions to give the restored layout something
    // to prove.
    SectorViewing() : TViewingAreaWindow({1000, 500})
    {
        Load(1, 4);
        Load({.Modality = "DX",
              .NumberSerii = 2,
              .Width = 1100,
              .Height = 900,
              .WindowWidth = 4096,
              .WindowCenter = 2048,
              .Value = [](int x, int y) { return (x * 7 + y * 13) % 4096; }});
        Load(3, 5);
        Area.SetColRowCount(3, 1, 1, 1, aldView);
        Panel(0).ScrollImages(2);
        Panel(2).SetColRowCount(1, 2);
        Panel(2).ScrollImages(3);
        Panel(1).SetActive(true);
    }

    // The picture beside equals the image from there on, pixel by pixel.
    void ExpectSector(int left, int top)
    {
        const IIsobr image = View(0).IsobrView(), sector = View(1).IsobrView();
        // At zoom 1 each pixel of the piece takes one of the view, which is the point of the mode.
        EXPECT_DOUBLE_EQ(View(1).IsobrData()->ImageViewArea.Zoom, 1);
        for (int y = 0; y < sector->Height(); ++y)
            for (int x = 0; x < sector->Width(); ++x) {
                // Pieces at the right and lower edge may reach past the image; that part has
                // nothing to compare with.
                const bool inside = left + x < image->Width() && top + y < image->Height();
                if (inside && sector->GetPixels(x, y) != image->GetPixels(left + x, top + y)) {
                    ADD_FAILURE() << "differs at " << x << ", " << y;
                    // Stops at the first difference, or a shifted piece would report nearly each
                    // of its pixels.
                    return;
                }
            }
    }
};

} // namespace

TEST_F(SectorViewing, EverySectorIsReachedByScrollingAndByAClick)
{
    Area.SectorViewingTurnOn(0);
    ASSERT_TRUE(Area.SectorViewing());
    const int width = View(1).IsobrView()->Width(), height = View(1).IsobrView()->Height();
    EXPECT_EQ(width, View(1).width() - 4);
    EXPECT_EQ(height, View(1).height() - 4);
    // Rounds up, so a partly filled column counts: a piece 400 wide would need (1100 + 399) / 400
    // = 3 columns.
    const int cols = (1100 + width - 1) / width, rows = (900 + height - 1) / height;
    ASSERT_GT(cols, 2);
    EXPECT_EQ(Panel(0).ScrollBar().MaxActual(), cols * rows - 1);
    EXPECT_EQ(Panel(1).ScrollBar().MaxActual(), cols * rows - 1);
    ExpectSector(0, 0);
    // The index is row * cols + column, so cols + 1 is the second piece of the second row.
    Panel(0).ScrollBar().setValue(cols + 1);
    EXPECT_EQ(Panel(1).ScrollPos(), cols + 1);
    ExpectSector(width, height);
    const IIsobr image = View(0).IsobrView(), sector = View(1).IsobrView();
    // The piece is an image of its own and must not appear in the series it was cut from.
    EXPECT_EQ(image->Series()->IsobrCount(), 1);
    EXPECT_NE(sector->SOPInstanceUID(), image->SOPInstanceUID());
    // The piece starts width pixels to the right, and the expected place is half that number, as a
    // pixel measures 0.5 here.
    EXPECT_FLOAT_EQ(GetImagePlacement(*sector).ImagePosition.X, static_cast<float>(width) / 2);
    EXPECT_DOUBLE_EQ(sector->DicomDataset()->Attributes().GetItem(0x0020, 0x0032)->GetAsFloat(1),
                     height / 2.0);
    Panel(1).ScrollImages(1000);
    EXPECT_EQ(Panel(0).ScrollPos(), cols * rows - 1);
    ExpectSector((cols - 1) * width, (rows - 1) * height);

    const TImageViewArea &area = View(0).IsobrData()->ImageViewArea;
    // Takes a point in image pixels and converts it to the view by zoom and offset before
    // clicking.
    const auto click = [&](double x, double y) {
        const QPoint pos(static_cast<int>(x * area.Zoom + area.ImageViewPos.X),
                         static_cast<int>(y * area.Zoom + area.ImageViewPos.Y));
        Window.Press(View(0), pos, Qt::LeftButton);
        Window.Release(View(0), pos, Qt::LeftButton);
    };
    // The middle of the second column in the first row, hence piece 1.
    click(width * 1.5, height * 0.5);
    EXPECT_EQ(Panel(1).ScrollPos(), 1);
    click(100, -20);
    EXPECT_EQ(Panel(1).ScrollPos(), 1) << "beside the image";

    Area.SetSectorViewingMode(1);
    EXPECT_EQ(Panel(0).width(), Area.width());
    EXPECT_EQ(Panel(1).ScrollPos(), 0);
    ExpectSector(0, 0);
}

TEST_F(SectorViewing, TheLayoutComesBackWhateverHappenedMeanwhile)
{
    const std::string series = Series(), shown = Shown();
    ASSERT_EQ(shown, "3 1 4 5");
    View(2, 1).SetSelected(true);
    Area.SectorViewingTurnOn(1);
    const std::string sectorView = Shown();

    // Arrivals, reloads and series commands must not disturb the mode; the new images are looked
    // for after it ends.
    Load({.NumberSerii = 3, .NumberIsobr = 6}); // images arrive
    Load({.NumberSerii = 4, .NumberIsobr = 1});
    Area.ReLoadPanelImageAll();
    Panel(0).SetVisibleSerii(Window.List, 2);
    Panel(0).AssignImageList(Window.List, {}, true);
    EXPECT_EQ(Shown(), sectorView);
    QTest::mouseDClick(Window.windowHandle(), Qt::LeftButton, {}, View(1).mapTo(&Window, QPoint(50, 50)));
    EXPECT_EQ(Area.ImagePanels().size(), 2U);
    Area.resize(30, 30); // smaller than any sector
    Area.resize(900, 450);
    // Set while the piece is shown, this window has to pass to the image itself, which is checked
    // after the mode is off.
    Panel(0).SetWindowWidthCenterImages(500, 300);
    Window.MeasuringToolID = 2;
    Window.Press(View(1), {50, 50}, Qt::LeftButton);
    Window.Release(View(1), {80, 50}, Qt::LeftButton);
    Window.MeasuringToolID = 0;

    Area.SectorViewingTurnOff();
    // Objects given to deleteLater are destroyed now, so that anything still using them would show
    // up in the checks below.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_EQ(Series(), series);
    EXPECT_EQ(Shown(), shown);
    EXPECT_EQ(Area.ActivePanel(), &Panel(1));
    EXPECT_EQ(View(1).IsobrData()->WindowWidth, 500);
    // Five images of the series plus the one that arrived during the mode.
    EXPECT_EQ(Panel(2).IsobrListPanel().Count(), 6);
    // The restored panels must fit the new width of 900, not the one they had when the mode began.
    EXPECT_EQ(Panel(2).geometry().right(), 898);
    EXPECT_EQ(Panel(0).ScrollPos(), 2);

    const QImage back = View(1).grab().toImage();
    View(1).RepaintImage();
    EXPECT_EQ(back, View(1).grab().toImage()) << "the picture has the new window too";

    // From a series shown alone, and back to it.
    Area.MouseDblClick(View(1));
    Area.SectorViewingTurnOn(0);
    Area.SectorViewingTurnOff();
    EXPECT_EQ(Series(), "2");
    Area.MouseDblClick(View(0));
    EXPECT_EQ(Series(), series);
    Area.SectorViewingTurnOn(0);
    Area.ClearPanelAll();
    // Clearing also ends the mode: the four views of the earlier layout are back, and empty.
    EXPECT_EQ(Shown(), "- - - -");
}
