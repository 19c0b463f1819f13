/*
 * Looks for small bright spots in a picture and thins out those that crowd together. TTissueValues
 * first gives all pixels one meaning, unsigned and growing with density. THistorgam takes from
 * them the range of values that counts as tissue, and FindSpots slides a 5 x 5 or 7 x 7 window
 * over the picture within that range. Work on rows is split into bands that gather their own
 * results and join them under a lock. MergeCalcinats is a separate step that works on the finished
 * list.
 */
#include "image_model/processing/calcinats.h"

#include "image_model/geometry/thread_calculator.h"
#include "platform/rounding.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>

namespace {

// The middle 3 x 3 pixels count positive, those around them negative; on even ground both
// cancel out.
template <int Radius>
struct TKernel;
template <>
struct TKernel<2> {
    // Eight pixels and the centre at 1.78 weigh 16.02, against 16 outer pixels at -1.
    static constexpr float Inner = 1.78F, Center = 1.78F;
};
template <>
struct TKernel<3> {
    // Here 8 * 4.44 + 4.48 = 40 stands against 40 outer pixels at -1.
    static constexpr float Inner = 4.44F, Center = 4.48F;
};

// What the rows of a window sum up to in each column, while the window goes down.
template <int Radius>
class TColumnSums {
public:
    // Sums the full window and its middle three rows around y. Rows y - Radius to y + Radius must
    // lie in the picture.
    TColumnSums(const TTissueValues &tissue, int y)
        : FTissue(tissue), FInner(tissue.Width()), FAll(tissue.Width())
    {
        for (int row = y - Radius; row <= y + Radius; ++row)
            AddRow(FAll, row);
        for (int row = y - 1; row <= y + 1; ++row)
            AddRow(FInner, row);
    }
    // Works only from the row directly above, since it takes out one row and adds one. With Radius
    // 2 and y = 10, FAll loses row 7 and gains row 12, while FInner loses row 8 and gains row 11.
    void MoveTo(int y)
    {
        ReplaceRow(FAll, y - Radius - 1, y + Radius);
        ReplaceRow(FInner, y - 2, y + 1);
    }
    // Writes only where the whole window fits; the outer Radius entries at both ends of responses
    // stay as they were.
    void GetResponses(int y, std::vector<float> &responses) const
    {
        using TWeights = TKernel<Radius>;
        const std::uint16_t *const row = FTissue.Row(y);
        const std::int32_t *const inner = FInner.data(), *const all = FAll.data();
        for (int x = Radius; x < FTissue.Width() - Radius; ++x) {
            std::int32_t window = 0;
            for (int i = -Radius; i <= Radius; ++i)
                window += all[x + i];
            const std::int32_t middle = inner[x - 1] + inner[x] + inner[x + 1];
            // The window already holds the middle pixels, so Inner + 1 makes up for their -1, and
            // the last term lifts the centre from Inner to Center. With Radius 2, a pixel of 200
            // on ground of 100 gives middle 1000 and window 2600, hence 2.78 * 1000 - 2600 = 180.
            responses[x] = (TWeights::Inner + 1) * static_cast<float>(middle) - static_cast<float>(window)
                           + (TWeights::Center - TWeights::Inner) * static_cast<float>(row[x]);
        }
    }

private:
    using TSums = std::vector<std::int32_t>;

    void AddRow(TSums &sums, int y) const
    {
        const std::uint16_t *const row = FTissue.Row(y);
        for (int x = 0; x < FTissue.Width(); ++x)
            sums[x] += row[x];
    }
    void ReplaceRow(TSums &sums, int oldY, int newY) const
    {
        const std::uint16_t *const oldRow = FTissue.Row(oldY), *const newRow = FTissue.Row(newY);
        std::int32_t *const sum = sums.data();
        for (int x = 0; x < FTissue.Width(); ++x)
            sum[x] += newRow[x] - oldRow[x];
    }

