#pragma once

#include "platform/thread_watch.h"

#include <chrono>

// Sleeps before work is tried again that somebody else holds up. A thread can watch its own pauses:
// it hears of each after it, and may raise to give the work up.
void PauseBeforeRetry(std::chrono::milliseconds pause);

class TPauseWatch : public TThreadWatch<TPauseWatch, std::chrono::milliseconds> {
    using TThreadWatch::TThreadWatch;
};
