/*
 * Drives overlays through mouse events on a real panel window, from the first press to the
 * finished object in the image's overlay list. WillDraw chooses what a left drag creates; right
 * drags move an existing overlay, while right clicks open its menu. Results are read back from the
 * list, from the label text and from the Modified flag. The last test works on a bitmap overlay
 * directly, without the mouse.
 */
#include "viewer/panel_window.h"

#include "measure/overlays/bitmap_overlay.h"
#include "measure/overlays/line_overlays.h"
#include "measure/regions/ismer_list.h"
#include "viewer/panels/text_editor.h"

#include <QApplication>
#include <QPainter>

#include <gtest/gtest.h>

namespace {

class OverlayHand : public testing::Test {
protected:
    // Three images stand in two views, so the third is in the list without being shown. The
    // Modified flag is cleared at the end, so that a test sees only the changes it makes itself.
    OverlayHand()
    {
        Window.Panel().SetColRowCount(2, 1);
        for (int i = 1; i <= 3; ++i)
            Window.Load({.NumberIsobr = i});
        Window.Panel().ScrollImages(0);
        Window.LeftMode = bmIsmer;
        Image = Window.View().IsobrView();
        Image->SetModified(false);
        Window.activateWindow();
    }

    // Sets what the left button starts: a new overlay of type T at the pressed point, which the
    // rest of the drag then shapes.
    template <class T>
    void WillDraw()
    {
        Window.LeftHandler = [](TImageView &view, QMouseEvent &event) {
            view.DrawOverlay(std::make_shared<T>(event.pos(), view.OverlayFrame(), 14), event.pos());
        };
    }
    void Drag(QPoint from, QPoint to, Qt::MouseButton button = Qt::LeftButton)
    {
        Window.Drag(Window.View(), from, {to}, button);
    }
    // The cast to a reference throws std::bad_cast if the overlay carries no label.
    QString Text(int index = 0) const
    {
        return dynamic_cast<TLabelledOverlay &>(*Image->OverlayList().Items(index)).Text();
    }
    double Zoom() const { return Window.View().IsobrData()->ImageViewArea.Zoom; }
    // Turns the labelled length back into view pixels: divided by the pixel size it is in image
    // pixels, times the zoom in view pixels. A drag from x 50 to 150 thus gives 100 at any zoom.
    // It needs a label that is a plain number.
    double Length() const { return Text().toDouble() / Image->ScaleX() * Zoom(); }
    // A failed ASSERT leaves only this helper; the calling test runs on.
    void Menu(int entry) const
    {
        auto *const menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
        ASSERT_NE(menu, nullptr);
        menu->actions()[entry]->trigger();
        menu->close();
    }

    TPanelWindow Window;
    IIsobr Image;
};

} // namespace

TEST_F(OverlayHand, DrawsAndDragsWithOneMove)
{
    WillDraw<TkivIsmerLine>();
    Drag({50, 100}, {51, 100}); // too short
    EXPECT_EQ(Image->OverlayList().Count(), 0);
    EXPECT_FALSE(Image->Modified());
    Drag({50, 100}, {150, 100});
    ASSERT_EQ(Image->OverlayList().Count(), 1);
    EXPECT_EQ(Window.OverlaysCreated, 1);
    EXPECT_NEAR(Length(), 100, 0.5);
    const QString text = Text();

    Image->SetModified(false);
    Drag({150, 100}, {152, 102}, Qt::RightButton); // a click: the menu
    EXPECT_NEAR(Length(), 100, 0.5);
    EXPECT_FALSE(Image->Modified());
    ASSERT_NE(QApplication::activePopupWidget(), nullptr);
    QApplication::activePopupWidget()->close();
    // Takes the end at (150, 100) to (50, 250). The other end stays at (50, 100), so the line is
    // now vertical and 150 long.
    Drag({150, 100}, {50, 250}, Qt::RightButton);
    EXPECT_NEAR(Length(), 150, 0.5);
    EXPECT_NE(Text(), text);
    EXPECT_TRUE(Image->Modified());
    EXPECT_EQ(QApplication::activePopupWidget(), nullptr);
    EXPECT_EQ(Window.SelectMenus, 0);

    // The point lies on the moved line, between y 100 and 250, so the menu is the overlay's.
    Drag({50, 180}, {50, 180}, Qt::RightButton);
    Menu(0);
    EXPECT_EQ(Image->OverlayList().Count(), 0);
}

