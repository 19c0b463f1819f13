#pragma once

#include <atomic>

#include <sys/syscall.h>
#include <unistd.h>

// While it lives, the disk is busy with what others write, and nothing gets there.
class TStuckDisk {
public:
    TStuckDisk() { Busy = true; }
    ~TStuckDisk()
    {
        Busy = false;
        Busy.notify_all();
    }
    TStuckDisk(const TStuckDisk &) = delete;
    TStuckDisk &operator=(const TStuckDisk &) = delete;

    inline static std::atomic<bool> Busy = false;
};

// In the place of the system's own, for the whole test program.
extern "C" [[gnu::used]] inline int fsync(int file)
{
    TStuckDisk::Busy.wait(true);
    return static_cast<int>(syscall(SYS_fsync, file));
}

extern "C" [[gnu::used]] inline int syncfs(int file) noexcept
{
    TStuckDisk::Busy.wait(true);
    return static_cast<int>(syscall(SYS_syncfs, file));
}
