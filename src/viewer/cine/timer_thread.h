#pragma once

#include "platform/thread_base.h"

#include <cstdint>

// What follows a frame that took so long to paint, counted from when it was due.
struct TKinoStep {
    int Frames; // to go on by: those that the paint overran are left out
    std::chrono::milliseconds Wait;
};
TKinoStep NextKinoStep(std::chrono::milliseconds elapsed, int frameLength);

// Paces a film: while it plays, the thread says on the main thread which frame is due. The
// number of the frame stays the shown one until the next is due.
class TTimerThread : public TThreadBase {
public:
    // Set before the start. The first two run on the main thread; the second one follows the last
    // frame, and stops the film. The third one runs on the thread itself.
    std::function<void(int frame, int frameLength)> OnFramePaint;
    std::function<void()> OnPlayStopped;
    std::function<bool()> OnAutoRepeat;

    void StartPlay() { SetPlaying(true); }
    void StopPlay() { SetPlaying(false); }
    bool GetPlaying() const;
    int GetNumberFrame() const;
    void SetNumberFrame(int value);
    void SetFrameCount(int value);
    static constexpr int MaxFrameLength = 3600 * 1000;
    int GetFrameLength() const; // milliseconds, from 1 up
    void SetFrameLength(double value);
    double GetFrameRate() const { return 1000.0 / GetFrameLength(); } // frames a second
    std::int64_t GetCurrentTime() const;                              // milliseconds since frame 0
    bool ChangeNumberFrame(int delta); // false, and nothing changes, beyond the first and the last one

protected:
    void Execute() override;

private:
    using TClock = std::chrono::steady_clock;

    void SetPlaying(bool value);
    void PlayFrame(TClock::time_point &due);
    bool GoOn(int frames); // false at the end

    mutable std::mutex FCriticalSection;
    bool FPlaying = false;
    int FNumberFrame = 0, FFrameCount = 0, FFrameLength = 100;
};
