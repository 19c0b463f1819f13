/*
 * Tests how measuring tools and text labels are made, changed and ended in an image view by mouse
 * and keyboard. The fixture opens a one-view panel with two images and keeps a handle to the
 * first, so the tests can scroll away and still look at its tool list. The chosen tool ID decides
 * what a left click begins, and the tests then count the tools or read the label.
 */
#include "viewer/panel_window.h"

#include "measure/measuring_tools/distance_line.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/measuring_tools/text_label.h"
#include "viewer/panels/text_editor.h"

#include <gtest/gtest.h>

namespace {

class MeasuringView : public testing::Test {
protected:
    MeasuringView()
    {
        Window.Panel().SetColRowCount(1, 1);
        for (int i = 1; i <= 2; ++i)
            Window.Load({.NumberIsobr = i});
        Window.Panel().ScrollImages(0);
        Image = Window.View().IsobrView();
        Image->SetModified(false);
        Window.activateWindow();
    }

    TImageView &View() { return Window.View(); }
    ThxMeasuringToolList &Tools() { return Image->MeasuringToolList(); }
    // Runs pending deletions first, since an editor closed with deleteLater would otherwise still
    // be found as a child. The result is null when no text is being typed.
    TViewTextEditor *Editor()
    {
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        return View().findChild<TViewTextEditor *>();
    }
    void Click(QPoint pos, Qt::MouseButton button = Qt::LeftButton)
    {
        Window.Drag(View(), pos, {pos}, button);
    }
    // Without an editor the ASSERT ends this helper alone, and the calling test goes on. The
    // editor is looked up again before the last key because it can have closed during the typing.
    void Type(const QString &text, Qt::Key last)
    {
        ASSERT_NE(Editor(), nullptr);
        QTest::keyClicks(Editor(), text);
        if (Editor())
            QTest::keyClick(Editor(), last);
    }
    QString Label() { return static_cast<ThxMeasuringLabel &>(Tools().GetItem(0)).Text(); }

    TPanelWindow Window;
    IIsobr Image;
};

} // namespace

TEST_F(MeasuringView, ATypedLabelEntersTheImageWhenItIsAccepted)
{
    Window.MeasuringToolID = ThxMeasuringLabel::ID;
    Click({100, 100});
    Type("bone", Qt::Key_Escape);
    EXPECT_EQ(Tools().Count(), 0);
    EXPECT_FALSE(Image->Modified());

    Click({100, 100});
    EXPECT_EQ(Window.ToolsCreated, 0);
    Type("bone", Qt::Key_Return);
    EXPECT_EQ(Editor(), nullptr);
    ASSERT_EQ(Tools().Count(), 1);
    EXPECT_EQ(Label(), "bone");
    EXPECT_EQ(Window.ToolsCreated, 1);
    EXPECT_TRUE(Image->Modified());

    Window.MeasuringToolID = 0;
    Image->SetModified(false);
    // Draws the label at once, before the double click near its place opens it again; the s is
    // then added to the old text.
    Window.grab();
    QTest::mouseDClick(Window.windowHandle(), Qt::LeftButton, {}, View().mapTo(&Window, QPoint(105, 105)));
    Type("s", Qt::Key_Return);
    EXPECT_EQ(Label(), "bones");
    EXPECT_TRUE(Image->Modified());
}

TEST_F(MeasuringView, AClickBesideTheEditorOnlyAccepts)
{
    Window.MeasuringToolID = ThxMeasuringLabel::ID;
    Click({100, 100});
    QTest::keyClicks(Editor(), "a");
    Click({300, 300});
    EXPECT_EQ(Tools().Count(), 1) << "the click began no second label";
    EXPECT_EQ(Editor(), nullptr);
    // The new label counts while its text is still open, so the list grows to 2 without a key
    // pressed.
    Click({300, 300});
    EXPECT_EQ(Tools().Count(), 2);
}

TEST_F(MeasuringView, ScrollingEndsTheTextAndLeavesOutHalfDrawnTools)
{
    Window.MeasuringToolID = ThxMeasuringLabel::ID;
    Click({100, 100});
    QTest::keyClicks(Editor(), "a");
    Window.Panel().ScrollImages(1);
    EXPECT_EQ(Editor(), nullptr);
    ASSERT_EQ(Tools().Count(), 1);
    EXPECT_EQ(Label(), "a");

    Window.Panel().ScrollImages(0);
    Window.MeasuringToolID = ThxMeasuringLine::ID;
    Window.Press(View(), {200, 200}, Qt::LeftButton);
    Window.Move(View(), {250, 200});
    EXPECT_EQ(Tools().Count(), 2);
    Window.Panel().ScrollImages(1);
    EXPECT_EQ(Tools().Count(), 1);
    Window.Release(View(), {250, 200}, Qt::LeftButton);

    Window.Panel().ScrollImages(0);
    // A finished line, unlike the half-drawn one above, outlives the scroll. The right button
    // holds it at its middle, (250, 200), when the image changes, and it must be let go without
    // being removed.
    Window.Drag(View(), {200, 200}, {{300, 200}}, Qt::LeftButton);
    Window.Press(View(), {250, 200}, Qt::RightButton);
    Window.Move(View(), {250, 230});
    Window.Panel().ScrollImages(1);
    ASSERT_EQ(Tools().Count(), 2) << "a finished tool stays where it was dragged to";
    EXPECT_FALSE(Tools().GetItem(1).MouseCaptured);
    Window.Release(View(), {250, 230}, Qt::RightButton);
}

TEST_F(MeasuringView, TheEndOfAViewTakesItsHalfDrawnTool)
{
    Window.Panel().SetColRowCount(2, 1);
    Window.MeasuringToolID = ThxMeasuringLine::ID;
    TImageView &second = *Window.Panel().ImageView(1);
    // The handle keeps the image for the last check, as the view itself is gone after the deferred
    // deletion.
    const IIsobr image = second.IsobrView();
    Window.Press(second, {100, 200}, Qt::LeftButton);
    EXPECT_EQ(image->MeasuringToolList().Count(), 1);
    Window.Panel().SetColRowCount(1, 1);
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_EQ(image->MeasuringToolList().Count(), 0);
    Window.Release(View(), {100, 200}, Qt::LeftButton);
}

TEST_F(MeasuringView, ToolsThatAreNotShownStayWhereTheyAre)
{
    Window.MeasuringToolID = ThxMeasuringLine::ID;
    Window.Drag(View(), {200, 200}, {{300, 200}}, Qt::LeftButton);
    Window.MeasuringToolID = 0;
    const auto moves = [&] {
        const auto &line = dynamic_cast<const TPointsTool &>(Tools().GetItem(0));
        const TPointF before = line.Points()[0];
        Window.Drag(View(), {250, 200}, {{250, 230}, {250, 260}}, Qt::RightButton);
        return line.Points()[0] != before;
    };
    Window.Panel().SetShowInfoMode(imText);
    EXPECT_FALSE(moves());
    // With the tools hidden the right button moved the image 60 pixels down, so this brings the
    // line back under (250, 200), where moves() grips it.
    Window.Drag(View(), {250, 260}, {{250, 230}, {250, 200}}, Qt::RightButton); // the image back
    Window.Panel().SetShowInfoMode(imText | imIsmerVisible);
    EXPECT_TRUE(moves());
}
