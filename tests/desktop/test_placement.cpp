/*
 * Checks that the cine window, opened from a viewer that remembers where its windows were, doesn't
 * have its title bar above the usable part of the screen.
 */
#include "viewer/viewer_window.h"

#include <QScreen>

namespace {

class Placement : public ViewerWindow {};

} // namespace

TEST_F(Placement, TheCineWindowOpensWithItsTitleBarOnTheScreen)
{
    Open(3, raSmotr); // whose windows come back to where they were
    WaitForImages();
    ASSERT_TRUE(QTest::qWaitForWindowActive(Window));
    Panel().SetVisibleSerii(Frame().Images(), Frame().Images().Items(1)->SeriesID());
    Frame().Actions()[actKino].trigger();
    ASSERT_TRUE(QTest::qWaitFor([&] { return QApplication::activeWindow() && !Window->isActiveWindow(); }));
    const QWidget &kino = *QApplication::activeWindow();
    // The frame includes the title bar, which the widget's own geometry leaves out.
    EXPECT_GE(kino.frameGeometry().top(), kino.screen()->availableGeometry().top());
}
