#pragma once

#include <condition_variable>
#include <exception>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

// Computes the rows y1 to y2, both included; writes nothing but those rows.
using TCalcProc = std::function<void(int y1, int y2)>;

// Spreads the rows of a picture over a fixed set of worker threads. A caller that
// finds it busy, or is itself one of its workers, computes its rows alone.
class TImageThreadCalculator {
public:
    static int DefaultWorkerCount(); // half of the processors; none below four

    explicit TImageThreadCalculator(int workers = DefaultWorkerCount());
    ~TImageThreadCalculator();
    TImageThreadCalculator(const TImageThreadCalculator &) = delete;
    TImageThreadCalculator &operator=(const TImageThreadCalculator &) = delete;

    // Returns when every row is done, and then passes on what a row procedure threw.
    void StartCalcProc(const TCalcProc &calcProc, int heightDest);
    void StartCalcProc(const TCalcProc &calcProc, int yDest1, int yDest2);

    int WorkerCount() const { return static_cast<int>(FThreads.size()); }

private:
    void Execute(int index);
    void Stop();

    std::mutex FOwner; // held by the caller whose rows are computed
    std::mutex FMutex; // guards everything below but FThreads
    std::condition_variable FStart, FDone;
    const TCalcProc *FCalcProc = nullptr;
    int FYDest1 = 0, FYDest2 = 0;
    unsigned FCalculation = 0;
    int FPending = 0;
    std::exception_ptr FError;
    bool FTerminated = false;
    std::vector<std::thread> FThreads;
};

// The pool that the whole process shares.
TImageThreadCalculator &GlobalImageCalculator();
