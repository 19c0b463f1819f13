/*
 * Sets glibc's malloc thresholds: 32 MiB for mapping, 256 MiB for trimming.
 */
#include "platform/freed_memory.h"

#include <malloc.h>

void KeepFreedMemory()
{
    constexpr int largestKept = 32 << 20, keptInAll = 256 << 20;
    mallopt(M_MMAP_THRESHOLD, largestKept);
    mallopt(M_TRIM_THRESHOLD, keptInAll);
}
