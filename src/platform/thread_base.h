#pragma once

#include <QString>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

struct TThreadRunner;

// A worker thread: descendants do their work in Execute. It lives in a
// std::shared_ptr and holds itself while it runs, so whoever doesn't wait for it
// simply drops the pointer, and it goes when Execute has ended.
//
// Its owner ends it with Terminate and WaitFor. On the main thread WaitFor serves
// the worker's calls and questions meanwhile; any other way to wait there can
// deadlock, a lock that the worker needs among them.
class TThreadBase : public std::enable_shared_from_this<TThreadBase> {
public:
    virtual ~TThreadBase() = default;

    void Start(); // once
    // Asks Execute to end and wakes it. Descendants that block elsewhere, in a
    // socket for example, end that too in their override.
    virtual void Terminate();
    bool Terminated() const { return FTerminated; }
    // Returns at once for a thread that was never started. See ServeMainThreadUntil for `meanwhile`.
    void WaitFor(const std::function<void()> &meanwhile = {});

    // Ends the wait that the worker is in, or its next one.
    void Wake();
    // For the worker: false when the time passed without a Wake. A terminated thread never waits.
    bool WaitForWake(std::chrono::milliseconds timeout);

    // Runs the call on the main thread, returns when it has run and raises what it raised.
    // Questions to the user go through ThxThreadMessageDlg instead: it keeps the
    // worker free to end while its question is still on the screen.
    void Synchronize(std::function<void()> call);

    // The text of an exception that left Execute, empty without one; valid after WaitFor.
    const QString &FatalError() const { return FFatalError; }

    // For the program's end: terminates every thread and waits, serving their calls.
    static void FinishAll();

protected:
    virtual void Execute() = 0;

private:
    void Run();

    std::shared_ptr<TThreadRunner> FRunner;
    std::atomic<bool> FTerminated = false;
    QString FFatalError;
    std::mutex FWakeLock;
    std::condition_variable FWakeSignal;
    bool FWoken = false;
};
