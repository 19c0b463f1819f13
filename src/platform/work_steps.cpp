#include "platform/work_steps.h"

void TellWorkDone(double part)
{
    TWorkWatch::Tell(part);
}

TWorkPart::TWorkPart(double from, double to)
    : FWatch([from, to, whole = TWorkWatch::Handler()](double done) {
          if (whole)
              whole(from + (to - from) * done);
      })
{
}
