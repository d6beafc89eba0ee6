#pragma once

#include "platform/queues/Queue.h"

// The running program's main queue itself.
std::shared_ptr<Queue> SFMainQueue();
// One serial queue for each program, which does not wait for the main one.
std::shared_ptr<Queue> SFHighPriorityQueue();
