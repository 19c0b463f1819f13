/*
 * Integer and float points and rectangles with exclusive far edges, and conversions between them
 * and Qt's types. Intersect does not normalize its result, so ask Empty before using the size.
 */
#pragma once

#include <QPoint>
#include <QRect>

#include <algorithm>

struct TPoint {
    int X = 0, Y = 0;
    bool operator==(const TPoint &) const = default;
};

// Right and Bottom are exclusive, unlike QRect::right() and bottom().
struct TRect {
    int Left = 0, Top = 0, Right = 0, Bottom = 0;
    int Width() const { return Right - Left; }
    int Height() const { return Bottom - Top; }
    bool Empty() const { return Right <= Left || Bottom <= Top; }
    bool Contains(TPoint p) const { return p.X >= Left && p.X < Right && p.Y >= Top && p.Y < Bottom; }
    bool operator==(const TRect &) const = default;
};

// Rectangles that do not meet give an inverted one: spans 0 to 10 and 20 to 30 give Left 20, Right
// 10 and a Width of -10.
inline TRect Intersect(const TRect &a, const TRect &b)
{
    return {std::max(a.Left, b.Left), std::max(a.Top, b.Top), std::min(a.Right, b.Right),
            std::min(a.Bottom, b.Bottom)};
}

struct TPointF {
    float X = 0, Y = 0;
    bool operator==(const TPointF &) const = default;
};

struct TRectF {
    float Left = 0, Top = 0, Right = 0, Bottom = 0;
    float Width() const { return Right - Left; }
    float Height() const { return Bottom - Top; }
    // Negated so that a NaN edge, which fails either comparison, counts as empty.
    bool Empty() const { return !(Right > Left && Bottom > Top); }
    bool operator==(const TRectF &) const = default;
};

// A float has 24 significant bits, so coordinates beyond 2^24 may be rounded.
inline TRectF ToRectF(const TRect &r)
{
    return {static_cast<float>(r.Left), static_cast<float>(r.Top), static_cast<float>(r.Right),
            static_cast<float>(r.Bottom)};
}

inline TRectF Intersect(const TRectF &a, const TRectF &b)
{
    return {std::max(a.Left, b.Left), std::max(a.Top, b.Top), std::min(a.Right, b.Right),
            std::min(a.Bottom, b.Bottom)};
}

inline QPoint ToQPoint(TPoint p)
{
    return {p.X, p.Y};
}
inline TPoint ToPoint(QPoint p)
{
    return {p.x(), p.y()};
}
inline QRect ToQRect(const TRect &r)
{
    // QRect takes a size: Left 2 and Right 5 give width 3, and its right() is then 4.
    return {r.Left, r.Top, r.Width(), r.Height()};
}
