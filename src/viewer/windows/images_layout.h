#pragma once

#include <QSize>

class QRect;
class QWidget;

// Lets the user drag over a grid of cells, or type, how many columns and rows there shall be,
// in a popup below the control's rectangle. False when nothing was chosen.
bool SelectImagesLayout(QWidget *opener, const QRect &controlRect, QSize &colsAndRows);
