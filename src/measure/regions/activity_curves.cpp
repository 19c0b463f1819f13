/*
 * Turns a series of films into one curve of counts per second for each region of the first film,
 * and offers smoothing, subtraction, interpolation and the times of half rise, maximum and half
 * fall on such curves. The films are first timed one after another, because the total duration
 * decides the unit of time; only then are their frames measured. Points are appended in the order
 * of films and frames, so times ascend along a curve, on which ValueAt relies.
 */
#include "measure/regions/activity_curves.h"

#include "measure/areas/region_statistics.h"
#include "measure/regions/ismer_lists.h"

#include <algorithm>
#include <utility>

namespace {

constexpr double LongStudy = 200; // seconds

double At(const std::vector<QPointF> &points, std::ptrdiff_t index)
{
    return points[static_cast<std::size_t>(index)].y();
}

// Replaces the value of a point by the mean of it and its neighbours.
void SmoothPoint(std::vector<QPointF> &points, const std::vector<QPointF> &source, std::ptrdiff_t index,
                 std::ptrdiff_t reach)
{
    // The sum comes from an untouched copy, as values already smoothed would otherwise flow into
    // their neighbours. All of index - reach to index + reach must lie within it.
    double sum = 0;
    for (std::ptrdiff_t i = index - reach; i <= index + reach; ++i)
        sum += At(source, i);
    points[static_cast<std::size_t>(index)].setY(sum / static_cast<double>(2 * reach + 1));
}

// A region of one film, its pixels worked out once for all frames, and the curve it continues.
struct TTrackedRegion {
    // Points into the vector of curves, which therefore must not grow while a film is being added.
    TActivityCurve *Curve;
    std::vector<TPolygonRows::TSpan> Pixels;
};

// Regions are matched by number alone. One whose number the first film does not have is passed
// over, and a curve without a partner here gets no points from this film.
std::vector<TTrackedRegion> TrackRegions(TIsobr &film, std::vector<TActivityCurve> &curves)
{
    std::vector<TTrackedRegion> regions;
    for (const std::shared_ptr<TOblastj> &region : film.OblastjList()) {
        const auto curve = std::ranges::find_if(curves, [&](const TActivityCurve &candidate) {
            return candidate.Region->Number() == region->Number();
        });
        if (curve != curves.end())
            regions.push_back({&*curve, region->PixelSpans(film.Width(), film.Height())});
    }
    return regions;
}

struct TTimedFilm {
    IIsobr Image;
    TFrameTimes Times;
    double Start; // seconds
};

void AddFilm(const TTimedFilm &timed, double secondsPerUnit, std::vector<TActivityCurve> &curves)
{
    TIsobr &film = *timed.Image;
    const TImgRef pixels(film);
    const std::vector<TTrackedRegion> regions = TrackRegions(film, curves);
    const TDensitySums sums(film);
    // Advances in step with the frames, so the times need the same order and count as those.
    auto frame = timed.Times.begin();
    film.ForEachKinoFrame([&](TByteSpan bits) {
        // A frame from 20 to 30 s in a film starting at 100 s ends at 130 s. Its 600 counts give
        // 60 per second, and the rate stays per second even when the time is in minutes.
        const double end = timed.Start + frame->Start + frame->Duration;
        for (const TTrackedRegion &region : regions)
            region.Curve->Points.emplace_back(end / secondsPerUnit,
                                              static_cast<double>(sums.Of(bits.data(), region.Pixels))
                                                  / frame->Duration);
        ++frame;
    });
}

} // namespace

TActivityCurves CalcActivityCurves(const std::vector<IIsobr> &films, double unknownFrameTime)
{
    TActivityCurves result;
    if (films.empty())
        return result;
    for (const std::shared_ptr<TOblastj> &region : films.front()->OblastjList())
        result.Curves.push_back({region, {{0, 0}}});

    std::vector<TTimedFilm> timed;
    double duration = 0;
    for (const IIsobr &image : films) {
        image->UnpackKino(); // which tells how many frames it has
        TFrameTimes times = image->IsKino() ? image->KinoFrameTimes() : TFrameTimes();
        if (times.empty() && image->IsKino() && unknownFrameTime > 0)
            times = EvenFrameTimes(unknownFrameTime, image->KinoFrameCount());
        // A film left out does not advance the duration either, so the next one follows without a
        // gap.
        if (times.empty())
            continue;
        const double end = duration + times.back().Start + times.back().Duration;
        // The exchange hands out the old duration as the start and stores the new end: films of 60
        // and 90 s start at 0 and 60, and 150 remains.
        timed.push_back({image, std::move(times), std::exchange(duration, end)});
    }
    // Exactly 200 s still count in seconds. One unit holds for all films, as their points share
    // the curves.
    result.IsMinuteScale = duration > LongStudy;
    for (const TTimedFilm &film : timed)
        AddFilm(film, result.IsMinuteScale ? 60 : 1, result.Curves);
    return result;
}

