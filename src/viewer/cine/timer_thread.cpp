/*
 * Paces a film on its own thread and has the frames painted on the main thread. Execute sleeps
 * while the film is stopped; otherwise PlayFrame paints, works out how late it is, waits, and lets
 * GoOn advance the number. Both threads use the play state, frame number, count and length, so
 * these are read and written under FCriticalSection. The lock is not held during a callback, which
 * may call the locking getters itself.
 */
#include "viewer/cine/timer_thread.h"

#include "platform/rounding.h"

#include <algorithm>
#include <limits>

using std::chrono::milliseconds;

// The length must be at least 1. With 100 ms a frame, 30 ms elapsed gives 1 frame and a wait of 70
// ms, while 250 ms gives 3 frames and 50 ms. Exactly 200 ms gives 2 frames and the least wait, 1
// ms.
TKinoStep NextKinoStep(milliseconds elapsed, int frameLength)
{
    const std::int64_t length = frameLength;
    const std::int64_t frames = std::max<std::int64_t>((elapsed.count() + length - 1) / length, 1);
    const std::int64_t wait = std::max<std::int64_t>(frames * length - elapsed.count(), 1);
    return {static_cast<int>(std::min<std::int64_t>(frames, std::numeric_limits<int>::max())),
            milliseconds(wait)};
}

void TTimerThread::SetPlaying(bool value)
{
    {
        const std::scoped_lock lock(FCriticalSection);
        FPlaying = value;
    }
    // Woken after the lock is released, so the thread does not run straight into it.
    Wake();
}

bool TTimerThread::GetPlaying() const
{
    const std::scoped_lock lock(FCriticalSection);
    return FPlaying;
}

int TTimerThread::GetNumberFrame() const
{
    const std::scoped_lock lock(FCriticalSection);
    return FNumberFrame;
}

void TTimerThread::SetNumberFrame(int value)
{
    const std::scoped_lock lock(FCriticalSection);
    FNumberFrame = value;
}

void TTimerThread::SetFrameCount(int value)
{
    const std::scoped_lock lock(FCriticalSection);
    FFrameCount = value;
}

int TTimerThread::GetFrameLength() const
{
    const std::scoped_lock lock(FCriticalSection);
    return FFrameLength;
}

void TTimerThread::SetFrameLength(double value)
{
    const std::scoped_lock lock(FCriticalSection);
    // Clamped before rounding, so a huge value still fits an int. The result is never 0, by which
    // NextKinoStep and GetFrameRate would divide.
    FFrameLength = RoundTo(std::clamp<double>(value, 1, MaxFrameLength));
}

std::int64_t TTimerThread::GetCurrentTime() const
{
    const std::scoped_lock lock(FCriticalSection);
    // Widened before multiplying: 1000 frames of an hour each make 3.6 billion ms, too many for an
    // int.
    return std::int64_t{FNumberFrame} * FFrameLength;
}

bool TTimerThread::ChangeNumberFrame(int delta)
{
    const std::scoped_lock lock(FCriticalSection);
    if ((delta < 0 && FNumberFrame <= 0) || (delta > 0 && FNumberFrame >= FFrameCount - 1))
        return false;
    // A step past the end stops at the last frame: from frame 8 of 10, a delta of 5 leads to 9 and
    // still returns true.
    FNumberFrame = std::clamp(FNumberFrame + delta, 0, std::max(FFrameCount - 1, 0));
    return true;
}

void TTimerThread::Execute()
{
    TClock::time_point due = TClock::now();
    while (!Terminated()) {
        if (GetPlaying()) {
            PlayFrame(due);
        } else {
            WaitForWake(std::chrono::seconds(10));
            // Time spent stopped must not count as delay, or the film would skip frames on
            // starting again.
            due = TClock::now();
        }
    }
}

void TTimerThread::PlayFrame(TClock::time_point &due)
{
    Synchronize([this] {
        // Asked again on the main thread, since the film may have been stopped before its turn
        // came.
        if (GetPlaying())
            OnFramePaint(GetNumberFrame(), GetFrameLength());
    });
    const int length = GetFrameLength();
    const TKinoStep step =
        NextKinoStep(std::chrono::duration_cast<milliseconds>(TClock::now() - due), length);
    // Advances by whole frame lengths rather than from the present time, so small delays do not
    // add up.
    due += step.Frames * milliseconds(length);
    // An early wake, as after a stop or start, leaves the frame number alone and begins the timing
    // anew.
    if (WaitForWake(step.Wait)) {
        due = TClock::now();
        return;
    }
    if (!GoOn(step.Frames))
        Synchronize([&] {
            if (!GoOn(step.Frames)) // the user may have closed or moved the film meanwhile
                OnPlayStopped();
        });
}

bool TTimerThread::GoOn(int frames)
{
    const bool repeat = OnAutoRepeat && OnAutoRepeat();
    const std::scoped_lock lock(FCriticalSection);
    // A stopped film has not reached its end, so OnPlayStopped must not follow.
    if (!FPlaying)
        return true;
    // From frame 7 of 10, 2 frames lead to 9, but 3 are past the end. Adding first could overflow,
    // as frames can be as large as an int allows.
    if (frames < FFrameCount - FNumberFrame) {
        FNumberFrame += frames;
        return true;
    }
    if (repeat)
        FNumberFrame = 0;
    return repeat;
}
