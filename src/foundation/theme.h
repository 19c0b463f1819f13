#pragma once

#include <QColor>
#include <QIcon>

// The program's looks: dark and dim, for windows stand beside pictures that are judged
// by their greys. Controls take the colours from their palette; these are for painting.
namespace Theme {
constexpr QColor Window(0x2B, 0x2D, 0x30);
constexpr QColor Field(0x1E, 0x1F, 0x22);
constexpr QColor Text(0xD6, 0xD8, 0xDB);
constexpr QColor DisabledText(0x7F, 0x83, 0x8A);
constexpr QColor Selection(0x3D, 0x6F, 0xB4);
constexpr QColor SwitchedOn(0x7F, 0xB2, 0xF0); // icons and marks of what is on
} // namespace Theme

// Once, before the first window: style, colours, and letters that suit the primary screen.
void ApplyTheme();

// In pixels, growing with the height of the screen.
int LetterSize(int screenHeight);
// Of the program's letters: icons on tool bars, and a tool bar or a row of buttons around them.
int BarIconSize();
int BarHeight();

// An icon of icons/ by its name, such as "zoom", sharp at any size. What it paints in
// "currentColor" follows the button: plain, disabled, or switched on.
QIcon ThemeIcon(const QString &name);
