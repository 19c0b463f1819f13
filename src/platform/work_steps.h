#pragma once

#include "platform/thread_watch.h"

#include <cstdint>

// Long work says how far it has come, from 0 to 1. Nobody hears it but the thread's own watch, which
// may raise to give the work up.
void TellWorkDone(double part);
void TellWorkDone(std::int64_t done, std::int64_t count); // pieces

class TWorkWatch : public TThreadWatch<TWorkWatch, double> {
    using TThreadWatch::TThreadWatch;
};

// While it lives, what is told is a part of larger work.
class TWorkPart {
public:
    TWorkPart(double from, double to);

private:
    const TWorkWatch FWatch;
};
