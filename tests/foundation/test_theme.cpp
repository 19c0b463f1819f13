/*
 * Checks the look of the running application: contrast of its palette, letter size, colours of its
 * icons and the window icon. The palette and the window icon are taken from QApplication, so the
 * theme must have been applied before these tests run.
 */
#include "foundation/theme.h"

#include <QApplication>
#include <QPalette>

#include <gtest/gtest.h>

#include <cmath>

namespace {

// Relative luminance, from 0 for black to 1 for white. The sRGB parts are made linear first, as
// they cannot be weighted and added before that.
double Light(const QColor &color)
{
    const auto linear = [](double part) {
        return part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(color.redF()) + 0.7152 * linear(color.greenF()) + 0.0722 * linear(color.blueF());
}

TEST(Theme, TextsCanBeReadOnTheirGrounds)
{
    const QPalette palette = QApplication::palette();
    const std::pair<QPalette::ColorRole, QPalette::ColorRole> pairs[] = {
        {QPalette::WindowText, QPalette::Window},
        {QPalette::Text, QPalette::Base},
        {QPalette::Text, QPalette::AlternateBase},
        {QPalette::ButtonText, QPalette::Button},
        {QPalette::HighlightedText, QPalette::Highlight},
        {QPalette::ToolTipText, QPalette::ToolTipBase},
        {QPalette::Link, QPalette::Window}};
    for (const auto &[text, ground] : pairs) {
        // The text stands above the line, so it must be the lighter of the two. White on black
        // gives 1.05 / 0.05 = 21, black on white only about 0.05.
        const double contrast = (Light(palette.color(text)) + 0.05) / (Light(palette.color(ground)) + 0.05);
        EXPECT_GE(contrast, 4.5) << text << " on " << ground;
    }
}

TEST(Theme, LettersGrowWithTheScreen)
{
    // Letters grow more slowly than the screen: 2160 is 2.1 times 1024, but 23 is only 1.8 times
    // 13.
    EXPECT_EQ(LetterSize(1024), 13);
    EXPECT_EQ(LetterSize(2160), 23);
}

TEST(Theme, IconsFollowTheButtonAtEverySize)
{
    const QIcon icon = ThemeIcon("stop"); // a full square in the middle
    for (const int size : {16, 24, 96}) {
        const auto color = [&](QIcon::Mode mode, QIcon::State state) {
            const QImage picture = icon.pixmap(size, mode, state).toImage();
            EXPECT_EQ(picture.size(), QSize(size, size));
            // At size 16 this is the pixel (2, 8), in the margin left of the square, which must
            // stay transparent.
            EXPECT_EQ(picture.pixelColor(size / 8, size / 2).alpha(), 0);
            return picture.pixelColor(size / 2, size / 2);
        };
        EXPECT_EQ(color(QIcon::Normal, QIcon::Off), Theme::Text);
        EXPECT_EQ(color(QIcon::Normal, QIcon::On), Theme::SwitchedOn);
        // Being disabled wins over being switched on.
        EXPECT_EQ(color(QIcon::Disabled, QIcon::On), Theme::DisabledText);
    }
    EXPECT_ANY_THROW(ThemeIcon("none"));
}

TEST(Theme, WindowsHaveAnIcon)
{
    EXPECT_FALSE(QApplication::windowIcon().pixmap(32).toImage().isNull());
}

} // namespace
