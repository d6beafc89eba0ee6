#pragma once

#include <malloc.h>

// By itself the allocator gives big buffers back to the system as soon as they are freed, and a program that uses such
// buffers all the time spends most of its time in page faults. Call this first in its main().
inline void keepFreedMemory(int bytesMax) {
    constexpr int ownMappingMin = 1 << 20;
    constexpr int arenasMax = 4;  // each arena keeps up to `bytesMax`, and by itself every thread would get one
    mallopt(M_ARENA_MAX, arenasMax);
    mallopt(M_TRIM_THRESHOLD, bytesMax);
    mallopt(M_MMAP_THRESHOLD, ownMappingMin);
}

// For a program that is to stay small while big buffers pass through its threads: each thread's own arena would keep
// some. Call this first in its main().
inline void shareOneArena() { mallopt(M_ARENA_MAX, 1); }