// The first and the last point stay as they are; with fewer than three points nothing changes.
void TActivityCurve::Smooth3()
{
    const std::vector<QPointF> source = Points;
    for (std::ptrdiff_t i = 1; i < std::ssize(source) - 1; ++i)
        SmoothPoint(Points, source, i, 1);
}

void TActivityCurve::Smooth5()
{
    const std::vector<QPointF> source = Points;
    const std::ptrdiff_t count = std::ssize(source);
    for (std::ptrdiff_t i = 2; i < count - 2; ++i)
        SmoothPoint(Points, source, i, 2);
    // The second point and the last but one lack neighbours for a mean of five and take one of
    // three. With three points both are the same one, and the repeat gives the same value.
    if (count > 2) {
        SmoothPoint(Points, source, 1, 1);
        SmoothPoint(Points, source, count - 2, 1);
    }
}

// Pairs points by index, not by time, so both curves should come from the same frames.
void TActivityCurve::Subtract(const TActivityCurve &background)
{
    for (std::size_t i = 0; i < std::min(Points.size(), background.Points.size()); ++i)
        Points[i].ry() -= background.Points[i].y();
}

void TActivityCurve::Scale(double factor)
{
    for (QPointF &point : Points)
        point.ry() *= factor;
}

double TActivityCurve::ValueAt(double time) const
{
    const auto next = std::ranges::find_if(Points, [time](QPointF point) { return point.x() >= time; });
    // Gives 0 at or before the first point and after the last one; nothing is extrapolated.
    if (next == Points.end() || next == Points.begin())
        return 0;
    // Between (10, 4) and (20, 8) the time 15 gives 4 + 0.5 * 4 = 6.
    const QPointF before = *(next - 1), step = *next - before;
    return step.x() > 0 ? before.y() + (time - before.x()) / step.x() * step.y() : 0;
}

TActivityTimes CalcActivityTimes(const TActivityCurve &curve)
{
    const std::vector<QPointF> &points = curve.Points;
    if (points.empty())
        return {};
    const std::ptrdiff_t last = std::ssize(points) - 1;
    std::ptrdiff_t top = 0;
    double highest = 0;
    // The first of several equal maxima wins. Without a value above 0 the top stays at the first
    // point.
    for (std::ptrdiff_t i = 0; i <= last; ++i)
        if (At(points, i) > highest) {
            highest = At(points, i);
            top = i;
        }
    const double half = highest / 2;
    // Where the line from a point at or below the half to its neighbour towards the top crosses it.
    const auto crossing = [&](std::ptrdiff_t low, std::ptrdiff_t neighbour) {
        const QPointF point = points[static_cast<std::size_t>(low)];
        // Without a neighbour to cross towards, the time of the point itself is the answer.
        // Otherwise (10, 20) and (20, 60) with a half of 40 give 10 + 10 * 20 / 40 = 15.
        if (neighbour < 0 || neighbour > last || point.y() >= half || point.y() >= At(points, neighbour))
            return point.x();
        const QPointF step = points[static_cast<std::size_t>(neighbour)] - point;
        return point.x() + step.x() * (half - point.y()) / step.y();
    };
    // Both searches walk outwards from the top and stop at the first point not above the half, so
    // a second hump further out does not count. A curve that stays above it ends the search at its
    // first or last point.
    std::ptrdiff_t rise = std::max<std::ptrdiff_t>(top - 1, 0);
    while (rise > 0 && At(points, rise) > half)
        --rise;
    std::ptrdiff_t fall = std::min(top + 1, last);
    while (fall < last && At(points, fall) > half)
        ++fall;

    TActivityTimes times{crossing(rise, rise + 1), points[static_cast<std::size_t>(top)].x(),
                         crossing(fall, fall - 1)};
    // The top of the parabola through the highest point and both neighbours.
    const double before = top > 0 ? At(points, top - 1) : 0, after = top < last ? At(points, top + 1) : 0;
    const double fallOff = highest - std::min(before, after);
    if (top > 0 && fallOff > 0)
        times.Maximum += (after - before) / (2 * fallOff)
                         * (times.Maximum - points[static_cast<std::size_t>(top - 1)].x());
    return times;
}
