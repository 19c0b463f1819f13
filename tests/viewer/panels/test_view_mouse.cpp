/*
 * Follows mouse actions on image views to what they change in the panel's items. A left drag sets
 * the window or zoom, a right drag moves the image, both buttons together page, and clicks select
 * or open menus; short movements count as clicks. Items are addressed by their index in the list,
 * which differs from the view number once the panel is scrolled. The rest covers commands across
 * several panels and selecting by typed ranges or steps.
 */
#include "viewer/panel_window.h"

#include "measure/measuring_tools/measuring_tool_list.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

// Slices 1 to 5 of one series and a radiograph, in a 2 x 2 grid; the first view is active.
class ViewMouse : public testing::Test {
protected:
    ViewMouse()
    {
        Window.Panel().SetColRowCount(2, 2);
        for (int i = 1; i <= 5; ++i)
            Window.Load({.NumberIsobr = i, .WindowWidth = 2500, .WindowCenter = 40});
        Window.Load({.Modality = "CR", .NumberSerii = 2, .WindowWidth = 2500, .WindowCenter = 40});
        Window.Panel().ScrollImages(0);
        Window.View().SetActive(true);
    }

    // Returns a reference into the list, so what it is compared with must be copied before the
    // next drag.
    TIsobrPanelData &Item(int index) { return Window.Panel().IsobrListPanel().Items(index)->IsobrPanelData; }
    // Starts at (100, 100) in the view and takes the movement, not the end point.
    void Drag(QPoint by, Qt::MouseButton button = Qt::LeftButton, int view = 0)
    {
        const QPoint from = {100, 100};
        Window.Drag(Window.View(view), from, {from + by}, button);
    }
    std::vector<int> Selected()
    {
        std::vector<int> indices;
        for (int i = 0; i < Window.Panel().IsobrListPanel().Count(); ++i)
            if (Item(i).Selected)
                indices.push_back(i);
        return indices;
    }

    TPanelWindow Window;
};

using TIndices = std::vector<int>;

} // namespace

TEST_F(ViewMouse, AWindowDragChangesTheSeriesOfASlice)
{
    // At this width a pixel to the right takes 2 off the width and a pixel up takes 1 off the
    // centre: 2500 - 10 = 2490 and 40 - 3 = 37.
    Drag({5, -3});
    for (int i = 0; i < 5; ++i) {
        EXPECT_EQ(Item(i).WindowWidth, 2490);
        EXPECT_EQ(Item(i).WindowCenter, 37);
        // The new window goes into the image as well as into the panel's data about it.
        EXPECT_EQ(Window.Panel().IsobrListPanel().Items(i)->Isobr->WindowWidth(), 2490);
    }
    EXPECT_EQ(Item(5).WindowWidth, 2500);

    Window.Panel().SetWindowWidthCenterImages(6, 40);
    // Fifty pixels would take the width far below zero; it is held at 2.
    Drag({50, 0});
    EXPECT_EQ(Item(0).WindowWidth, 2);
}

TEST_F(ViewMouse, ADragOnARadiographChangesItAlone)
{
    // Position 2 brings item 5, the radiograph, into view 3.
    Window.Panel().ScrollImages(2);
    Drag({5, 0}, Qt::LeftButton, 3);
    EXPECT_EQ(Item(5).WindowWidth, 2490);
    EXPECT_EQ(Item(4).WindowWidth, 2500);
}

TEST_F(ViewMouse, ADragStartsBehindItsDeadZone)
{
    TImageView &view = Window.View();
    const TPointF pos = Item(0).ImageViewArea.ImageViewPos;
    Window.Press(view, {100, 100}, Qt::RightButton);
    Window.Move(view, {103, 104});
    // Three and four pixels from the press are still inside the zone, so nothing moves.
    EXPECT_EQ(Item(0).ImageViewArea.ImageViewPos, pos);
    Window.Move(view, {106, 104});
    // Once outside, the whole way from the press counts, 6 and 4, so the image does not lag behind
    // the pointer.
    EXPECT_EQ(Item(0).ImageViewArea.ImageViewPos, (TPointF{pos.X + 6, pos.Y + 4}));
    Window.Move(view, {107, 104});
    EXPECT_EQ(Item(0).ImageViewArea.ImageViewPos, (TPointF{pos.X + 7, pos.Y + 4}));
    Window.Release(view, {107, 104}, Qt::RightButton);
    EXPECT_EQ(Window.SelectMenus, 0);

    // The middle button has none, even after a click that stayed within one.
    Drag({1, 0});
    Drag({1, 0}, Qt::MiddleButton);
    // Only the middle drag counted, for 2 per pixel. Had the left one worked too, the width would
    // be 2496.
    EXPECT_EQ(Item(0).WindowWidth, 2498);
}

