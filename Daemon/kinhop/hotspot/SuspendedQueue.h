#pragma once

#include "platform/queues/Program.h"

namespace hotspot {

// For an object that is made off its queue, and whose members report there at once: it resumes the queue when it is
// whole.
inline std::shared_ptr<Queue> suspendedQueue(std::string label) {
    const auto queue = Program::current().makeQueue(std::move(label));
    queue->suspend();
    return queue;
}

}  // namespace hotspot
