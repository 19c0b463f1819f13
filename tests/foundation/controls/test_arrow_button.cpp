#include "support/input.h"

#include "foundation/controls/arrow_button.h"

#include <QAction>

#include <gtest/gtest.h>

TEST(ArrowButton, ArrowDropsAndTheRestTriggersTheAction)
{
    QPixmap picture(24, 24);
    picture.fill(Qt::red);
    QAction action(picture, "Масштаб");
    action.setCheckable(true);
    TkivArrowButton button;
    button.setDefaultAction(&action);
    int drops = 0;
    const int plainWidth = button.sizeHint().width();
    button.resize(button.sizeHint());
    ClickMouse(button, button.rect().center());
    EXPECT_TRUE(action.isChecked()) << "without an arrow";
    action.setChecked(false);
    button.OnDrop = [&] { ++drops; };
    EXPECT_GT(button.sizeHint().width(), plainWidth);
    button.resize(button.sizeHint());

    ClickMouse(button, button.rect().center() - QPoint(8, 0));
    EXPECT_TRUE(action.isChecked());
    ClickMouse(button, QPoint(button.width() - 4, 10));
    EXPECT_EQ(drops, 1);
    ClickMouse(button, button.rect().center() - QPoint(8, 0), Qt::RightButton);
    EXPECT_TRUE(action.isChecked());

    const QPoint inPicture = button.rect().center() - QPoint(8, 0);
    EXPECT_NE(button.grab().toImage().pixelColor(inPicture).saturation(), 0);
    button.SetGlyphGrayed(true);
    EXPECT_EQ(button.grab().toImage().pixelColor(inPicture).saturation(), 0);
}
