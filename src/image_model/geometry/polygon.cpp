/*
 * Decides which pixels lie inside a polygon by adding up the windings of the edges crossed from
 * left to right. PointInPolygon tests one point, TPolygonRows yields the spans of whole-number
 * polygons row by row, and PixelsInOutline does the same for fractional outlines. Both row methods
 * sort the edges by their first row, keep a list of those active in the current row and sort their
 * crossings, so the rows must be visited from the top down.
 */
#include "image_model/geometry/polygon.h"

#include "platform/rounding.h"

#include <algorithm>
#include <cmath>

namespace {

// Keeps the products of two distances within 64 bits.
constexpr int FarthestCoordinate = 1 << 30;

// Visits the edges pointing downward, with the original direction kept in the winding, and closes
// the polygon from the last point to the first. Horizontal edges are left out, as they separate no
// pixels within a row.
template <class TVisit>
void ForEachEdge(std::span<const TPoint> points, TVisit visit)
{
    const auto limited = [](int value) -> std::int64_t {
        return std::clamp(value, -FarthestCoordinate, FarthestCoordinate);
    };
    for (std::size_t i = 0; i < points.size(); ++i) {
        const TPoint &a = points[i], &b = points[(i + 1) % points.size()];
        if (a.Y < b.Y)
            visit(TPolygonRows::TEdge{limited(a.X), limited(a.Y), limited(b.X), limited(b.Y), 1});
        else if (a.Y > b.Y)
            visit(TPolygonRows::TEdge{limited(b.X), limited(b.Y), limited(a.X), limited(a.Y), -1});
    }
}

std::int64_t DivideUp(std::int64_t value, std::int64_t divisor)
{
    // Division truncates toward zero, which already rounds negative results up, so just a positive
    // remainder adds one: 7 / 2 gives 4 and -7 / 2 gives -3. The divisor must be positive.
    return value / divisor + (value % divisor > 0);
}

// Far less than any distance that counts, in a direction that follows from the order of the
// points. That of a rectangle drawn from its upper left corner leads to the upper left.
QPointF StepOffEdges(std::span<const QPointF> outline)
{
    QPointF moment;
    for (std::size_t i = 1; i < outline.size(); ++i) // roots: whole numbers cannot cancel out
        moment += std::sqrt(static_cast<double>(i)) * (outline[0] - outline[i]);
    const double length = std::hypot(moment.x(), moment.y());
    // The step is a thousandth of a pixel long. Without any length, as when all points coincide,
    // there is no direction and no step.
    return length > 0 ? moment * (1e-3 / length) : QPointF();
}

} // namespace

bool PointInPolygon(std::span<const TPoint> points, TPoint point)
{
    int winding = 0;
    ForEachEdge(points, [&](const TPolygonRows::TEdge &e) {
        // Counts the edges at or to the left of the point. The half-open range of rows makes a
        // corner shared by two edges count once, and multiplying by the positive height avoids a
        // rounded division.
        if (e.Y1 <= point.Y && point.Y < e.Y2
            && (point.X - e.X1) * (e.Y2 - e.Y1) >= (point.Y - e.Y1) * (e.X2 - e.X1))
            winding += e.Winding;
    });
    return winding != 0;
}

TPolygonRows::TPolygonRows(std::span<const TPoint> points)
{
    ForEachEdge(points, [&](const TEdge &e) { FEdges.push_back(e); });
    std::ranges::sort(FEdges, {}, &TEdge::Y1);
}

int TPolygonRows::StartRows(int top)
{
    FNext = 0;
    FActive.clear();
    // Rows above the first edge are skipped. Resetting the list here lets the same polygon be
    // walked again with another clip.
    return FEdges.empty() ? top : std::max(top, static_cast<int>(FEdges.front().Y1));
}

