/*
 * Checks how a range of rows, both ends included, is cut into bands for several workers. BandsOf
 * collects the bands under a lock and sorts them, since the workers may report in varying order.
 * The other tests count rows across a nested call and after a failed one.
 */
#include "image_model/geometry/thread_calculator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <stdexcept>

namespace {

using TBands = std::vector<std::pair<int, int>>;

TBands BandsOf(int workers, int y1, int y2)
{
    TImageThreadCalculator calculator(workers);
    TBands bands;
    std::mutex mutex;
    calculator.StartCalcProc(
        [&](int from, int to) {
            std::lock_guard lock(mutex);
            bands.emplace_back(from, to);
        },
        y1, y2);
    std::sort(bands.begin(), bands.end());
    return bands;
}

} // namespace

TEST(ThreadCalculator, LastBandTakesTheRest)
{
    EXPECT_EQ(BandsOf(4, 0, 9), (TBands{{0, 1}, {2, 3}, {4, 5}, {6, 9}}));
    // Three rows among four workers give 3 / 4 = 0 rows each, so the first three bands are empty,
    // ending one before their start, and the last takes 0 to 2.
    EXPECT_EQ(BandsOf(4, 0, 2), (TBands{{0, -1}, {0, -1}, {0, -1}, {0, 2}}));
    EXPECT_EQ(BandsOf(0, 3, 9), (TBands{{3, 9}}));
}

TEST(ThreadCalculator, WorkerThatCallsAgainComputesAlone)
{
    TImageThreadCalculator calculator(2);
    std::atomic<int> rows = 0;
    calculator.StartCalcProc(
        [&](int y1, int y2) {
            calculator.StartCalcProc([&](int from, int to) { rows += to - from + 1; }, y1, y2);
        },
        100);
    EXPECT_EQ(rows, 100);
}

TEST(ThreadCalculator, CallerLearnsOfAFailureAndMayGoOn)
{
    TImageThreadCalculator calculator(3);
    const auto fail = [](int y1, int) {
        if (y1 > 0)
            throw std::runtime_error("no memory");
    };
    EXPECT_THROW(calculator.StartCalcProc(fail, 9), std::runtime_error);
    std::atomic<int> rows = 0;
    calculator.StartCalcProc([&](int y1, int y2) { rows += y2 - y1 + 1; }, 9);
    EXPECT_EQ(rows, 9);
}
