/*
 * Starts, wakes, ends and awaits worker threads. Start puts a runner into a shared list; its
 * thread holds the object during Run, lets go of it and only then sets Finished, on which all
 * waiting for an end rests. Finished runners are dropped at a later Start or FinishAll.
 * RunnersLock guards the list, FWakeLock the wake flag.
 */
#include "platform/thread_base.h"

#include "platform/main_thread.h"
#include "platform/text/exception_text.h"

#include <QtDebug>

#include <stdexcept>
#include <thread>
#include <vector>

// Outlives the thread object, which may be gone before its thread has ended.
struct TThreadRunner {
    std::weak_ptr<TThreadBase> Object;
    std::atomic<std::thread::id> ID;
    std::atomic<bool> Finished = false;
    std::jthread Thread; // last, so that it is joined before the others go
};

namespace {

std::mutex RunnersLock;
std::vector<std::shared_ptr<TThreadRunner>> Runners;

// Needs RunnersLock held. Dropping the last pointer to a runner joins its thread, which by then
// has only its last few calls left.
void DropFinishedRunners()
{
    std::erase_if(Runners, [](const auto &runner) { return runner->Finished.load(); });
}

void WaitForRunner(const TThreadRunner &runner, const std::function<void()> &meanwhile = {})
{
    if (IsMainThread())
        ServeMainThreadUntil([&] { return runner.Finished.load(); }, meanwhile, runner.ID);
    else if (runner.ID.load() == std::this_thread::get_id())
        throw std::logic_error("A thread cannot wait for itself");
    else
        runner.Finished.wait(false);
}

} // namespace

void TThreadBase::Start()
{
    const std::lock_guard lock(RunnersLock);
    if (FRunner)
        throw std::logic_error("The thread was started before");
    DropFinishedRunners();
    const auto runner = std::make_shared<TThreadRunner>();
    runner->Object = weak_from_this();
    // The thread gets a plain pointer: if it held the last shared one, it would have to join
    // itself. The list keeps the runner until Finished.
    runner->Thread = std::jthread([self = shared_from_this(), runner = runner.get()]() mutable {
        runner->ID = std::this_thread::get_id();
        self->Run();
        self.reset(); // before the end is told: afterwards the owner's pointer is the last one
        runner->Finished = true;
        runner->Finished.notify_all();
        WakeMainThread();
    });
    Runners.push_back(runner);
    FRunner = runner;
}

void TThreadBase::Run()
{
    try {
        Execute();
    } catch (...) {
        FFatalError = CurrentExceptionText();
        qCritical().noquote() << "A thread ended by an error:" << FFatalError;
    }
}

void TThreadBase::Terminate()
{
    // Set before Wake takes the lock, so a worker about to wait either sees the flag or gets the
    // signal.
    FTerminated = true;
    Wake();
}

void TThreadBase::WaitFor(const std::function<void()> &meanwhile)
{
    if (const auto runner = FRunner)
        WaitForRunner(*runner, meanwhile);
}

void TThreadBase::Wake()
{
    {
        const std::lock_guard lock(FWakeLock);
        // Stays set until a wait takes it, so a Wake that comes before the wait isn't lost;
        // several count as one.
        FWoken = true;
    }
    FWakeSignal.notify_one();
}

bool TThreadBase::WaitForWake(std::chrono::milliseconds timeout)
{
    std::unique_lock lock(FWakeLock);
    FWakeSignal.wait_for(lock, timeout, [this] { return FWoken || FTerminated; });
    return std::exchange(FWoken, false) || FTerminated;
}

void TThreadBase::Synchronize(std::function<void()> call)
{
    RunOnMainThread(std::move(call));
}

void TThreadBase::FinishAll()
{
    for (;;) {
        // A copy, as the lock can't be held while waiting: a worker that starts another thread
        // needs it.
        std::vector<std::shared_ptr<TThreadRunner>> running;
        {
            const std::lock_guard lock(RunnersLock);
            DropFinishedRunners();
            running = Runners;
        }
        if (running.empty())
            return;
        for (const auto &runner : running) {
            const auto object = runner->Object.lock();
            if (object && !object->Terminated())
                object->Terminate();
        }
        // Waits for one only, then looks again, which also finds threads started meanwhile.
        WaitForRunner(*running.front());
    }
}
