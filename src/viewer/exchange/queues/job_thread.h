#pragma once

#include "foundation/thread_message_dialog.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <optional>

// A worker that does one job after the other, in the order in which they came. TJob has an ID.
template <class TJob>
class TJobThread : public ThxThreadMessageDlg {
public:
    void Push(TJob job)
    {
        {
            const std::scoped_lock lock(FLock);
            FJobs.push_back(std::move(job));
        }
        Wake();
    }
    // Forgets a waiting job, and asks the one under way to end.
    virtual void Cancel(int id)
    {
        const std::scoped_lock lock(FLock);
        std::erase_if(FJobs, [id](const TJob &job) { return job.ID == id; });
        FCancelled |= FCurrentID == id;
    }
    std::optional<int> CurrentID() const
    {
        const std::scoped_lock lock(FLock);
        return FCurrentID;
    }
    bool HasWork() const
    {
        const std::scoped_lock lock(FLock);
        return FCurrentID || !FJobs.empty();
    }

protected:
    virtual void DoJob(TJob &job) = 0;
    bool IsCancelled() const // the job under way
    {
        const std::scoped_lock lock(FLock);
        return FCancelled || Terminated();
    }

    void Execute() override
    {
        while (!Terminated())
            if (std::optional<TJob> job = TakeJob()) {
                DoJob(*job);
                const std::scoped_lock lock(FLock);
                FCurrentID.reset();
            } else {
                WaitForWake(std::chrono::hours(1));
            }
    }

private:
    std::optional<TJob> TakeJob()
    {
        const std::scoped_lock lock(FLock);
        if (FJobs.empty())
            return {};
        std::optional<TJob> job = std::move(FJobs.front());
        FJobs.pop_front();
        FCurrentID = job->ID;
        FCancelled = false;
        return job;
    }

    mutable std::mutex FLock;
    std::deque<TJob> FJobs;
    std::optional<int> FCurrentID;
    bool FCancelled = false;
};
