#include "platform/retry_pause.h"

#include <thread>
#include <utility>

namespace {

thread_local TPauseWatch::TOnPause OnPause;

} // namespace

void PauseBeforeRetry(std::chrono::milliseconds pause)
{
    std::this_thread::sleep_for(pause);
    if (OnPause)
        OnPause(pause);
}

TPauseWatch::TPauseWatch(TOnPause onPause) : FBefore(std::exchange(OnPause, std::move(onPause))) {}

TPauseWatch::~TPauseWatch()
{
    OnPause = std::move(FBefore);
}
