/*
 * Runs a sync call that may block for long on a detached thread, while the caller tells its
 * TDiskWatch every 15 ms that it still waits; without a handler the call runs directly.
 */
#include "platform/files/disk_sync.h"

#include <cerrno>
#include <chrono>
#include <future>
#include <thread>
#include <utility>

#include <fcntl.h>
#include <unistd.h>

namespace {

constexpr std::chrono::milliseconds HeardEvery{15};

} // namespace

int SyncToDisk(int handle, int (*sync)(int))
{
    if (!TDiskWatch::Handler())
        return sync(handle) == 0 ? 0 : errno;
    const int own = fcntl(handle, F_DUPFD_CLOEXEC, 0); // stays open when nobody waits any more
    if (own < 0)
        return errno;
    // The task owns copies of all it uses and closes its own handle, so it can finish after Tell
    // has raised and the caller has left. The error is read before close can change errno.
    std::packaged_task<int()> call([own, sync] {
        const int error = sync(own) == 0 ? 0 : errno;
        close(own);
        return error;
    });
    std::future<int> result = call.get_future();
    std::thread(std::move(call)).detach();
    while (result.wait_for(HeardEvery) != std::future_status::ready)
        TDiskWatch::Tell();
    return result.get();
}