TEST_F(ViewMouse, AZoomDragKeepsThePressedPoint)
{
    Window.LeftMode = bmZoom;
    // A copy, because the drag changes the item itself.
    const TImageViewArea before = Item(0).ImageViewArea;
    Drag({0, 20});
    const TImageViewArea &after = Item(0).ImageViewArea;
    // Each pixel downwards takes a four-hundredth off: 20 / 400 = 0.05.
    EXPECT_DOUBLE_EQ(after.Zoom, before.Zoom * 0.95);
    // Finds the image point under (100, 100), where the drag began. It must be the same before and
    // after.
    const auto pressed = [](const TImageViewArea &area) {
        return CanvasToImagePoint({100, 100}, area, static_cast<float>(area.Zoom));
    };
    EXPECT_NEAR(pressed(after).X, pressed(before).X, 0.001);
    EXPECT_NEAR(pressed(after).Y, pressed(before).Y, 0.001);
}

TEST_F(ViewMouse, ZoomHasItsLimits)
{
    TPanelImage &panel = Window.Panel();
    panel.ZoomImages(1, false, {});
    panel.ZoomImagesMouseWheel(120, {});
    // One wheel step takes an eighth off the zoom.
    EXPECT_DOUBLE_EQ(Item(0).ImageViewArea.Zoom, 0.875);
    for (int i = 0; i < 100; ++i)
        panel.ZoomImagesMouseWheel(-120, {});
    EXPECT_DOUBLE_EQ(Item(0).ImageViewArea.Zoom, 64);
    panel.ZoomImages(-1000, true, {});
    // Dragging stops at 32, below the 64 the wheel can reach, so this drag lowers the zoom
    // although its direction enlarges.
    EXPECT_DOUBLE_EQ(Item(0).ImageViewArea.Zoom, 32);
    panel.ZoomImages(400, true, {});
    // 400 pixels would bring the zoom to zero; it stops at 0.01.
    EXPECT_DOUBLE_EQ(Item(0).ImageViewArea.Zoom, 0.01);
    panel.ZoomImages(50, false, {});
    // A zoom given outright may exceed the limit for dragging.
    EXPECT_DOUBLE_EQ(Item(0).ImageViewArea.Zoom, 50);
}

TEST_F(ViewMouse, BothButtonsPageThroughTheImages)
{
    TImageView &view = Window.View();
    Window.Press(view, {50, 50}, Qt::LeftButton);
    Window.Press(view, {50, 50}, Qt::RightButton);
    Window.Move(view, {50, 51});
    // With both buttons down a single pixel is enough; there is no dead zone.
    EXPECT_EQ(Window.Panel().ScrollPos(), 1);
    Window.Move(view, {50, 90});
    // Six images in four views end at position 2, so the long move cannot go further.
    EXPECT_EQ(Window.Panel().ScrollPos(), 2);
    Window.Release(view, {50, 90}, Qt::LeftButton);
    Window.Release(view, {50, 90}, Qt::RightButton);
    EXPECT_EQ(Window.SelectMenus, 0);
    EXPECT_EQ(Item(0).WindowWidth, 2500);
}

TEST_F(ViewMouse, AClickSelectsOrOpensTheMenu)
{
    TImageView &second = Window.View(1);
    Window.Press(second, {50, 50}, Qt::LeftButton, Qt::ControlModifier);
    Window.Release(second, {50, 50}, Qt::LeftButton);
    EXPECT_EQ(Selected(), TIndices{1});
    EXPECT_EQ(Window.Panel().ActiveImage(), &second);
    const QPoint mark = second.GetSelectMarkRect().center();
    // A drag that ends where it starts is a plain click. On the mark it needs no Ctrl to undo the
    // selection.
    Window.Drag(second, mark, {mark}, Qt::LeftButton);
    EXPECT_EQ(Selected(), TIndices{});
    Window.Drag(second, {50, 50}, {{52, 50}}, Qt::RightButton);
    EXPECT_EQ(Window.SelectMenus, 1);
}

