/*
 * Measures how even the picture of a detector is, as 100 * (max - min) / (max + min). The caller
 * first gets a smoothed copy from SmoothedForUniformity and hands it to MeasureDetectorField. That
 * finds the centre and diameter of the bright field on the two middle lines of the picture, then
 * measures twice around the same centre, in 95 and in 75 percent of the diameter. The integral
 * value compares all pixels of the circle, the differential one only pixels within short runs.
 */
#include "image_model/processing/field_uniformity.h"

#include "image_model/processing/image_filters.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double UsefulPart = 0.95, CentralPart = 0.75;
constexpr int RunLength = 5;

struct TRange {
    int Min = std::numeric_limits<int>::max(), Max = 0;

    void Add(int value)
    {
        Min = std::min(Min, value);
        Max = std::max(Max, value);
    }
    std::int64_t Sum() const { return std::int64_t{Max} + Min; }
};

// Values from 90 to 110 give 100 * 20 / 200 = 10 percent. A field of zeros counts as even instead
// of dividing by 0.
double Percent(std::int64_t difference, const TRange &range)
{
    return range.Sum() == 0 ? 0 : 100.0 * static_cast<double>(difference) / static_cast<double>(range.Sum());
}

// The ends of the detector on a line through the picture. False: it has none there.
template <class TRead>
bool FindEnds(int length, int threshold, const TRead &read, int &first, int &last)
{
    first = 0;
    while (first < length && read(first) < threshold)
        ++first;
    if (first == length)
        return false;
    last = length - 1;
    // Needs no check of the index, since the loop above has found a value that stops it.
    while (read(last) < threshold)
        --last;
    return true;
}

// Nine pixels divided by 18 give half their mean, so one noisy pixel hardly moves the threshold.
// Nine values of 200 give 100.
int HalfOfMiddle(TIsobr &image)
{
    int sum = 0;
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx)
            sum += image.GetPixels(image.Width() / 2 + dx, image.Height() / 2 + dy);
    return sum / 18;
}

void FindField(TIsobr &image, TDetectorField &field)
{
    const int threshold = HalfOfMiddle(image);
    // The full width and the middle of the picture stand wherever a line finds no ends.
    field.Diameter = image.Width();
    field.Center = {image.Width() / 2, image.Height() / 2};
    // Kept apart because field.Center.X changes before the vertical line is read, which must still
    // run through the middle of the picture.
    const TPoint middle = field.Center;
    int first = 0, last = 0;
    if (FindEnds(
            image.Width(), threshold, [&](int x) { return image.GetPixels(x, middle.Y); }, first, last)) {
        field.Diameter = last - first;
        field.Center.X = (first + last) / 2;
    }
    if (FindEnds(
            image.Height(), threshold, [&](int y) { return image.GetPixels(middle.X, y); }, first, last)) {
        // The smaller extent wins, so that the circle does not reach beyond the field in the
        // shorter direction.
        field.Diameter = std::min(last - first, field.Diameter);
        field.Center.Y = (first + last) / 2;
    }
}

double IntegralUniformity(TIsobr &image, TPoint center, double radius)
{
    TRange range;
    for (int y = 0; y < image.Height(); ++y)
        for (int x = 0; x < image.Width(); ++x)
            if (std::hypot(center.X - x, center.Y - y) <= radius)
                range.Add(image.GetPixels(x, y));
    return Percent(std::int64_t{range.Max} - range.Min, range);
}

// Of short runs in the square that the field has room for. Its extremes are those of the pixels
// at which the runs along its rows begin.
double DifferentialUniformity(TIsobr &image, TPoint center, double radius)
{
    // Half the side of the square inscribed in the circle: radius 100 gives 71.
    const int side = RoundTo(radius * std::numbers::sqrt2 / 2);
    TRange range;
    int largest = 0;
    const auto addRun = [&](int x, int y, int dx, int dy) {
        TRange run;
        for (int i = 0; i < RunLength; ++i)
            run.Add(image.GetPixels(x + i * dx, y + i * dy));
        largest = std::max(largest, run.Max - run.Min);
    };
    // One pair of loops serves both directions by swapping the offsets. The start stops four
    // pixels early, so that the last run of five ends exactly at the side.
    for (int across = -side; across <= side; ++across)
        for (int along = -side; along <= side - (RunLength - 1); ++along) {
            range.Add(image.GetPixels(center.X + along, center.Y + across));
            addRun(center.X + along, center.Y + across, 1, 0);
            addRun(center.X + across, center.Y + along, 0, 1);
        }
    return Percent(largest, range);
}

} // namespace

IIsobr SmoothedForUniformity(TIsobr &image)
{
    const IIsobr copy = image.CloneIsobr();
    // Type 1 weighs the 3 x 3 neighbours 1 2 1, 2 4 2, 1 2 1. The extremes are calculated
    // afterwards, from the smoothed pixels.
    FilterIsobr(*copy, 1);
    copy->CalculateMinMax();
    return copy;
}

TDetectorField MeasureDetectorField(TIsobr &smoothed)
{
    TDetectorField field;
    FindField(smoothed, field);
    for (const auto &[result, part] : {std::pair(&field.UFOV, UsefulPart), {&field.CFOV, CentralPart}}) {
        // A diameter of 800 gives radii of 380 and 300.
        const double radius = field.Diameter / 2.0 * part;
        result->Integral = IntegralUniformity(smoothed, field.Center, radius);
        result->Differential = DifferentialUniformity(smoothed, field.Center, radius);
    }
    return field;
}
