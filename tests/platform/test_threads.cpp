/*
 * Exercises TThreadBase with bodies passed in as functions, mostly on how workers and the main
 * thread wait for each other. Synchronize runs a function on the main thread while the worker
 * waits, so the main thread must serve such calls, either in an event loop or inside WaitFor.
 * Locals used by a body must live until that thread has finished, which the tests ensure by
 * waiting for it.
 */
#include "platform/main_thread.h"
#include "platform/thread_base.h"

#include <QCoreApplication>
#include <QEventLoop>
#include <QTimer>

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

using namespace std::chrono_literals;

// Runs the given function as the thread's work. The function gets the thread itself, since it
// needs Synchronize, Terminated and WaitForWake.
class TTestThread : public TThreadBase {
public:
    explicit TTestThread(std::function<void(TTestThread &)> body) : FBody(std::move(body)) {}

private:
    void Execute() override { FBody(*this); }
    std::function<void(TTestThread &)> FBody;
};

std::shared_ptr<TTestThread> StartThread(std::function<void(TTestThread &)> body)
{
    const auto thread = std::make_shared<TTestThread>(std::move(body));
    thread->Start();
    return thread;
}

} // namespace

TEST(Threads, WaitForServesTheCallsOfEveryWorker)
{
    int calls = 0; // unguarded: only the main thread may touch it
    const auto count = [&calls](TTestThread &thread) {
        for (int i = 0; i < 1000; ++i)
            thread.Synchronize([&] { calls += IsMainThread() ? 1 : 1000000; });
    };
    const auto a = StartThread(count), b = StartThread(count);
    // While waiting for the first thread the calls of the second are served too, so the order of
    // the two waits does not matter.
    a->WaitFor();
    b->WaitFor();
    EXPECT_EQ(calls, 2000);
}

TEST(Threads, ADialogHoldsUpOnlyTheThreadThatOpenedIt)
{
    QEventLoop loop;
    std::string order;
    // Created here but started from inside the first thread's call, so its own calls arrive while
    // that call is still open.
    const auto second = std::make_shared<TTestThread>([&](TTestThread &thread) {
        thread.Synchronize([&] { order += 'c'; });
        thread.Synchronize([&] { loop.quit(); });
    });
    const auto first = StartThread([&](TTestThread &thread) {
        thread.Synchronize([&] {
            order += 'a';
            second->Start();
            // The inner loop serves the second thread, which adds c before b is reached. Quitting
            // the outer loop meanwhile takes effect only after the inner one has ended.
            QEventLoop inner; // as a dialog does
            QTimer::singleShot(50, &inner, &QEventLoop::quit);
            inner.exec();
            order += 'b';
        });
    });
    loop.exec();
    first->WaitFor();
    second->WaitFor();
    EXPECT_EQ(order, "acb");
}

TEST(Threads, ErrorsCrossThreadsAndEndAtTheTop)
{
    std::string seen;
    const auto thread = StartThread([&](TTestThread &self) {
        try {
            // Thrown on the main thread, caught in the worker that made the call.
            self.Synchronize([] { throw std::runtime_error("on the main thread"); });
        } catch (const std::exception &e) {
            seen = e.what();
        }
        // Leaves the body uncaught; it must end only this thread and be kept as its FatalError.
        throw std::runtime_error("Ошибка потока");
    });
    thread->WaitFor();
    EXPECT_EQ(seen, "on the main thread");
    EXPECT_EQ(thread->FatalError(), QString("Ошибка потока"));
}

TEST(Threads, TerminateWakesASleepingWorker)
{
    int woken = 0;
    const auto thread = StartThread([&](TTestThread &self) {
        do
            woken += self.WaitForWake(1h);
        while (!self.Terminated());
    });
    thread->Terminate();
    thread->WaitFor();
    EXPECT_GE(woken, 1);
    // Never started, so the empty body does no harm; with no wake the wait runs out and gives
    // false.
    EXPECT_FALSE(std::make_shared<TTestThread>(nullptr)->WaitForWake(1ms));
}

TEST(Threads, AnUnownedThreadLivesUntilItsWorkIsDone)
{
    const auto alive = std::make_shared<int>();
    bool finished = false;
    // The returned pointer is dropped at once, so the thread has to keep itself alive.
    StartThread([alive, &finished](TTestThread &self) {
        while (!self.Terminated())
            self.WaitForWake(1h);
        self.Synchronize([&] { finished = true; });
    });
    // One here and one in the body, which therefore still exists.
    EXPECT_EQ(alive.use_count(), 2);
    // Has to end the worker's loop and also serve the call it makes afterwards.
    TThreadBase::FinishAll();
    EXPECT_TRUE(finished);
    EXPECT_EQ(alive.use_count(), 1);
}

TEST(Threads, WaitingInsideTheWorkersOwnCallRaisesOrAbandonsIt)
{
    bool raised = false, abandoned = false;
    std::shared_ptr<TTestThread> thread;
    QEventLoop loop;
    thread = std::make_shared<TTestThread>([&](TTestThread &self) {
        self.Synchronize([&] {
            try {
                // The worker is waiting for this very call, so waiting for the worker would never
                // end; it raises an error instead.
                thread->WaitFor();
            } catch (const std::logic_error &) {
                raised = true;
            }
        });
        RunOnMainThread(
            [&loop, thread] {
                thread->WaitFor(); // ends although this call still runs
                loop.quit();
            },
            [&] { abandoned = true; });
    });
    thread->Start();
    loop.exec();
    EXPECT_TRUE(raised);
    EXPECT_TRUE(abandoned);
    // Released while the loop and the flags that its body refers to still exist.
    thread = nullptr;
}