    const TTissueValues &FTissue;
    TSums FInner, FAll;
};

struct TBounds {
    int Low, High; // both excluded
};

// One value at or beyond a bound rejects the whole window, so spots next to the background or to
// the picture's largest value are left out.
template <int Radius>
bool IsTissue(const TTissueValues &tissue, int x, int y, TBounds bounds)
{
    for (int row = y - Radius; row <= y + Radius; ++row) {
        const std::uint16_t *const values = tissue.Row(row) + x;
        for (int i = -Radius; i <= Radius; ++i)
            if (values[i] <= bounds.Low || values[i] >= bounds.High)
                return false;
    }
    return true;
}

template <int Radius>
TCalcinatList FindSpots(const TTissueValues &tissue, TBounds bounds, int threshold)
{
    TCalcinatList result;
    // Without this test the range of rows given to the calculator would be empty or reversed.
    if (tissue.Width() <= 2 * Radius || tissue.Height() <= 2 * Radius)
        return result;
    std::mutex joining;
    const auto limit = static_cast<float>(threshold);
    GlobalImageCalculator().StartCalcProc(
        [&](int y1, int y2) {
            TCalcinatList hits;
            std::vector<float> responses(tissue.Width());
            // The constructor sums up the first row of the band, so MoveTo starts with the second
            // one.
            TColumnSums<Radius> sums(tissue, y1);
            for (int y = y1; y <= y2; ++y) {
                if (y > y1)
                    sums.MoveTo(y);
                sums.GetResponses(y, responses);
                // The response is compared first because it is ready, while IsTissue reads up to
                // 49 pixels.
                for (int x = Radius; x < tissue.Width() - Radius; ++x)
                    if (responses[x] > limit && IsTissue<Radius>(tissue, x, y, bounds))
                        hits.push_back({x, y, responses[x]});
            }
            const std::scoped_lock lock(joining);
            result.insert(result.end(), hits.begin(), hits.end());
        },
        Radius, tissue.Height() - Radius - 1);
    // Bands may finish in any order; sorting gives the same list each time.
    std::ranges::sort(result, [](const TCalcinatItem &a, const TCalcinatItem &b) {
        return a.Y != b.Y ? a.Y > b.Y : a.X < b.X;
    });
    return result;
}

std::vector<std::uint32_t> CountValues(const TTissueValues &tissue)
{
    constexpr int kinds = 65536;
    std::vector<std::uint32_t> counts(kinds);
    std::mutex joining;
    GlobalImageCalculator().StartCalcProc(
        [&](int y1, int y2) {
            // Each band counts into its own table, so the lock is needed only once, for adding it
            // to the common one.
            std::vector<std::uint32_t> own(kinds);
            for (int y = y1; y <= y2; ++y)
                for (const std::uint16_t value : std::span(tissue.Row(y), tissue.Width()))
                    ++own[value];
            const std::scoped_lock lock(joining);
            for (int i = 0; i < kinds; ++i)
                counts[i] += own[i];
        },
        tissue.Height());
    return counts;
}

// Calls use(begin, end) for each run of peaks above the level. The end is the first one below it,
// or the last of all.
void ForEachRun(const std::vector<THistorgam::TPeak> &peaks, std::uint32_t level, const auto &use)
{
    // The list must not be empty, or the subtraction would wrap around. CollectPeaks puts in at
    // least 100 peaks.
    const std::size_t last = peaks.size() - 1;
    for (std::size_t begin = 0; begin <= last; ++begin) {
        // A run starts strictly above the level but goes on at the level itself. With level 10 and
        // counts 0, 20, 30, 5, 0 the call is use(1, 3).
        if (peaks[begin].Count <= level)
            continue;
        std::size_t end = std::min(begin + 1, last);
        while (end < last && peaks[end].Count >= level)
            ++end;
        use(begin, end);
        begin = end;
    }
}

} // namespace

// FFirstRow may point straight into the image's own pixels, so FPixels keeps its reference to the
// image as long as this object lives.
TTissueValues::TTissueValues(TIsobr &image) : FPixels(std::make_unique<TImgRef>(image))
{
    // Leaving here keeps the width at 0, by which FindCalcinats and FindBreastBorder know that
    // there are no values.
    if (!image.IsGrey16() || image.IsKino() || !image.BitsPtr())
        return;
    FWidth = image.Width();
    FHeight = image.Height();
    FFirstRow = reinterpret_cast<const std::uint16_t *>(image.GetLines(0, 0));
    // Rows are stored from the bottom up, so the next one down lies earlier in memory and the
    // stride is negative.
    FStride = -image.WidthByte() / 2;
    // Signed values become unsigned ones in the same order by their highest bit.
    const TDicomHeaderData &header = image.DicomHeaderData();
    // A set PixelRepresentation means unsigned pixels here. Flipping the highest bit turns -1
    // (0xFFFF) into 0x7FFF and 0 into 0x8000, which keeps their order. For piMonochrome1 all bits
    // are flipped as well, which reverses the order so that denser tissue gets the larger value.
    const int flips = (header.PixelRepresentation ? 0 : 0x8000)
                      ^ (header.PhotometricInterpretation == piMonochrome1 ? 0xFFFF : 0);
    if (flips != 0)
        Convert(flips);
}

// The smallest value becomes 0.
void TTissueValues::Convert(int flips)
{
    FConverted.reserve(static_cast<std::size_t>(FWidth) * static_cast<std::size_t>(FHeight));
    for (int y = 0; y < FHeight; ++y)
        for (const std::uint16_t value : std::span(Row(y), FWidth))
            FConverted.push_back(static_cast<std::uint16_t>(value ^ flips));
    const std::uint16_t smallest = std::ranges::min(FConverted);
    for (std::uint16_t &value : FConverted)
        value = static_cast<std::uint16_t>(value - smallest);
    // Changed last, because Row still has to read the original pixels in the loop above. The
    // converted rows run from the top down without gaps.
    FFirstRow = FConverted.data();
    FStride = FWidth;
}

