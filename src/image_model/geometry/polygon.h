#pragma once

#include "platform/geometry2d.h"

#include <QPointF>

#include <cstdint>
#include <span>
#include <vector>

// What lies inside a polygon, by the winding rule: a pixel counts by its top-left corner,
// the left and upper edges belong to the polygon, the right and lower ones don't. A square
// from 0 to 10 has 100 pixels. QRegion answers the same, but takes seconds on large polygons.
bool PointInPolygon(std::span<const TPoint> points, TPoint point);

// The pixels of a polygon row by row.
class TPolygonRows {
public:
    struct TSpan {
        int Y, Left, Right; // Right is exclusive
    };

    struct TEdge {
        std::int64_t X1, Y1, X2, Y2; // Y1 < Y2
        int Winding;
    };

    explicit TPolygonRows(std::span<const TPoint> points);

    // Calls visit(TSpan) from the top down and from left to right for what lies within clip.
    template <class TVisit>
    void ForEachSpan(const TRect &clip, TVisit visit)
    {
        for (int y = StartRows(clip.Top); y < clip.Bottom && RowsLeft(); ++y)
            for (const TSpan &span : RowSpans(y, clip))
                visit(span);
    }

private:
    struct TCrossing {
        std::int64_t X;
        int Winding;
    };

    int StartRows(int top);
    bool RowsLeft() const { return FNext < FEdges.size() || !FActive.empty(); }
    const std::vector<TSpan> &RowSpans(int y, const TRect &clip);

    std::vector<TEdge> FEdges; // by Y1
    std::size_t FNext = 0;
    std::vector<TEdge> FActive;
    std::vector<TCrossing> FCrossings;
    std::vector<TSpan> FSpans;
};

// The pixels whose middles lie inside, by the winding rule; the first pixel's is at 0, 0. An
// outline that is turned or mirrored with its picture has the same ones: those right on an edge
// belong to it on one side of the shape, which turns as well.
std::vector<TPolygonRows::TSpan> PixelsInOutline(std::span<const QPointF> outline, const TRect &clip);
