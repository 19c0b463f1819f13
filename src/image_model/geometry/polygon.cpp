#include "image_model/geometry/polygon.h"

#include <algorithm>

namespace {

// Keeps the products of two distances within 64 bits.
constexpr int FarthestCoordinate = 1 << 30;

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
    return value / divisor + (value % divisor > 0);
}

} // namespace

bool PointInPolygon(std::span<const TPoint> points, TPoint point)
{
    int winding = 0;
    ForEachEdge(points, [&](const TPolygonRows::TEdge &e) {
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
    return FEdges.empty() ? top : std::max(top, static_cast<int>(FEdges.front().Y1));
}

const std::vector<TPolygonRows::TSpan> &TPolygonRows::RowSpans(int y, const TRect &clip)
{
    for (; FNext < FEdges.size() && FEdges[FNext].Y1 <= y; ++FNext)
        FActive.push_back(FEdges[FNext]);
    std::erase_if(FActive, [y](const TEdge &e) { return e.Y2 <= y; });

    FCrossings.clear();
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
    return FSpans;
}
