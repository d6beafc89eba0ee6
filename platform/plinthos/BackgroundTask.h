#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Time.h"

// Keeps the program from being ended as idle until the subscription is cancelled, for 30 s at most. Then `expired`
// runs, and the task is over. On the main queue.
Subscription beginBackgroundTask(std::string name, Task expired);
