/*
 * Raises the soft limit on open files to the count or the hard limit, whichever is lower; a
 * failure is silent.
 */
#include "platform/files/open_files.h"

#include <algorithm>

#include <sys/resource.h>

void AllowOpenFiles(std::uint64_t count)
{
    rlimit limit{};
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= count)
        return;
    limit.rlim_cur = std::min<rlim_t>(count, limit.rlim_max);
    setrlimit(RLIMIT_NOFILE, &limit);
}
