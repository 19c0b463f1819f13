#pragma once

#include "database/client_dataset.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <semaphore>

// A data set that several threads use in turn.
class TQwmThreadDataSet {
public:
    explicit TQwmThreadDataSet(std::unique_ptr<TkivClientDataSet> dataSet) : FDataset(std::move(dataSet)) {}

    bool TryLock(std::chrono::milliseconds timeOut);
    void Lock();
    void Unlock(); // without a lock it does nothing
    bool IsLocked() const { return FLockCount > 0; }

    TkivClientDataSet *Dataset() const { return FDataset.get(); } // for whoever holds the lock
    void SetDataset(std::unique_ptr<TkivClientDataSet> dataSet);  // raises while locked

private:
    std::unique_ptr<TkivClientDataSet> FDataset;
    std::binary_semaphore FSemaphore{1};
    std::atomic<bool> FHeld = false;
    std::atomic<int> FLockCount = 0; // who holds it and who waits
};

// Holds one while it is in scope.
class TDataSetLock {
public:
    explicit TDataSetLock(TQwmThreadDataSet &dataSet) : FDataSet(dataSet) { FDataSet.Lock(); }
    ~TDataSetLock() { FDataSet.Unlock(); }
    TDataSetLock(const TDataSetLock &) = delete;
    TDataSetLock &operator=(const TDataSetLock &) = delete;

private:
    TQwmThreadDataSet &FDataSet;
};
