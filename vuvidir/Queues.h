#pragma once

#include "platform/queues/Queue.h"

std::shared_ptr<Queue> SFMainQueue();  // the running program's main queue itself
std::shared_ptr<Queue>
SFHighPriorityQueue();  // one serial queue for each program, which does not wait for the main one
