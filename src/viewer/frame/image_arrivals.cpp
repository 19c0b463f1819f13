/*
 * Queues images under a lock and hands them to the callbacks in timed batches. Add wakes an idle
 * queue by posting a timer start to this object's thread; HandOver then rearms the timer until it
 * finds the queue empty.
 */
#include "viewer/frame/image_arrivals.h"

#include "foundation/application.h"

#include <QElapsedTimer>

namespace {

constexpr int BatchEvery = 50, LongestBatch = 30; // milliseconds

} // namespace

TImageArrivals::TImageArrivals()
{
    FTimer.setSingleShot(true);
    ConnectHandler(&FTimer, &QTimer::timeout, this, &TImageArrivals::HandOver);
}

void TImageArrivals::Add(const IIsobr &image)
{
    const std::scoped_lock lock(FLock);
    FImages.push_back(image);
    // FAwaited stays true while batches run, so a start is posted once per idle spell. It is
    // posted because a QTimer must be started in its own thread.
    if (!std::exchange(FAwaited, true))
        QMetaObject::invokeMethod(
            this, [this] { FTimer.start(0); }, Qt::QueuedConnection);
}

void TImageArrivals::Forget()
{
    const std::scoped_lock lock(FLock);
    FImages.clear();
}

int TImageArrivals::Count() const
{
    const std::scoped_lock lock(FLock);
    return static_cast<int>(FImages.size());
}

IIsobr TImageArrivals::TakeNext()
{
    const std::scoped_lock lock(FLock);
    if (FImages.empty())
        return nullptr;
    const IIsobr image = std::move(FImages.front());
    FImages.pop_front();
    return image;
}

void TImageArrivals::HandOver()
{
    {
        const std::scoped_lock lock(FLock);
        FAwaited = !FImages.empty();
        if (!FAwaited)
            return;
    }
    FTimer.start(BatchEvery); // also for those that are still to come
    QElapsedTimer clock;
    clock.start();
    int count = 0;
    // The time is checked before an image is taken, so none is taken and then dropped.
    for (IIsobr image; !clock.hasExpired(LongestBatch) && (image = TakeNext()); ++count)
        try {
            OnArrive(image);
        } catch (...) {
            ReportCurrentException();
        }
    OnBatch(count);
}
