/*
 * Takes the time slept from the program if a test published one, as zero under a settable wall
 * clock, else from the system's clocks.
 */
#include "platform/queues/TimeAsleep.h"

#include <ctime>

#include "platform/queues/Program.h"
#include "platform/queues/SettableWallClock.h"

Duration timeAsleep() {
    const Program& program = Program::current();
    if (const auto ofTest = program.find<TimeAsleep>()) return ofTest->value;
    if (dynamic_cast<const SettableWallClock*>(&program.engine)) return {};
    const auto read = [](clockid_t clock) {
        timespec time{};
        clock_gettime(clock, &time);
        return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
    };
    // On Linux the first clock counts sleep and the second does not.
    return read(CLOCK_BOOTTIME) - read(CLOCK_MONOTONIC);
}