const std::vector<TPolygonRows::TSpan> &TPolygonRows::RowSpans(int y, const TRect &clip)
{
    // FNext never goes back, so y must grow from call to call. The first call also takes in edges
    // that began above the clip.
    for (; FNext < FEdges.size() && FEdges[FNext].Y1 <= y; ++FNext)
        FActive.push_back(FEdges[FNext]);
    // This must precede the crossings: an edge without height, which limiting the coordinates can
    // produce, is dropped here before its height becomes a divisor.
    std::erase_if(FActive, [y](const TEdge &e) { return e.Y2 <= y; });

    FCrossings.clear();
    // The first pixel at or right of the edge: from (0, 0) to (5, 2), row 1 gives 5 / 2 rounded
    // up, 3.
    for (const TEdge &e : FActive)
        FCrossings.push_back({e.X1 + DivideUp((y - e.Y1) * (e.X2 - e.X1), e.Y2 - e.Y1), e.Winding});
    std::ranges::sort(FCrossings, {}, &TCrossing::X);

    FSpans.clear();
    int winding = 0;
    for (std::size_t i = 0; i + 1 < FCrossings.size(); ++i) {
        winding += FCrossings[i].Winding;
        const auto left = static_cast<int>(std::max<std::int64_t>(FCrossings[i].X, clip.Left));
        const auto right = static_cast<int>(std::min<std::int64_t>(FCrossings[i + 1].X, clip.Right));
        if (winding != 0 && left < right)
            FSpans.push_back({y, left, right});
    }
    // The spans stay valid until the next call, which refills the same vector.
    return FSpans;
}

std::vector<TPolygonRows::TSpan> PixelsInOutline(std::span<const QPointF> outline, const TRect &clip)
{
    struct TSlope {
        int First, End; // rows
        QPointF Top;
        double Step;
        int Winding;
        int PixelBehind(int y) const { return RoundTo(std::ceil(Top.x() + (y - Top.y()) * Step)); }
    };
    std::vector<TSlope> slopes;
    const QPointF offEdges = StepOffEdges(outline);
    for (std::size_t i = 0; i < outline.size(); ++i) {
        QPointF top = outline[i] + offEdges, bottom = outline[(i + 1) % outline.size()] + offEdges;
        const int winding = top.y() < bottom.y() ? 1 : -1;
        if (winding < 0)
            std::swap(top, bottom);
        // Rows whose middles lie from top up to but not including bottom. A horizontal edge gets
        // none, which also keeps the division below from a zero height.
        const int first = std::max(RoundTo(std::ceil(top.y())), clip.Top),
                  end = std::min(RoundTo(std::ceil(bottom.y())), clip.Bottom);
        if (first < end)
            slopes.push_back({first, end, top, (bottom.x() - top.x()) / (bottom.y() - top.y()), winding});
    }
    std::ranges::sort(slopes, {}, &TSlope::First);

    std::vector<TPolygonRows::TSpan> spans;
    std::vector<TSlope> active;
    std::vector<std::pair<int, int>> crossings; // the pixel behind, the winding
    auto next = slopes.begin();
    for (int y = clip.Top; next != slopes.end() || !active.empty(); ++y) {
        // Jumps over rows without edges; the loop condition ensures that next is valid when
        // nothing is active.
        if (active.empty())
            y = next->First;
        std::erase_if(active, [y](const TSlope &slope) { return slope.End <= y; });
        for (; next != slopes.end() && next->First <= y; ++next)
            active.push_back(*next);
        crossings.clear();
        // Crossings outside the clip are moved to its border rather than dropped, because their
        // windings still count for the spans to their right.
        for (const TSlope &slope : active)
            crossings.emplace_back(std::clamp(slope.PixelBehind(y), clip.Left, clip.Right), slope.Winding);
        std::ranges::sort(crossings);
        int winding = 0;
        for (std::size_t i = 0; i + 1 < crossings.size(); ++i) {
            winding += crossings[i].second;
            if (winding != 0 && crossings[i].first < crossings[i + 1].first)
                spans.push_back({y, crossings[i].first, crossings[i + 1].first});
        }
    }
    return spans;
}
