#pragma once

#include <deque>
#include <map>

#include "platform/queues/Program.h"

// Does off the main queue what a stranger's bytes cost: one piece at a time, and the addresses take turns, so that
// whoever sends much waits behind his own. Lives on the main queue, as a shared object of the program.
class WorkByAddress : public std::enable_shared_from_this<WorkByAddress> {
public:
    // Answers what is then to be done on the main queue, if anything. The next piece begins only after that, so that a
    // flood does not fill the main queue either.
    using Work = std::function<Task()>;

    void add(const std::string& address, Work work);

private:
    void beginNext();

    const std::shared_ptr<Queue> mainQueue_ = Program::current().mainQueue;
    const std::shared_ptr<Queue> workQueue_ = Program::current().makeQueue("com.velmar.flicket.parsing-queue");
    std::map<std::string, std::deque<Work>> waiting_;  // by address
    std::string lastAddress_;
    bool busy_ = false;
};
