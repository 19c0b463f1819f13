/*
 * Converts places between the image as it was read, the image as it lies now, and the screen.
 * Towards the screen the order is mirror, turn, enlarge, move; the way back undoes these in
 * reverse.
 */
#include "imaging/draw/coord_zoom.h"

#include "platform/rounding.h"

#include <algorithm>

namespace {

// Differences of coordinates within it, and their widths, stay integers.
int ToCoordinate(double value)
{
    constexpr int farthest = 1 << 28;
    return std::clamp(TruncTo(value), -farthest, farthest);
}

// The turn is undone before the mirroring, as it was done after it. In an image 4 wide, one turn
// takes (1,0) to (0,3), and here (4 - 3, 0) is (1,0) again.
TPointF Undone(TPointF p, bool mirrored, int turned, float width, float height)
{
    if (turned == 1)
        p = {width - p.Y, p.X};
    else if (turned == 2)
        p = {width - p.X, height - p.Y};
    else if (turned == 3)
        p = {p.Y, height - p.X};
    return mirrored ? TPointF{width - p.X, p.Y} : p;
}

} // namespace

TPointF TCoodZoom::Turn(TPointF p) const
{
    const auto width = static_cast<float>(BitmapWidth), height = static_cast<float>(BitmapHeight);
    if (Mirrored)
        p.X = width - p.X;
    switch (Turned) {
    case 1:
        return {p.Y, width - p.X};
    case 2:
        return {width - p.X, height - p.Y};
    case 3:
        return {height - p.Y, p.X};
    default:
        return p;
    }
}

TPointF TCoodZoom::TurnBack(TPointF point) const
{
    return Undone(point, Mirrored, Turned, static_cast<float>(BitmapWidth), static_cast<float>(BitmapHeight));
}

TPoint TCoodZoom::Bmp2Scr(TPointF point) const
{
    const TPointF turned = Turn(point);
    return {ToCoordinate(turned.X * Zoom + OffX), ToCoordinate(turned.Y * Zoom + OffY)};
}

TPointF TCoodZoom::Scr2Bmp(TPoint point) const
{
    return TurnBack({static_cast<float>(ToCoordinate((double{1} * point.X - OffX) / Zoom)),
                     static_cast<float>(ToCoordinate((double{1} * point.Y - OffY) / Zoom))});
}

// Offsets are left out and the size is 0, so only swaps and signs remain: with one turn and Zoom
// 2, a step of (0,10) gives (-5,0).
TPointF TCoodZoom::ScrStep2Bmp(int dx, int dy) const
{
    return Undone({static_cast<float>(dx / Zoom), static_cast<float>(dy / Zoom)}, Mirrored, Turned, 0, 0);
}
