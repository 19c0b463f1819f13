/*
 * Finds which part of a draw object lies under the mouse, moves that part and picks the cursor for
 * it. HitTest returns a state with an index, and Drag and CursorFor read the index by that state:
 * a point, a corner or an edge. Points are kept in pixels of the image as it was read, so handles
 * are compared on the screen after conversion, while Drag expects its step in image pixels. Boxes
 * store two opposite points; their other corners and their edges are derived from these.
 */
#include "imaging/dicom_image.h"
#include "imaging/draw/draw_objects.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

constexpr int PointReach = 5;

bool IsNear(TPoint a, TPoint b, int reachX, int reachY)
{
    // The limit itself is outside: with a reach of 5, a distance of 4 hits and 5 does not.
    return std::abs(a.X - b.X) < reachX && std::abs(a.Y - b.Y) < reachY;
}

bool IsNearSegment(TPoint mouse, TPoint a, TPoint b, double reach)
{
    constexpr int margin = 4;
    const auto [left, right] = std::minmax(a.X, b.X);
    const auto [top, bottom] = std::minmax(a.Y, b.Y);
    // The distance below is to the endless line, so this box keeps places beyond the ends from
    // counting. It also holds flat and upright segments to 4 pixels, even with a larger reach.
    if (mouse.X < left - margin || mouse.X > right + margin || mouse.Y < top - margin
        || mouse.Y > bottom + margin)
        return false;
    const double dx = b.X - a.X, dy = b.Y - a.Y, mx = mouse.X - a.X, my = mouse.Y - a.Y;
    const double length = std::hypot(dx, dy);
    // The cross product over the length is the distance: from (0,0) to (10,0) with the mouse at
    // (5,3) it is 30 / 10 = 3. A segment of no length is measured as a point.
    return (length == 0 ? std::hypot(mx, my) : std::abs(dx * my - dy * mx) / length) < reach;
}

// The edges of a box: the points whose x and y their two ends have.
constexpr struct {
    int X1, Y1, X2, Y2;
} Edges[] = {{0, 0, 1, 0}, {1, 0, 1, 1}, {0, 1, 1, 1}, {0, 0, 0, 1}};

} // namespace

// Mixes x of one point with y of another while still in image pixels, so the corner stays right
// when the image is turned.
TPoint TDicomDrawObject::ScreenCorner(int x, int y) const
{
    return FParent.Image().ImageCood().Bmp2Scr({Point(x).X, Point(y).Y});
}

// Small targets come before large ones, since points lie on edges and edges on the inside; in
// another order they could not be grabbed. Index -1 stands for the text, which CanNotResize holds
// in place too.
TDragHit TDicomDrawObject::HitTest(TPoint mouse) const
{
    constexpr int textReachX = 40, textReachY = 20;
    constexpr double edgeReach = 4;
    if (!CanNotResize) {
        if (IsNear(mouse, ScreenTextPoint(), textReachX, textReachY))
            return {cdsSizePoint, -1};
        for (int i = 0; i < GetCount(); ++i)
            if (IsNear(mouse, ScreenPoint(i), PointReach, PointReach))
                return {cdsSizePoint, i};
        for (int i = 0; IsBox() && i < 2; ++i)
            if (IsNear(mouse, ScreenCorner(i, 1 - i), PointReach, PointReach))
                return {cdsSizePoint1, i};
        for (int i = 0; IsBox() && i < 4; ++i)
            if (IsNearSegment(mouse, ScreenCorner(Edges[i].X1, Edges[i].Y1),
                              ScreenCorner(Edges[i].X2, Edges[i].Y2), edgeReach))
                return {cdsSizeLine, i};
    }
    return !CanNotMove && GetCount() >= 2 && IsUnder(mouse) ? TDragHit{cdsMove, 0} : TDragHit{};
}

