#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

// Rounded up, so that no wait ends early; 0 when the time is over.
inline int MillisecondsUntil(std::chrono::steady_clock::time_point deadline)
{
    using namespace std::chrono;
    return static_cast<int>(
        std::max<std::int64_t>(ceil<milliseconds>(deadline - steady_clock::now()).count(), 0));
}