TEST_F(OverlayHand, AnAngleTakesTwoDrags)
{
    WillDraw<TkivIsmerUgol>();
    Drag({50, 100}, {150, 100});
    // One side alone is not yet an overlay, so nothing is in the list.
    EXPECT_EQ(Image->OverlayList().Count(), 0);
    Drag({150, 110}, {150, 200});
    ASSERT_EQ(Image->OverlayList().Count(), 1);
    EXPECT_EQ(Text(), "90.0°");

    Drag({50, 300}, {150, 300});
    Drag({10, 10}, {10, 10}, Qt::RightButton); // gives it up
    // If the right click had not dropped the first side, this drag would complete a second angle
    // and the count would become 2.
    Drag({50, 300}, {150, 300});
    Window.Drag(Window.View(1), {50, 50}, {{60, 60}}, Qt::LeftButton); // and so does another view
    EXPECT_EQ(Image->OverlayList().Count(), 1);
    Drag({50, 300}, {150, 300});
    // Scrolling the image out of its view drops the third unfinished angle as well.
    Window.Panel().ScrollImages(1);
    Window.Panel().ScrollImages(0);
    EXPECT_EQ(Image->OverlayList().Count(), 1);
}

TEST_F(OverlayHand, TextsAreTypedOnTheView)
{
    WillDraw<TkivInfoLabel>();
    Drag({50, 100}, {150, 100});
    auto *editor = Window.View().findChild<TViewTextEditor *>();
    ASSERT_NE(editor, nullptr);
    QTest::keyClicks(editor, "bone");
    // No key ends the typing; scrolling away has to store the text in the image it was typed on.
    Window.Panel().ScrollImages(1); // it stays on its image
    Window.Panel().ScrollImages(0);
    ASSERT_EQ(Image->OverlayList().Count(), 1);
    EXPECT_EQ(Text(), "bone");
}

TEST_F(OverlayHand, CopiesAndDeletionReachTheSelectedImages)
{
    WillDraw<TkivIsmerLine>();
    Drag({50, 100}, {150, 100});
    TPanelImage &panel = Window.Panel();
    panel.SelectAllImages(true);
    panel.CloneImageOverlayForSelectedView(Window.View(), *Image->OverlayList().Items(0));
    const IIsobr second = panel.IsobrListPanel().Items(1)->Isobr,
                 third = panel.IsobrListPanel().Items(2)->Isobr;
    // The source is selected too but must not receive a copy of its own overlay.
    EXPECT_EQ(Image->OverlayList().Count(), 1);
    EXPECT_EQ(second->OverlayList().Count(), 1);
    // The third image is in no view, so the copy goes by selection and not by what is shown.
    EXPECT_EQ(third->OverlayList().Count(), 1);
    Drag({100, 100}, {100, 100}, Qt::RightButton);
    Menu(1);
    for (const IIsobr &image : {Image, second, third})
        EXPECT_EQ(image->OverlayList().Count(), 0);
}

TEST_F(OverlayHand, APictureOverTheImageHasItsTrueSize)
{
    TIsobr shown;
    shown.CreateIsobrBuffer(20, 10, 24);
    std::fill_n(shown.BitsPtr(), shown.SizeIsobr(), std::uint8_t{100});
    for (int x = 9; x < 12; ++x)
        for (int y = 4; y < 7; ++y)
            shown.SetPixels(x, y, 0xFFFFFF);
    shown.SetScaleX(2 * Image->ScaleX());
    shown.SetScaleY(2 * Image->ScaleY());
    // A shown pixel is twice as large as one of the image, and the zoom is 2, so it covers 4 view
    // pixels: 20 by 10 becomes 80 by 40, from (60, 80) to (140, 120). The bright patch starts at x
    // 60 + 9 * 4 = 96 and y 80 + 4 * 4 = 96.
    TkivBitmapOverlay overlay(*Image, shown, {100, 100}, {{{}, {}}, 2}); // 80 by 40
    const TOverlayFrame frame({{}, {}}, 2);
    QImage picture(200, 200, QImage::Format_RGB32);
    picture.fill(Qt::blue);
    QPainter canvas(&picture);
    overlay.Draw(canvas, frame);
    EXPECT_EQ(picture.pixelColor(70, 100), QColor(100, 100, 100));
    EXPECT_EQ(picture.pixelColor(102, 102), Qt::blue) << "bright pixels are clear";
    EXPECT_EQ(picture.pixelColor(100, 130), Qt::blue);
    // A quarter turn about the centre swaps the sides: now x 80 to 120 and y 60 to 140, which
    // takes in (100, 130) and leaves out (70, 100).
    overlay.Turn({150, 100}, {100, 150}, frame);
    EXPECT_TRUE(overlay.Contains({100, 130}, frame));
    EXPECT_FALSE(overlay.Contains({70, 100}, frame));
}
