#pragma once

#include <string_view>

#include "platform/queues/Lifetime.h"

// For the commands that tell what comes and goes. On the main queue.

void printNews(std::string_view news);  // behind the time of day
Subscription endWellOnInterrupt();      // Ctrl-C ends the program with status 0
