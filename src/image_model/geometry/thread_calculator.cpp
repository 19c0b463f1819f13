/*
 * Splits a range of rows into one band per worker and blocks the caller until all bands are done.
 * StartCalcProc publishes the job under FMutex and raises FCalculation; each worker in Execute
 * sees the new number, computes its band unlocked and lowers FPending. The last one wakes the
 * caller, which rethrows the first error kept.
 */
#include "image_model/geometry/thread_calculator.h"

#include <system_error>
#include <utility>

int TImageThreadCalculator::DefaultWorkerCount()
{
    // Four processors give 2 workers; two or three give 1, which counts as none because the caller
    // would just wait for it.
    const int workers = static_cast<int>(std::thread::hardware_concurrency() / 2);
    return workers > 1 ? workers : 0;
}

TImageThreadCalculator::TImageThreadCalculator(int workers)
{
    FThreads.reserve(workers);
    try {
        for (int i = 0; i < workers; ++i)
            FThreads.emplace_back([this, i] { Execute(i); });
    } catch (const std::system_error &) {
        // No more threads to be had: a smaller pool, or none, draws the same pictures.
        Stop();
    }
}

TImageThreadCalculator::~TImageThreadCalculator()
{
    Stop();
}

void TImageThreadCalculator::Stop()
{
    {
        // Set under the lock, so a worker between its test and its wait cannot miss the wake-up.
        std::lock_guard lock(FMutex);
        FTerminated = true;
    }
    FStart.notify_all();
    for (std::thread &thread : FThreads)
        thread.join();
    FThreads.clear();
}

void TImageThreadCalculator::StartCalcProc(const TCalcProc &calcProc, int heightDest)
{
    StartCalcProc(calcProc, 0, heightDest - 1);
}

void TImageThreadCalculator::StartCalcProc(const TCalcProc &calcProc, int yDest1, int yDest2)
{
    // Trying instead of waiting keeps a row procedure that calls back into the pool from blocking
    // its own worker.
    std::unique_lock owner(FOwner, std::try_to_lock);
    if (!owner || FThreads.empty()) {
        calcProc(yDest1, yDest2);
        return;
    }
    std::unique_lock lock(FMutex);
    FCalcProc = &calcProc;
    FYDest1 = yDest1;
    FYDest2 = yDest2;
    FPending = WorkerCount();
    ++FCalculation;
    FStart.notify_all();
    // The workers hold a bare pointer to calcProc, so it must outlive this wait.
    FDone.wait(lock, [this] { return FPending == 0; });
    if (FError)
        std::rethrow_exception(std::exchange(FError, nullptr));
}

void TImageThreadCalculator::Execute(int index)
{
    unsigned lastCalculation = 0;
    std::unique_lock lock(FMutex);
    for (;;) {
        // Comparing numbers lets a worker take each calculation once, even after a spurious
        // wake-up.
        FStart.wait(lock, [&] { return FTerminated || FCalculation != lastCalculation; });
        if (FTerminated)
            return;
        lastCalculation = FCalculation;
        const int workers = WorkerCount();
        // Rows 0 to 9 on 4 workers give 0-1, 2-3, 4-5 and 6-9. With fewer rows than workers band
        // is 0: the last worker takes them all and the others get y2 = y1 - 1, an empty range.
        const int band = (FYDest2 - FYDest1 + 1) / workers;
        const int y1 = FYDest1 + index * band;
        const int y2 = index == workers - 1 ? FYDest2 : y1 + band - 1;
        lock.unlock();
        std::exception_ptr error;
        try {
            (*FCalcProc)(y1, y2);
        } catch (...) {
            error = std::current_exception();
        }
        lock.lock();
        if (error && !FError)
            FError = std::move(error);
        if (--FPending == 0)
            FDone.notify_one();
    }
}

TImageThreadCalculator &GlobalImageCalculator()
{
    static TImageThreadCalculator calculator;
    return calculator;
}
