/*
 * Builds a button panel over a fresh set of viewer actions in a bare window and examines it
 * through its child tool buttons. The layout test sets a size, has the panel lay itself out and
 * reads back the button geometry. The other tests change an action or the stored visibility and
 * look at what the buttons show or fire. The actions are declared before the panel in each test,
 * so they outlive the buttons that refer to them.
 */
#include "viewer/viewer_window.h"

#include "viewer/frame/buttons/button_panel.h"

#include <QLineEdit>
#include <QMenu>
#include <QToolButton>

namespace {

// Relies on isHidden rather than isVisible: in a window that was never shown, isVisible is false
// for every child, while isHidden tells only which buttons were hidden on purpose.
QList<QToolButton *> Shown(const QWidget &panel)
{
    QList<QToolButton *> result;
    for (auto *button : panel.findChildren<QToolButton *>(QString(), Qt::FindDirectChildrenOnly))
        if (!button->isHidden())
            result += button;
    return result;
}

} // namespace

TEST(ButtonPanel, KeepsEveryButtonWholeAndApart)
{
    QWidget window;
    const TViewerActions actions(&window);
    TfrmAnalisImgButtons panel(actions, {}, &window);
    const auto count = Shown(panel).size();
    for (const bool columns : {false, true}) {
        panel.SetColumns(columns);
        for (const int length : {200, 333, 640, 1280, 1920, 3840})
            for (const int thickness : {40, 84, 150}) {
                panel.setGeometry(0, 0, columns ? thickness : length, columns ? length : thickness);
                // Qt holds back the resize event of a hidden widget until it is shown, so the
                // layout has to be asked for directly.
                panel.ResizePanel();
                const auto buttons = Shown(panel);
                // A short panel may not drop buttons to make room for the rest.
                ASSERT_EQ(buttons.size(), count);
                // Collects the rectangles placed so far, so each button is compared with all
                // earlier ones in one test.
                QRegion taken;
                for (const QToolButton *button : buttons) {
                    const QRect place = button->geometry();
                    ASSERT_TRUE(panel.rect().contains(place)) << length << " x " << thickness;
                    ASSERT_FALSE(taken.intersects(place)) << length << " x " << thickness;
                    ASSERT_LT(button->iconSize().height(), place.height());
                    taken += place;
                }
            }
    }
}

TEST(ButtonPanel, ShowsTheSliceThicknessToItsLastLetter)
{
    QWidget window;
    const TViewerActions actions(&window);
    TfrmAnalisImgButtons panel(actions, {}, &window);
    panel.resize(1900, 84);
    panel.ShowSliceThickness(true);
    window.show();
    const auto *const edit = panel.findChild<QLineEdit *>();
    EXPECT_EQ(edit->text(), "исходная");
    constexpr int marginsAndCursor = 5;
    EXPECT_GE(edit->width(), edit->fontMetrics().horizontalAdvance(edit->text()) + marginsAndCursor);
}

TEST(ButtonPanel, EveryCommandHasAButton)
{
    QWidget window;
    const TViewerActions actions(&window);
    const TfrmAnalisImgButtons panel(actions, {}, &window);
    for (int i = 0; i < ViewerActionCount; ++i) {
        const QAction &action = actions[static_cast<TViewerAction>(i)];
        const auto buttons = panel.findChildren<QToolButton *>();
        EXPECT_TRUE(std::ranges::any_of(buttons, [&](auto *button) {
            return button->defaultAction() == &action;
        })) << action.toolTip().toStdString();
    }
}

TEST(ButtonPanel, ButtonWithAMenuStillFiresItsCommand)
{
    QWidget window;
    const TViewerActions actions(&window);
    QMenu menu;
    actions[actMPR].setMenu(&menu);
    TfrmAnalisImgButtons panel(actions, {}, &window);
    auto *const button = panel.findChild<QToolButton *>("sbtMPR");
    // The click lands near the top left corner, away from the right edge where Qt puts the arrow
    // of a split button.
    QTest::mouseClick(button, Qt::LeftButton, {}, {4, 4});
    EXPECT_TRUE(actions[actMPR].isChecked());
    EXPECT_EQ(button->menu(), &menu);
}

TEST(ButtonPanel, KeepsTheUsersChoiceApartFromWhatAWindowHides)
{
    QWidget window;
    const TViewerActions actions(&window);
    // Both 0 and an empty value hide a button, while one without an entry stays shown.
    TfrmAnalisImgButtons panel(actions, {"sbtLineNew=0", "sbtSetup="}, &window);
    panel.resize(900, 84);
    const auto *line = panel.findChild<QToolButton *>("sbtLineNew"),
               *angle = panel.findChild<QToolButton *>("sbtIsmerUgolNew");
    EXPECT_TRUE(line->isHidden());
    EXPECT_TRUE(panel.findChild<QToolButton *>("sbtSetup")->isHidden());
    EXPECT_FALSE(angle->isHidden());

    // Hiding the action hides its button but must not leak into the stored choice, which still
    // reads 1.
    actions[actIsmerUgol].setVisible(false);
    EXPECT_TRUE(angle->isHidden());
    EXPECT_TRUE(panel.GetButtonsVisible().contains("sbtIsmerUgolNew=1"));
    EXPECT_TRUE(panel.GetButtonsVisible().contains("sbtLineNew=0"));
    // Only the entry for the line is given, and the angle button stays hidden because its action
    // is still invisible.
    panel.SetButtonsVisible({"sbtLineNew=1"});
    EXPECT_FALSE(line->isHidden());
    EXPECT_TRUE(angle->isHidden());
}
