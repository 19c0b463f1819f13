/*
 * Builds an ellipse from the ends of its two axes and finds the whole pixels within it, row by
 * row. Spans limits the rows and asks Chord for each; Chord solves the equation for the row and
 * then lets FociDistance decide on the pixels at both ends. All of this relies on AxisA being the
 * longer one, which OfAxes sees to.
 */
#include "measure/regions/ellipse_data.h"

#include "platform/rounding.h"

#include <algorithm>
#include <cmath>

TEllipseData TEllipseData::OfAxes(QPointF start1, QPointF end1, QPointF start2, QPointF end2)
{
    double major = std::hypot(end1.x() - start1.x(), end1.y() - start1.y());
    double minor = std::hypot(end2.x() - start2.x(), end2.y() - start2.y());
    // Only the first pair needs the new points, as the second gives nothing but its length.
    if (major < minor) {
        std::swap(major, minor);
        start1 = start2;
        end1 = end2;
    }
    const QPointF along = end1 - start1, center = (start1 + end1) / 2;
    return {.AxisA = major / 2,
            .AxisB = minor / 2,
            .CenterX = center.x(),
            .CenterY = center.y(),
            .AngleAxisA = std::atan2(along.y(), along.x()),
            .SinAngleAxisA = major > 0 ? along.y() / major : 0,
            .CosAngleAxisA = major > 0 ? along.x() / major : 0};
}

// The angle is the parameter of the ellipse: 0 gives an end of the major axis, a quarter turn one
// of the minor.
QPointF TEllipseData::At(double angle) const
{
    const double a = AxisA * std::cos(angle), b = AxisB * std::sin(angle);
    return {CenterX + a * CosAngleAxisA - b * SinAngleAxisA, CenterY + a * SinAngleAxisA + b * CosAngleAxisA};
}

double TEllipseData::FociDistance(QPointF point) const
{
    // Half axes of 5 and 3 put the foci 4 from the centre: the centre has a sum of 8, the border
    // 10.
    const double focus = std::sqrt(AxisA * AxisA - AxisB * AxisB);
    const double dx = focus * CosAngleAxisA, dy = focus * SinAngleAxisA;
    const double x = point.x() - CenterX, y = point.y() - CenterY;
    return std::hypot(x - dx, y - dy) + std::hypot(x + dx, y + dy);
}

std::vector<TPolygonRows::TSpan> TEllipseData::Spans(const TRect &clip, bool withBorder) const
{
    std::vector<TPolygonRows::TSpan> spans;
    // AxisA bounds the rows for any tilt; those beyond the ellipse get an empty chord.
    const int top = std::max(clip.Top, RoundTo(std::floor(CenterY - AxisA))),
              bottom = std::min(clip.Bottom, RoundTo(std::ceil(CenterY + AxisA)) + 1);
    for (int y = top; y < bottom; ++y) {
        const TChord chord = Chord(y, withBorder);
        const int left = std::max(chord.Left, clip.Left), right = std::min(chord.Right, clip.Right);
        if (left < right)
            spans.push_back({y, left, right});
    }
    return spans;
}

TEllipseData::TChord TEllipseData::Chord(int y, bool withBorder) const
{
    if (AxisB <= 0)
        return {};
    const double u = 1 / (AxisA * AxisA), v = 1 / (AxisB * AxisB);
    const double c = CosAngleAxisA, s = SinAngleAxisA, dy = y - CenterY;
    const double a = c * c * u + s * s * v;
    const double middle = CenterX - c * s * (u - v) * dy / a;
    // A row that misses the ellipse would have a negative root; it is taken as 0, and the test
    // below empties the chord.
    const double half = std::sqrt(std::max(a - dy * dy * u * v, 0.0)) / a;
    constexpr double eps = 1e-3;
    // For level half axes of 5 and 3 around 0, row 0 runs from -5 to 5 with the border and from -4
    // to 4 without it.
    const double longest = 2 * AxisA + (withBorder ? eps : -eps); // on the border the sum is not exact
    const auto inside = [&](int x) { return FociDistance(QPointF(x, y)) <= longest; };
    // The ends are rounded outwards: the distances decide.
    TChord chord{TruncTo(std::floor(middle - half)), TruncTo(std::ceil(middle + half) + 1)};
    while (!chord.Empty() && !inside(chord.Left))
        ++chord.Left;
    while (!chord.Empty() && !inside(chord.Right - 1))
        --chord.Right;
    return chord;
}
