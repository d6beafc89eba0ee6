#pragma once

#include <sys/resource.h>

#include <csignal>

// While it lives, no file of this process can grow beyond a size.
class FullDisk {
public:
    explicit FullDisk(rlim_t fileSizeMax = 0) {
        getrlimit(RLIMIT_FSIZE, &usual_);
        const rlimit full{fileSizeMax, usual_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
    }
    FullDisk(const FullDisk&) = delete;
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &usual_);
        std::signal(SIGXFSZ, usualHandler_);
    }

private:
    void (*const usualHandler_)(int) = std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual_{};
};
