#pragma once

#include <string_view>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/Timer.h"
#include "platform/values/Result.h"
#include "tools/cli/Terminal.h"

// For the commands that take their time, or go on until somebody ends them. On the main queue.

void printNews(std::string_view news);  // behind the time of day

// Tells a terminal for whom a command waits. A script need not know, and may keep both outputs in one file.
void printWaiting(std::string_view whom);

// Blocks until there is an answer, with printWaiting() after silenceMax. In the end an error that names who owes it.
Result<void> awaitAnswer(const Semaphore& answered, std::string_view whom, Duration limit = daemonLimit);

// A connection's own failure becomes one that names the daemon; all other errors stay.
Error namingDaemon(const Error& error, std::string_view daemon);

// `device stop` ends all programs of the device with SIGTERM. No error: whoever has sent that, it is not stopping.
Error deviceStopError();
Subscription sayWhenDeviceStops();

// For `list --once`: prints what is there after three seconds, and ends the program with status 0.
class OneLook {
public:
    using Lines = std::vector<std::string>;

    OneLook(std::function<Lines()> lines, std::string_view textForNone);

private:
    Timer end_;
};

Subscription endWellOnInterrupt();  // Ctrl-C ends the program with status 0. Also says when the device stops
