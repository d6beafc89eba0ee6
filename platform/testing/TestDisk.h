#pragma once

#include "platform/queues/Random.h"
#include "platform/queues/Time.h"
#include "platform/values/Files.h"

// The disk of a test program that links `unkind_testing`, also for the libraries that it uses.
namespace testDisk {

// The system writes all back after this time, synced or not.
inline constexpr Duration writeBackTime = 35s;

bool isAllWrittenBack(Instant now);
void writeAllBack();  // at once; also forgets what an earlier world has left

struct PowerCut {
    Instant now;
    Random& random;
};

// What a power cut would leave of the folder. Of what was neither synced nor written back each file keeps a part that
// the random numbers choose; without them nothing at all that was not synced.
void copySynced(const Path& folder, const Path& copy, PowerCut* cut = nullptr);

// While this object is there no file below the folder can grow, or be read, or be opened.
class Trouble {
public:
    enum Kind { full, unreadable, noDescriptor };

    // It begins after so many bytes more, and is over after so many failures.
    explicit Trouble(const Path& folder, Kind kind = full, std::int64_t bytesBefore = 0,
                     std::int64_t failuresMax = INT32_MAX);
    Trouble(const Trouble&) = delete;
    ~Trouble();

    static bool befalls(std::string_view path, Kind kind, std::int64_t bytes = 1);  // whether such a call fails now

private:
    const std::string folder_;
    const Kind kind_;
    std::int64_t bytesBefore_, failuresLeft_;
};

// What its thread does meanwhile meets no trouble: the test's own changes to a device.
struct Spared {
    Spared() { ++depth; }
    Spared(const Spared&) = delete;
    ~Spared() { --depth; }

    static inline thread_local int depth = 0;
};

}  // namespace testDisk
