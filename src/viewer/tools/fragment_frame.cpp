/*
 * Finds which part of a frame the mouse would hold and turns a drag into a new rectangle. The
 * zones are bit flags, so each axis is worked out on its own and the results are combined with OR.
 */
#include "viewer/tools/fragment_frame.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr int Reach = 3; // from an edge

int Edge(int position, int low, int high, int lowZone, int highZone)
{
    // The low edge is tested first, so it wins when a frame is so narrow that both edges are
    // within reach.
    return std::abs(position - low) <= Reach ? lowZone : std::abs(position - high) <= Reach ? highZone : 0;
}

void Drag(int &low, int &high, bool holdsLow, bool holdsHigh, int way, int size)
{
    if (holdsLow && holdsHigh) {
        // Limits the shift and not the edges, which keeps the size: 10 to 30 in 100, moved by 90,
        // shifts by 70 to 80 to 100.
        way = std::clamp(way, -low, size - high);
        low += way;
        high += way;
    } else if (holdsLow) {
        low = std::clamp(low + way, 0, high - 1);
    } else if (holdsHigh) {
        high = std::clamp(high + way, low + 1, size);
    }
}

} // namespace

TFragmentZone FragmentZoneAt(const TRect &frame, TPoint point)
{
    const int edges = Edge(point.X, frame.Left, frame.Right, fzLeft, fzRight)
                      | Edge(point.Y, frame.Top, frame.Bottom, fzTop, fzBottom);
    return edges == 0 && frame.Contains(point) ? fzWhole : static_cast<TFragmentZone>(edges);
}

QCursor FragmentCursor(TFragmentZone zone)
{
    // Switched as int because the corner combinations are not enumerators.
    switch (static_cast<int>(zone)) {
    case fzLeft:
    case fzRight:
        return Qt::SizeHorCursor;
    case fzTop:
    case fzBottom:
        return Qt::SizeVerCursor;
    case fzLeft | fzTop:
    case fzRight | fzBottom:
        return Qt::SizeFDiagCursor;
    case fzRight | fzTop:
    case fzLeft | fzBottom:
        return Qt::SizeBDiagCursor;
    default:
        return Qt::ArrowCursor;
    }
}

TRect DragFragment(const TRect &start, TFragmentZone zone, TPoint way, int width, int height)
{
    TRect result = start;
    Drag(result.Left, result.Right, zone & fzLeft, zone & fzRight, way.X, width);
    Drag(result.Top, result.Bottom, zone & fzTop, zone & fzBottom, way.Y, height);
    return result;
}
