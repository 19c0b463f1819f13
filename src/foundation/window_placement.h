#pragma once

#include <QPoint>
#include <QRect>
#include <QSize>

class QWidget;

// The three "work area" routines use the monitor nearest to the top-left corner.

// Shrinks the rectangle to the work area, then moves it inside.
QRect FitRectToWorkArea(QRect rect);
// Where a box of a fixed size lies inside the work area; its top-left corner has
// precedence when the box is larger.
QPoint KeepPosInWorkArea(QPoint pos, QSize size);

// For a stored window position: does it still touch the space of all monitors?
bool IsRectOnDesktop(const QRect &rect);

// At a stored place, or in the middle of the window's screen. A window that has to grow when it is shown
// would lose its title bar above the screen: lay out its content before.
void PlaceWindow(QWidget &window, QRect place, bool centred);

struct TMonitorMetrics {
    int HorzRes, VertRes;       // pixels
    int HorzSizeMM, VertSizeMM; // never 0
};

// Of the monitor nearest to the centre of the control.
TMonitorMetrics GetMonitorMetrics(const QWidget &control);
