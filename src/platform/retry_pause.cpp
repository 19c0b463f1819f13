/*
 * Waits until a fixed end time, then reports the pause to TPauseWatch; the main thread serves
 * other threads' calls while it waits.
 */
#include "platform/retry_pause.h"

#include "platform/main_thread.h"

#include <thread>
#include <utility>

void PauseBeforeRetry(std::chrono::milliseconds pause)
{
    const auto end = std::chrono::steady_clock::now() + pause;
    if (IsMainThread()) // whoever holds the work up may need it
        ServeMainThreadUntil([end] { return std::chrono::steady_clock::now() >= end; });
    else
        std::this_thread::sleep_until(end);
    TPauseWatch::Tell(pause);
}
