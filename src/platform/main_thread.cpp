/*
 * Passes calls from other threads to the main thread through a queue guarded by QueueLock.
 * RunOnMainThread queues an item and blocks on its future; the main thread takes the item from a
 * posted Qt event or inside ServeMainThreadUntil, runs it with the lock released and fulfils the
 * promise. UnderWay keeps the running calls, so that a wait for a thread's end can release that
 * thread from them first.
 */
#include "platform/main_thread.h"

#include <QCoreApplication>

#include <chrono>
#include <condition_variable>
#include <deque>
#include <future>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <vector>

namespace {

struct TCall {
    std::function<void()> Run, Abandon;
    std::thread::id Caller;
    std::promise<void> Done;
    bool Abandoned = false;
};
using TCallPtr = std::shared_ptr<TCall>;

const std::thread::id kMainThread = std::this_thread::get_id(); // static objects are made there

constexpr std::chrono::milliseconds Turn{15};

std::mutex QueueLock;
std::condition_variable QueueChanged;
std::deque<TCallPtr> Queue;
// True from posting an event until it is served; guarded by QueueLock, like the queue.
bool EventPosted = false;

std::vector<TCallPtr> UnderWay; // the main thread's own: the innermost call last

void RunCall(const TCallPtr &call)
{
    std::exception_ptr error;
    UnderWay.push_back(call);
    try {
        call->Run();
    } catch (...) {
        error = std::current_exception();
    }
    UnderWay.pop_back();
    call->Run = nullptr; // what it captured may belong to the caller
    // AbandonCallsOf has already fulfilled the promise, and a second time would throw. An error is
    // dropped too, for the caller no longer waits.
    if (call->Abandoned)
        return;
    if (error)
        call->Done.set_exception(std::move(error));
    else
        call->Done.set_value();
}

void ServeFromEventLoop();

// One event a call, so that input events get their turn between two calls.
void PostEventForQueue()
{
    if (Queue.empty() || EventPosted || !QCoreApplication::instance())
        return;
    EventPosted = true;
    QMetaObject::invokeMethod(QCoreApplication::instance(), ServeFromEventLoop, Qt::QueuedConnection);
}

// Leaves the others to the event loop of a dialog that the call may open.
TCallPtr TakeCall()
{
    TCallPtr call = std::move(Queue.front());
    Queue.pop_front();
    PostEventForQueue();
    return call;
}

void ServeFromEventLoop()
{
    std::unique_lock lock(QueueLock);
    EventPosted = false;
    // ServeMainThreadUntil may have taken the call before its event arrived.
    if (Queue.empty())
        return;
    const TCallPtr call = TakeCall();
    lock.unlock();
    RunCall(call);
}

void AbandonCallsOf(std::thread::id thread)
{
    for (const TCallPtr &call : UnderWay) {
        if (call->Caller != thread || call->Abandoned)
            continue;
        if (!call->Abandon)
            throw std::logic_error("A thread cannot be waited for inside a call that it is waiting for");
        call->Abandoned = true;
        call->Abandon();
        call->Done.set_value();
    }
}

} // namespace

bool IsMainThread()
{
    return std::this_thread::get_id() == kMainThread;
}

void RunOnMainThread(std::function<void()> call, std::function<void()> abandon)
{
    // Queued, the call would wait for the very thread that is blocked here.
    if (IsMainThread()) {
        call();
        return;
    }
    const auto item = std::make_shared<TCall>();
    item->Run = std::move(call);
    item->Abandon = std::move(abandon);
    item->Caller = std::this_thread::get_id();
    std::future<void> done = item->Done.get_future();
    {
        const std::lock_guard lock(QueueLock);
        Queue.push_back(item);
        PostEventForQueue();
    }
    QueueChanged.notify_all();
    done.get();
}

void ServeMainThreadUntil(const std::function<bool()> &done, const std::function<void()> &meanwhile,
                          std::thread::id thread)
{
    if (done())
        return;
    // A default thread id equals no caller's, so a wait that names no thread abandons nothing.
    AbandonCallsOf(thread);
    std::unique_lock lock(QueueLock);
    for (;;) {
        // The predicate runs with QueueLock held, so `done` must not call WakeMainThread or queue
        // a call. After 15 ms the wait ends anyway, which gives `meanwhile` its turn and notices a
        // `done` that nobody announced.
        QueueChanged.wait_for(lock, Turn, [&] { return done() || !Queue.empty(); });
        if (done())
            break;
        const TCallPtr call = Queue.empty() ? nullptr : TakeCall();
        // The call may open a dialog or wait here again, and both need the lock.
        lock.unlock();
        if (call)
            RunCall(call);
        if (meanwhile)
            meanwhile();
        lock.lock();
    }
}

void WakeMainThread()
{
    {
        const std::lock_guard lock(QueueLock); // not between the main thread's check and its wait
    }
    QueueChanged.notify_all();
}
