#pragma once

#include <chrono>
#include <cstdint>

// Milliseconds of a clock that never goes back; starts anew after 49.7 days.
inline std::uint32_t TickCount()
{
    using namespace std::chrono;
    return static_cast<std::uint32_t>(
        duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

// Have at least interval milliseconds passed since lastTicks? When the counter
// started anew meanwhile, the wait starts anew too.
inline bool TicksElapsed(std::uint32_t &lastTicks, std::uint32_t interval)
{
    const std::uint32_t now = TickCount();
    if (now >= lastTicks)
        return now - lastTicks >= interval;
    lastTicks = now;
    return false;
}
