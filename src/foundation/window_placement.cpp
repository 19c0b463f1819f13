/*
 * Keeps windows and boxes within reach on desktops of one or several monitors. A point selects the
 * nearest monitor, and a rectangle is then shrunk or moved to fit that monitor's available area.
 * PlaceWindow builds on this for whole windows and counts the title bar in.
 */
#include "foundation/window_placement.h"

#include "platform/rounding.h"

#include <QGuiApplication>
#include <QScreen>
#include <QStyle>
#include <QWidget>

#include <algorithm>
#include <cmath>

namespace {

constexpr double kFallbackDpi = 96;

// Zero for a point inside, as clamping leaves it unchanged. With columns 0 to 99 and x = 110, dx
// is 110 - 99 = 11.
double Distance(const QRect &rect, QPoint point)
{
    const double dx = point.x() - std::clamp(point.x(), rect.left(), rect.right());
    const double dy = point.y() - std::clamp(point.y(), rect.top(), rect.bottom());
    return std::hypot(dx, dy);
}

const QScreen &NearestScreen(QPoint point)
{
    const auto screens = QGuiApplication::screens();
    // Needs at least one screen, as the result is dereferenced; on a tie the first one wins.
    return **std::min_element(screens.begin(), screens.end(), [&](const QScreen *a, const QScreen *b) {
        return Distance(a->geometry(), point) < Distance(b->geometry(), point);
    });
}

int MoveInside(int pos, int size, int areaPos, int areaSize)
{
    // In an area from 0 to 1000, position 900 with size 300 becomes 700. Size 1200 gives -200
    // first, which the outer max lifts to 0.
    return std::max(std::min(pos, areaPos + areaSize - size), areaPos);
}

QPoint MoveInside(QPoint pos, QSize size, const QRect &area)
{
    return {MoveInside(pos.x(), size.width(), area.x(), area.width()),
            MoveInside(pos.y(), size.height(), area.y(), area.height())};
}

// Some monitors, projectors and virtual machines state no size.
int SizeInMM(double stated, int pixels)
{
    // Without a stated size, 1920 pixels count as 1920 / 96 * 25.4 = 508 mm.
    return stated > 0 ? RoundTo(stated) : RoundTo(pixels / kFallbackDpi * 25.4);
}

} // namespace

QRect FitRectToWorkArea(QRect rect)
{
    const QRect area = NearestScreen(rect.topLeft()).availableGeometry();
    const QSize size = rect.size().boundedTo(area.size());
    return {MoveInside(rect.topLeft(), size, area), size};
}

QPoint KeepPosInWorkArea(QPoint pos, QSize size)
{
    return MoveInside(pos, size, NearestScreen(pos).availableGeometry());
}

bool IsRectOnDesktop(const QRect &rect)
{
    return rect.intersects(QGuiApplication::primaryScreen()->virtualGeometry());
}

void PlaceWindow(QWidget &window, QRect place, bool centred)
{
    if (centred || !IsRectOnDesktop(place))
        place.moveCenter(window.screen()->availableGeometry().center());
    // Qt's resize leaves the frame out while move places the frame's corner, so the title height
    // joins the fit and is taken off again.
    const int title = window.style()->pixelMetric(QStyle::PM_TitleBarHeight);
    place = FitRectToWorkArea(
        {place.topLeft(), place.size().expandedTo(window.minimumSizeHint()) + QSize(0, title)});
    window.resize(place.width(), place.height() - title);
    window.move(place.topLeft());
}

TMonitorMetrics GetMonitorMetrics(const QWidget &control)
{
    const QScreen &screen = NearestScreen(control.mapToGlobal(control.rect().center()));
    const QSize pixels = screen.geometry().size(); // as windows count them
    const QSizeF mm = screen.physicalSize();
    return {pixels.width(), pixels.height(), SizeInMM(mm.width(), pixels.width()),
            SizeInMM(mm.height(), pixels.height())};
}
