/*
 * Hands progress to the thread's watch; TWorkPart rescales it for the watch before: with 0.5 to 1,
 * 0.5 becomes 0.75.
 */
#include "platform/work_steps.h"

void TellWorkDone(double part)
{
    TWorkWatch::Tell(part);
}

void TellWorkDone(std::int64_t done, std::int64_t count)
{
    TellWorkDone(static_cast<double>(done) / static_cast<double>(count));
}

TWorkPart::TWorkPart(double from, double to)
    : FWatch([from, to, whole = TWorkWatch::Handler()](double done) {
          if (whole)
              whole(from + (to - from) * done);
      })
{
}
