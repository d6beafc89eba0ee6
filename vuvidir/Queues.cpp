#include "vuvidir/Queues.h"

#include "platform/queues/Program.h"

namespace {

struct HighPriorityQueue {
    const std::shared_ptr<Queue> queue = Program::current().makeQueue("com.velmar.Vuvidir.highPriority");
};

}  // namespace

std::shared_ptr<Queue> SFMainQueue() { return Program::current().mainQueue; }

std::shared_ptr<Queue> SFHighPriorityQueue() { return Program::current().shared<HighPriorityQueue>()->queue; }
