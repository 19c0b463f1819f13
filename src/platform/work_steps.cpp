#include "platform/work_steps.h"

#include <utility>

namespace {

thread_local TWorkWatch::TOnStep OnStep;

} // namespace

void TellWorkDone(double part)
{
    if (OnStep)
        OnStep(part);
}

TWorkWatch::TWorkWatch(TOnStep onStep) : FBefore(std::exchange(OnStep, std::move(onStep))) {}

TWorkWatch::~TWorkWatch()
{
    OnStep = std::move(FBefore);
}

TWorkPart::TWorkPart(double from, double to)
    : FWatch([from, to, whole = OnStep](double done) {
          if (whole)
              whole(from + (to - from) * done);
      })
{
}
