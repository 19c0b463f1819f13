/*
 * Finds the span of stored values that holds the bulk of a picture. The histogram is smoothed and
 * scaled so that its highest mean is 1, then the longest stretch at or above Rare is taken, and a
 * walk outwards from both its ends finds the feet of the slopes. Indexes become stored values only
 * at the end, by adding the smallest value.
 */
#include "image_model/processing/window_search.h"

#include <algorithm>
#include <vector>

namespace {

constexpr float Rare = 0.01F; // of the highest count

// Means over a tenth of the range, as parts of the highest one.
std::vector<float> SmoothHistogram(std::span<const std::uint32_t> histogram)
{
    const int count = static_cast<int>(histogram.size());
    // Half the window: 4096 counts give 204, so a mean covers 409 values. Near both ends the
    // window is cut, and the sum is divided by the number of values left in it.
    const int around = (count - 1) / 10 / 2;
    std::vector<float> smooth(histogram.size());
    std::int64_t sum = 0;
    for (int i = 0, first = 0, end = 0; i < count; ++i) {
        for (; end < std::min(i + around + 1, count); ++end)
            sum += histogram[end];
        for (; first < i - around; ++first)
            sum -= histogram[first];
        smooth[i] = static_cast<float>(static_cast<double>(sum) / (end - first));
    }
    const float highest = std::ranges::max(smooth);
    for (float &value : smooth)
        value /= highest;
    return smooth;
}

struct TRun {
    int First = 0, End = 0;
};

TRun LongestRun(const std::vector<float> &smooth)
{
    const int last = static_cast<int>(smooth.size()) - 1;
    TRun longest{0, -1};
    for (int i = 0; i <= last; ++i) {
        if (smooth[i] < Rare)
            continue;
        // End stops at the first rare value behind the run, or at the last index. Of 0, 0.5, 1,
        // 0.2, 0.005, 0 the run is 1 to 4, and the feet are 0 and 5.
        TRun run{i, i};
        while (run.End < last && smooth[run.End] >= Rare)
            ++run.End;
        if (run.End - run.First > longest.End - longest.First)
            longest = run;
        i = run.End;
    }
    return longest;
}

// The first rare value on the way, or else the rarest.
int FootOfSlope(const std::vector<float> &smooth, int start, int step)
{
    int foot = start;
    for (int i = start + step; i >= 0 && i < static_cast<int>(smooth.size()); i += step) {
        if (smooth[i] <= Rare)
            return i;
        if (smooth[i] < smooth[foot])
            foot = i;
    }
    return foot;
}

} // namespace

TStoredValueSpan FindMainValues(std::span<const std::uint32_t> histogram, int smallestValue)
{
    const std::vector<float> smooth = SmoothHistogram(histogram);
    const TRun run = LongestRun(smooth);
    return {smallestValue + std::int64_t{FootOfSlope(smooth, run.First, -1)},
            smallestValue + std::int64_t{FootOfSlope(smooth, run.End, 1)}};
}
