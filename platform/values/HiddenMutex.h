#pragma once

#include <mutex>

// Every task passes the engine's mutex and the log's, and so would the thread sanitizer take nearly all tasks to run
// one after the other, and see no race between them. Under it a HiddenMutex orders nothing, and what it guards is not
// checked. What one thread gives another through it is marked with giveThrough and takeThrough, at the same address.
#if defined(__has_feature)
#if __has_feature(thread_sanitizer)
#define HIDES_MUTEXES
#endif
#endif

#ifdef HIDES_MUTEXES

extern "C" {
void AnnotateIgnoreSyncBegin(const char* file, int line);
void AnnotateIgnoreSyncEnd(const char* file, int line);
void AnnotateIgnoreReadsBegin(const char* file, int line);
void AnnotateIgnoreReadsEnd(const char* file, int line);
void AnnotateIgnoreWritesBegin(const char* file, int line);
void AnnotateIgnoreWritesEnd(const char* file, int line);
void AnnotateHappensBefore(const char* file, int line, const volatile void* address);
void AnnotateHappensAfter(const char* file, int line, const volatile void* address);
}

class HiddenMutex {
public:
    void lock() {
        AnnotateIgnoreSyncBegin(__FILE__, __LINE__);
        mutex_.lock();
        AnnotateIgnoreSyncEnd(__FILE__, __LINE__);
        AnnotateIgnoreReadsBegin(__FILE__, __LINE__);
        AnnotateIgnoreWritesBegin(__FILE__, __LINE__);
    }
    void unlock() {
        AnnotateIgnoreWritesEnd(__FILE__, __LINE__);
        AnnotateIgnoreReadsEnd(__FILE__, __LINE__);
        AnnotateIgnoreSyncBegin(__FILE__, __LINE__);
        mutex_.unlock();
        AnnotateIgnoreSyncEnd(__FILE__, __LINE__);
    }

private:
    std::mutex mutex_;
};

inline void giveThrough(const void* address) { AnnotateHappensBefore(__FILE__, __LINE__, address); }
inline void takeThrough(const void* address) { AnnotateHappensAfter(__FILE__, __LINE__, address); }

#else

using HiddenMutex = std::mutex;
inline void giveThrough(const void*) {}
inline void takeThrough(const void*) {}

#endif
