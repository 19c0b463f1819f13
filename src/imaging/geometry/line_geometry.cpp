/*
 * Clips integer segments to a rectangle and measures angles between lines. Clipping marks each end
 * with the sides it lies beyond, cuts to the rows first and then to the columns, and rewrites the
 * caller's coordinates. Both angle functions go through ArcCos and give 0 where a direction is
 * undefined.
 */
#include "imaging/geometry/line_geometry.h"

#include "platform/rounding.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

enum : int { IsLeft = 1, IsRight = 2, IsAbove = 4, IsBelow = 8 };

int SideOf(int x, const TRect &rect)
{
    return x < rect.Left ? IsLeft : x > rect.Right ? IsRight : 0;
}

int OutcodeOf(int x, int y, const TRect &rect)
{
    return SideOf(x, rect) | (y < rect.Top ? IsAbove : y > rect.Bottom ? IsBelow : 0);
}

// Rounding may bring the cosine of a straight angle beyond 1.
double ArcCos(double x)
{
    return std::acos(std::clamp(x, -1.0, 1.0));
}

} // namespace

bool ClipLineToRect(int &x1, int &y1, int &x2, int &y2, const TRect &rect)
{
    int out1 = OutcodeOf(x1, y1, rect), out2 = OutcodeOf(x2, y2, rect);
    // Ends that share a bit lie beyond the same edge and cannot meet the rectangle. Without a
    // shared bit, an end to be cut differs from the other in that coordinate, so the divisors
    // below are not zero.
    const auto crosses = [&] { return (out1 & out2) == 0 && (out1 | out2) != 0; };
    if (crosses()) {
        const auto cutRow = [&](int &x, int &y, int &out) {
            if ((out & (IsAbove | IsBelow)) == 0)
                return;
            const int edge = y > rect.Bottom ? rect.Bottom : rect.Top;
            // x goes first, as it needs the old y. With edges at 0 and 10 both ways, (-4,4)-(8,16)
            // gets its second end cut to (2,10), then its first to (0,8).
            x += MulDiv(edge - y, x2 - x1, y2 - y1);
            y = edge;
            out = SideOf(x, rect);
        };
        cutRow(x1, y1, out1);
        cutRow(x2, y2, out2);
    }
    if (crosses()) {
        const auto cutColumn = [&](int &x, int &y, int &out) {
            if (out == 0)
                return;
            const int edge = out == IsLeft ? rect.Left : rect.Right;
            y += MulDiv(edge - x, y2 - y1, x2 - x1);
            x = edge;
            out = 0;
        };
        cutColumn(x1, y1, out1);
        cutColumn(x2, y2, out2);
    }
    // On false, the row cut may already have moved the points.
    return out1 == 0 && out2 == 0;
}

double LineTurnAngle(TPoint p1, TPoint p2, TPoint p3)
{
    const double ax = double{1} * p2.X - p1.X, ay = double{1} * p2.Y - p1.Y;
    const double bx = double{1} * p3.X - p2.X, by = double{1} * p3.Y - p2.Y;
    const double lengths = std::hypot(ax, ay) * std::hypot(bx, by);
    return lengths == 0 ? 0 : ArcCos((ax * bx + ay * by) / lengths);
}

double VertexAngleDeg(double x1, double y1, double x2, double y2, double x3, double y3)
{
    // Law of cosines, with a opposite P2: sides 5, 4 and 3 give (16 + 9 - 25) / 24 = 0, so 90
    // degrees.
    const double a = std::hypot(x3 - x1, y3 - y1);
    const double b = std::hypot(x3 - x2, y3 - y2);
    const double c = std::hypot(x2 - x1, y2 - y1);
    if (a == 0 || b == 0 || c == 0)
        return 0;
    return ArcCos((b * b + c * c - a * a) / (2 * b * c)) * 180 / std::numbers::pi;
}
