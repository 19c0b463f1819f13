#pragma once

#include <functional>

// Waits until the disk has what fsync or syncfs writes of an open file. Returns the error's number, or 0.
int SyncToDisk(int handle, int (*sync)(int));

// That can take minutes, for other programs' data too, and nothing ends the system's call. A thread can
// watch its own waits: it hears of them meanwhile, and may raise to leave the call alone.
class TDiskWatch {
public:
    using TOnWait = std::function<void()>;

    explicit TDiskWatch(TOnWait onWait);
    ~TDiskWatch();
    TDiskWatch(const TDiskWatch &) = delete;
    TDiskWatch &operator=(const TDiskWatch &) = delete;

private:
    TOnWait FBefore;
};