void THistorgam::CalculateHistogram16u(const TTissueValues &tissue)
{
    *this = {};
    const std::vector<std::uint32_t> counts = CountValues(tissue);
    for (int value = 0; value < static_cast<int>(counts.size()); ++value)
        if (counts[value] != 0)
            BrightnessMax = value;
    // The hundredths divide only the values up to the largest one present, not all 65536.
    CollectPeaks(std::span(counts).first(BrightnessMax + 1));
    RemoveNarrowRuns();
    FindRange();
}

// Takes the most frequent value of each of 100 equal segments, the lowest one on a tie. What the
// division leaves over forms one more: 4096 counts give segments of 40 and a rest from 4000 to
// 4095. With fewer than 100 counts the width is 0 and the rest holds everything.
void THistorgam::CollectPeaks(std::span<const std::uint32_t> counts)
{
    constexpr int segments = 100;
    const int width = static_cast<int>(counts.size()) / segments;
    for (int i = 0; i <= segments; ++i) {
        TPeak peak{i * width, 0};
        const int end = i < segments ? (i + 1) * width : static_cast<int>(counts.size());
        for (int value = i * width; value < end; ++value)
            if (counts[value] > peak.Count)
                peak = {value, counts[value]};
        // Empty segments are kept with a count of 0, so that the distance between two entries
        // still tells how wide a run is.
        if (i < segments || peak.Count > 0)
            Historgam.push_back(peak);
    }
}

void THistorgam::RemoveNarrowRuns()
{
    constexpr std::size_t narrow = 5;
    std::uint64_t sum = 0;
    for (const TPeak &peak : Historgam)
        sum += peak.Count;
    // One hundredth of the mean peak: 100 peaks with a sum of 2000000 give level 200.
    const auto level = static_cast<std::uint32_t>(sum / Historgam.size() / 100);
    ForEachRun(Historgam, level, [&](std::size_t begin, std::size_t end) {
        if (end - begin < narrow)
            for (std::size_t i = begin; i <= end; ++i)
                Historgam[i].Count = 0;
    });
}

void THistorgam::FindRange()
{
    const std::uint32_t highest = std::ranges::max(Historgam, {}, &TPeak::Count).Count;
    ForEachRun(Historgam, RoundTo<std::uint32_t>(highest * 0.1), [&](std::size_t begin, std::size_t end) {
        if (BrightnessRange >= static_cast<int>(end - begin))
            return;
        BrightnessRange = Historgam[end].Value - Historgam[begin].Value;
        BrightnessAverage = Historgam[begin].Value + BrightnessRange / 2;
    });
}

TCalcinatList FindCalcinats(const TTissueValues &tissue, TCalcinatMatrix matrix, int threshold)
{
    if (tissue.Width() == 0)
        return {};
    THistorgam histogram;
    histogram.CalculateHistogram16u(tissue);
    // Low comes out as the value at which the chosen run begins: a run from 1000 to 1801 has range
    // 801 and average 1400, and 1400 - 400 = 1000.
    const TBounds bounds{histogram.BrightnessAverage - histogram.BrightnessRange / 2,
                         histogram.BrightnessMax};
    return matrix == cm5x5 ? FindSpots<2>(tissue, bounds, threshold)
                           : FindSpots<3>(tissue, bounds, threshold);
}

// Goes from the brightest hit down and keeps each that has no kept one nearby, so the result is
// ordered by brightness, not by place.
TCalcinatList MergeCalcinats(TCalcinatList hits, int distance)
{
    // Of equally bright ones the first stays.
    std::ranges::stable_sort(hits, std::ranges::greater(), &TCalcinatItem::Brightness);
    // In cells as wide as the distance only those in neighbouring cells can be too near.
    const int cell = std::max(distance, 1);
    // The row takes the upper half and the column the lower. The cast keeps a column of -1, asked
    // for at the left edge, from spilling into the row.
    const auto key = [](int col, int row) {
        return std::int64_t{row} << 32 | static_cast<std::uint32_t>(col);
    };
    std::unordered_map<std::int64_t, TCalcinatList> cells;
    const auto hasNeighbour = [&](const TCalcinatItem &hit) {
        for (int row = hit.Y / cell - 1; row <= hit.Y / cell + 1; ++row)
            for (int col = hit.X / cell - 1; col <= hit.X / cell + 1; ++col) {
                const auto found = cells.find(key(col, row));
                if (found == cells.end())
                    continue;
                for (const TCalcinatItem &other : found->second) {
                    const std::int64_t dx = other.X - hit.X, dy = other.Y - hit.Y;
                    // Hits exactly the distance apart both stay: with distance 5, dx = 3 and dy =
                    // 4 give 25 < 25. A distance of 0 counts as 1 and drops only hits on the same
                    // pixel.
                    if (dx * dx + dy * dy < std::int64_t{cell} * cell)
                        return true;
                }
            }
        return false;
    };
    TCalcinatList result;
    // Only kept hits enter the cells, so a dropped one cannot push out others. With distance 5 and
    // hits at x = 0, 4 and 8 of falling brightness, the second goes and the third stays.
    for (const TCalcinatItem &hit : hits)
        if (!hasNeighbour(hit)) {
            cells[key(hit.X / cell, hit.Y / cell)].push_back(hit);
            result.push_back(hit);
        }
    return result;
}
