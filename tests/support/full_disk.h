#pragma once

#include <csignal>

#include <sys/resource.h>

// While it lives, files stop growing at this size, as on a full disk.
class TFullDisk {
public:
    explicit TFullDisk(rlim_t size) : FHandler(std::signal(SIGXFSZ, SIG_IGN))
    {
        getrlimit(RLIMIT_FSIZE, &FLimit);
        const rlimit full = {size, FLimit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
    }
    ~TFullDisk()
    {
        setrlimit(RLIMIT_FSIZE, &FLimit);
        std::signal(SIGXFSZ, FHandler);
    }
    TFullDisk(const TFullDisk &) = delete;
    TFullDisk &operator=(const TFullDisk &) = delete;

private:
    void (*const FHandler)(int);
    rlimit FLimit{};
};
