#pragma once

#include <chrono>
#include <functional>

// Sleeps before work is tried again that somebody else holds up. A thread can watch its own pauses:
// it hears of each after it, and may raise to give the work up.
void PauseBeforeRetry(std::chrono::milliseconds pause);

class TPauseWatch {
public:
    using TOnPause = std::function<void(std::chrono::milliseconds pause)>;

    explicit TPauseWatch(TOnPause onPause);
    ~TPauseWatch();
    TPauseWatch(const TPauseWatch &) = delete;
    TPauseWatch &operator=(const TPauseWatch &) = delete;

private:
    TOnPause FBefore;
};
