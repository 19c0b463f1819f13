#include "network/server/thread_data_set.h"

#include "database/database_error.h"

bool TQwmThreadDataSet::TryLock(std::chrono::milliseconds timeOut)
{
    ++FLockCount;
    if (!FSemaphore.try_acquire_for(timeOut)) {
        --FLockCount;
        return false;
    }
    FHeld = true;
    return true;
}

void TQwmThreadDataSet::Lock()
{
    ++FLockCount;
    FSemaphore.acquire();
    FHeld = true;
}

void TQwmThreadDataSet::Unlock()
{
    if (!FHeld.exchange(false))
        return;
    --FLockCount;
    FSemaphore.release();
}

void TQwmThreadDataSet::SetDataset(std::unique_ptr<TkivClientDataSet> dataSet)
{
    if (IsLocked())
        RaiseDatabaseError("Dataset is locked and cant be changed.");
    FDataset = std::move(dataSet);
}
