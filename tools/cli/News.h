#pragma once

#include <string_view>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"
#include "platform/values/Error.h"

// For the commands that take their time, or go on until somebody ends them. On the main queue.

void printNews(std::string_view news);  // behind the time of day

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
