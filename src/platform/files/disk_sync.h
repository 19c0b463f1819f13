#pragma once

#include "platform/thread_watch.h"

// Waits until the disk has what fsync or syncfs writes of an open file. Returns the error's number, or 0.
int SyncToDisk(int handle, int (*sync)(int));

// That can take minutes, for other programs' data too, and nothing ends the system's call. A thread can
// watch its own waits: it hears of them meanwhile, and may raise to leave the call alone.
class TDiskWatch : public TThreadWatch<TDiskWatch> {
    using TThreadWatch::TThreadWatch;
};
