#pragma once

#include <map>
#include <mutex>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Time.h"

class Program;

// Wakes the tasks that wait for others when their program has ended. Nobody brings any more what they wait for, and
// the program frees nothing before all its tasks have returned. For any thread.
class ProgramEnd : public std::enable_shared_from_this<ProgramEnd> {
public:
    // To be kept while somebody may wait. `wake` runs at most once, on any thread; at once if the program has ended
    // already.
    static Subscription observe(Program& program, Task wake);

    void tell();  // for Program

private:
    std::mutex mutex_;
    std::map<std::uint64_t, Task> wakes_;
    std::uint64_t lastNumber_ = 0;
};