TEST(SeveralPanels, CommandsReachTheSelectedImagesOfAllPanels)
{
    TPanelWindow window(2);
    for (TPanelImage *panel : window.Panels)
        panel->SetColRowCount(1, 1);
    for (int i = 1; i <= 3; ++i)
        window.Load({.NumberIsobr = i});
    // The return type has to be a reference: a copy would take the Selected flags set below and
    // never reach the list.
    const auto item = [&](int panel, int index) -> TIsobrPanelData & {
        return window.Panel(panel).IsobrListPanel().Items(index)->IsobrPanelData;
    };
    window.Panel(0).ScrollImages(0);
    window.View().SetActive(true);
    item(0, 0).Selected = item(0, 2).Selected = item(1, 1).Selected = true;
    window.Panel(0).SetPaletteImages(tpFlow);
    const auto palettes = [&](int panel) {
        return std::vector{item(panel, 0).Palette, item(panel, 1).Palette, item(panel, 2).Palette};
    };
    // Item 1 stays grey in the first panel and turns in the second, where it alone is selected,
    // although the command went to the first panel only.
    EXPECT_EQ(palettes(0), (std::vector{tpFlow, tpGray, tpFlow}));
    EXPECT_EQ(palettes(1), (std::vector{tpGray, tpFlow, tpGray}));
    EXPECT_EQ(window.Panel(0).GetListActiveImages()->Count(), 3);
}

TEST(SeveralPanels, OnlyOneViewOfOnePanelIsActive)
{
    TPanelWindow window(2);
    for (TPanelImage *panel : window.Panels)
        panel->SetColRowCount(2, 1);
    for (int i = 1; i <= 2; ++i)
        window.Load({.NumberIsobr = i});
    TImageView &view = *window.Panel(1).ImageView(1);
    window.Drag(view, {9, 9}, {{9, 9}}, Qt::LeftButton);
    EXPECT_EQ(window.ActivePanel, &window.Panel(1));
    EXPECT_FALSE(window.Panel(0).Active());
    EXPECT_TRUE(view.Active());
    EXPECT_FALSE(window.Panel(1).ImageView(0)->Active());

    // Red around the active view, pale blue and grey around the others.
    const QImage picture = window.grab().toImage();
    // Takes one pixel of the view's left border, at a height clear of its corners.
    const auto frame = [&](const TImageView &v) {
        return picture.pixelColor(v.mapTo(&window, QPoint(1, 60)));
    };
    EXPECT_EQ(frame(view), QColor(0xFF, 0x28, 0x38));
    EXPECT_EQ(frame(*window.Panel(1).ImageView(0)), QColor(0xB8, 0xC7, 0xF8));
    EXPECT_EQ(frame(*window.Panel(0).ImageView(0)), QColor(0x80, 0x80, 0x80));
}

TEST_F(ViewMouse, ADoubleClickMayRebuildTheGridUnderIt)
{
    Window.OnImageDblClick = [&](TImageView &view) {
        EXPECT_EQ(&view, &Window.View(3));
        // Removes the view whose double click is still being handled, so that view must outlive
        // this call.
        Window.Panel().SetColRowCount(1, 1);
    };
    TImageView &view = Window.View(3);
    const QPoint mark = view.GetSelectMarkRect().center();
    QTest::mouseDClick(Window.windowHandle(), Qt::LeftButton, {}, view.mapTo(&Window, mark));
    EXPECT_GT(Window.Panel().ImageViewCount(), 1) << "quick clicks select";
    QTest::mouseDClick(Window.windowHandle(), Qt::LeftButton, {}, view.mapTo(&Window, QPoint(50, 50)));
    // Carries out the deferred deletion; the reference to the old view must not be used from here
    // on.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_EQ(Window.Panel().ImageViewCount(), 1);
    // The double click had made the fourth view active, and the smaller grid keeps the active
    // image.
    EXPECT_EQ(Window.View().IsobrView()->DataID().NumberIsobr, 4);
}

TEST_F(ViewMouse, ADoubleClickThatSelectsDoesNothingElse)
{
    Window.OnImageDblClick = [](TImageView &) { ADD_FAILURE(); };
    TImageView &view = Window.View(3);
    QTest::mouseDClick(Window.windowHandle(), Qt::LeftButton, {},
                       view.mapTo(&Window, view.GetSelectMarkRect().center()));
    // The two presses must not cancel each other out: the mark turns the selection on once, and
    // the Ctrl double click below turns it off once.
    EXPECT_TRUE(view.Selected());
    QTest::mouseDClick(Window.windowHandle(), Qt::LeftButton, Qt::ControlModifier,
                       view.mapTo(&Window, QPoint(50, 50)));
    EXPECT_FALSE(view.Selected());
}

