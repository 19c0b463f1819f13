/*
 * Finds the pixels whose test places lie inside an outline, by translating spans of places into
 * spans of pixels. Both shapes go through AddRows, which relies on the sorted Places of each axis.
 */
#include "measure/regions/pixel_tests.h"

#include <algorithm>

int TPixelTests::TAxis::PixelFrom(int place) const
{
    // With First 10 and Places 3, 5, 5, 8, place 5 gives pixel 11, place 6 gives 13 and place 9
    // gives 14, one past the last.
    return First + static_cast<int>(std::ranges::lower_bound(Places, place) - Places.begin());
}

void TPixelTests::AddRows(std::vector<TPolygonRows::TSpan> &spans, int y, int left, int right) const
{
    const int first = FColumns.PixelFrom(left), end = FColumns.PixelFrom(right);
    if (first >= end)
        return;
    // Neighbouring rows that share place y get the same span; a y that no row has adds nothing.
    for (int row = FRows.PixelFrom(y); row < FRows.PixelFrom(y + 1); ++row)
        spans.push_back({row, first, end});
}

std::vector<TPolygonRows::TSpan> TPixelTests::InPolygon(std::span<const TPoint> points) const
{
    std::vector<TPolygonRows::TSpan> spans;
    if (FColumns.Places.empty() || FRows.Places.empty())
        return spans;
    const TRect clip{FColumns.Places.front(), FRows.Places.front(), FColumns.Places.back() + 1,
                     FRows.Places.back() + 1};
    TPolygonRows(points).ForEachSpan(
        clip, [&](const TPolygonRows::TSpan &span) { AddRows(spans, span.Y, span.Left, span.Right); });
    return spans;
}

std::vector<TPolygonRows::TSpan> TPixelTests::InEllipse(const TEllipseData &ellipse, bool withBorder) const
{
    std::vector<TPolygonRows::TSpan> spans;
    for (std::size_t i = 0; i < FRows.Places.size(); ++i) {
        const int y = FRows.Places[i];
        // AddRows has already added the rows that share this place.
        if (i > 0 && y == FRows.Places[i - 1])
            continue;
        const TEllipseData::TChord chord = ellipse.Chord(y, withBorder);
        AddRows(spans, y, chord.Left, chord.Right);
    }
    return spans;
}
