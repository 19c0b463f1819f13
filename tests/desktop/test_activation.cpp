#include "viewer/viewer_window.h"

#include <QLineEdit>

namespace {

class Activation : public ViewerWindow {};

} // namespace

TEST_F(Activation, KeysReachTheWindowThatWasActivatedLast)
{
    Open(3);
    WaitForImages();
    ASSERT_TRUE(QTest::qWaitForWindowActive(Window));
    QLineEdit other;
    other.show();
    other.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&other));
    EXPECT_FALSE(Window->isActiveWindow());

    Window->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(Window));
    EXPECT_TRUE(Window->isAncestorOf(QApplication::focusWidget()));
}

TEST_F(Activation, APixelOfAWindowIsOneOfTheScreen)
{
    Open(3);
    EXPECT_EQ(Window->devicePixelRatio(), 1);
}