TEST_F(ViewMouse, AClickOnAMeasurementOpensItsMenuAndKeepsUnsavedChanges)
{
    // A tool that covers the left 60 pixels of the view and reports a change as soon as it is
    // moved.
    class TTool : public ThxCustomMeasuringTool {
        bool PointInTool(TPoint p, const TImageViewArea &) const override { return p.X < 60; }
        void MouseMove(IhxMeasuringOwner &, const TMeasuringMouse &, const TImageViewArea &) override
        {
            Changed = true;
        }
    };
    TIsobr &image = *Window.View().IsobrView();
    ThxCustomMeasuringTool &tool = image.MeasuringToolList().Add(std::make_unique<TTool>());
    image.SetModified(false);
    // Five pixels are a drag, so the tool moves, the image counts as modified, and no menu opens.
    Window.Drag(Window.View(), {50, 50}, {{55, 50}}, Qt::RightButton);
    EXPECT_TRUE(image.Modified());
    EXPECT_EQ(Window.ToolOfMenu, nullptr);

    // With the tool unchanged, the click that follows must not reset the image's Modified flag,
    // which still stands for the earlier drag.
    tool.Changed = false;
    Window.Press(Window.View(), {50, 50}, Qt::RightButton);
    Window.Release(Window.View(), {50, 50}, Qt::RightButton);
    EXPECT_EQ(Window.ToolOfMenu, &tool);
    EXPECT_TRUE(image.Modified());
    EXPECT_EQ(Window.SelectMenus, 0);
    // Deletes the tool the menu was opened for, so the reference to it is no longer valid after
    // this.
    Window.View().DeleteMeasuringTool(false);
    EXPECT_EQ(image.MeasuringToolList().Count(), 0);
}

TEST_F(ViewMouse, SelectsImagesByTypedRanges)
{
    TPanelImage &panel = Window.Panel();
    // Texts are series/number, and items 0 to 4 are 1/1 to 1/5, item 5 is 2/1. A number alone
    // takes the series before it, so "1/1, 3" means 1/1 and 1/3. A range may run from one series
    // into the next; an unfinished one selects nothing. Each call replaces the selection before
    // it.
    const struct {
        const char *Text;
        TIndices Selected;
    } images[] = {{"1/1, 1/3", {0, 2}}, {"1/2 - 1/4", {1, 2, 3}},
                  {"1/1, 3", {0, 2}},   {"1/5-2/1", {4, 5}},
                  {"1/2 -", {}},        {"", {}}};
    for (const auto &c : images) {
        panel.SelectDiapasonImages(c.Text);
        EXPECT_EQ(Selected(), c.Selected) << c.Text;
    }
    panel.SelectDiapasonSeries("2, 7 - 9");
    EXPECT_EQ(Selected(), TIndices{5});
    EXPECT_THROW(panel.SelectDiapasonImages("1/1, 2/x"), std::runtime_error);
    // The first part was valid, but an error in a later one leaves the old selection as it was.
    EXPECT_EQ(Selected(), TIndices{5});
    // The ends are not swapped, so a range running backwards is empty, though both series lie
    // between 1 and 5.
    panel.SelectDiapasonSeries("5-1");
    EXPECT_EQ(Selected(), TIndices{});
}

TEST_F(ViewMouse, SelectsEveryNthImage)
{
    TPanelImage &panel = Window.Panel();
    panel.ScrollImages(2);
    panel.ImageView(2)->SetActive(true); // item 4
    // From the first image on, one is skipped after each one taken, and it stops after two: items
    // 0 and 2, not 4.
    panel.SelectImagesAfterN(1, 2, false);
    EXPECT_EQ(Selected(), (TIndices{0, 2}));
    // Starts at the active item 4, skips none and has no limit, so 4 and 5 join what was selected
    // before.
    panel.SelectImagesAfterN(0, 0, true);
    EXPECT_EQ(Selected(), (TIndices{0, 2, 4, 5}));
    // Unlike the call before, this replaces the selection: item 0 goes, as it is not on the
    // screen.
    panel.SelectVisibleImages();
    EXPECT_EQ(Selected(), (TIndices{2, 3, 4, 5}));
}