// The margins around the rectangle are in image pixels, while lineReach is in screen pixels. Box
// kinds are hit anywhere inside, other lines only near a segment.
bool TDicomDrawObject::IsUnder(TPoint mouse) const
{
    constexpr int margin = 4, textWidth = 40, textHeight = 80;
    constexpr double lineReach = 8;
    const TPointF at = FParent.Image().ImageCood().Scr2Bmp(mouse);
    const TRect rect = Rect();
    const auto isInside = [&](int before, int right, int below) {
        return at.X >= static_cast<float>(rect.Left - before)
               && at.X <= static_cast<float>(rect.Right + right)
               && at.Y >= static_cast<float>(rect.Top - before)
               && at.Y <= static_cast<float>(rect.Bottom + below);
    };
    if (IsRegionKind(FKind) || FKind == ldmiSolidRect)
        return isInside(margin, textWidth, textHeight); // with what is written beside it
    if (IsBoxKind(FKind))
        return isInside(0, 0, 0);
    if (!isInside(margin, margin, margin))
        return false;
    for (int i = 0; i + 1 < GetCount(); ++i)
        if (IsNearSegment(mouse, ScreenPoint(i), ScreenPoint(i + 1), lineReach))
            return true;
    return false;
}

// A corner that is not stored takes x from one point and y from the other, so each gets half of
// the step. Even edges move in y alone, 0 with point 0 and 2 with point 1; odd edges move in x
// alone, 1 with point 1 and 3 with point 0.
void TDicomDrawObject::Drag(TDragHit hit, TPointF step)
{
    const auto move = [&](int index, float dx, float dy) {
        SetPoint(index, {Point(index).X + dx, Point(index).Y + dy});
    };
    if (hit.State == cdsMove || hit == TDragHit{cdsSizePoint, -1})
        TextPoint = {TextPoint.X + step.X, TextPoint.Y + step.Y};
    switch (hit.State) {
    case cdsMove:
        for (int i = 0; i < GetCount(); ++i)
            move(i, step.X, step.Y);
        break;
    case cdsSizePoint:
        move(hit.Index, step.X, step.Y);
        break;
    case cdsSizePoint1:
        move(hit.Index, step.X, 0);
        move(1 - hit.Index, 0, step.Y);
        break;
    case cdsSizeLine:
        if (hit.Index % 2 == 0)
            move(hit.Index / 2, 0, step.Y);
        else
            move(hit.Index == 1 ? 1 : 0, step.X, 0);
        break;
    case cdsNone:
        break;
    }
}

Qt::CursorShape TDicomDrawObject::CursorFor(TDragHit hit) const
{
    const auto diagonal = [](TPoint a, TPoint b) {
        // From (0,0) to (10,10) both comparisons agree, which means falling to the right, as y
        // grows downwards on the screen.
        return (a.X >= b.X) != (a.Y >= b.Y) ? Qt::SizeBDiagCursor : Qt::SizeFDiagCursor;
    };
    switch (hit.State) {
    case cdsMove:
        return Qt::SizeAllCursor;
    case cdsSizePoint:
        if (hit.Index < 0)
            return Qt::SizeBDiagCursor;
        // The last point has no next one and is compared with the one before.
        return diagonal(ScreenPoint(hit.Index),
                        ScreenPoint(hit.Index + 1 < GetCount() ? hit.Index + 1 : hit.Index - 1));
    case cdsSizePoint1:
        return diagonal(ScreenCorner(0, 1), ScreenCorner(1, 0));
    case cdsSizeLine: {
        const auto &edge = Edges[hit.Index];
        // Judged on the screen, not by the index, because a quarter turn makes an upright edge of
        // a flat one.
        const bool isFlat = ScreenCorner(edge.X1, edge.Y1).Y == ScreenCorner(edge.X2, edge.Y2).Y;
        return isFlat ? Qt::SizeVerCursor : Qt::SizeHorCursor;
    }
    case cdsNone:
        break;
    }
    return Qt::ArrowCursor;
}
