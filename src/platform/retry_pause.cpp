#include "platform/retry_pause.h"

#include <thread>
#include <utility>

void PauseBeforeRetry(std::chrono::milliseconds pause)
{
    std::this_thread::sleep_for(pause);
    TPauseWatch::Tell(pause);
}
