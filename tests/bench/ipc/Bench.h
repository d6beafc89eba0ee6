#pragma once

#include <chrono>
#include <cstdio>

// What both sides of a comparison have in common.
inline constexpr int warmUpCalls = 2000, timedCalls = 30000;
inline constexpr int observerCount = 10, lotSize = 1000, lotCount = 10;
inline constexpr std::size_t payloadSize = 1024;

class Stopwatch {
public:
    void restart() { start_ = std::chrono::steady_clock::now(); }
    void printSecondsForEach(int count) const {
        std::printf("%.12f\n",
                    std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count() / count);
    }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

inline void sayReady() {
    std::puts("ready");
    std::fflush(stdout);
}
