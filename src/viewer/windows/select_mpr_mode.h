#pragma once

#include <cstdint>

class QRect;
class QWidget;

// Lets the user choose a layout of the MPR planes by its picture, in a popup below the control's
// rectangle. False when none was chosen.
bool SelectMPRMode(QWidget *opener, const QRect &controlRect, std::uint8_t &mode);
