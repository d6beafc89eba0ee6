/*
 * Keeps a queue of work for each address, runs one piece at a time on the work queue and takes its
 * result to the main queue, where the next piece is chosen.
 */
#include "Daemon/flicket/receiver/WorkByAddress.h"

void WorkByAddress::add(const std::string& address, Work work) {
    mainQueue_->assertCurrent();
    waiting_[address].push_back(std::move(work));
    beginNext();
}

void WorkByAddress::beginNext() {
    if (busy_ || waiting_.empty()) return;
    busy_ = true;
    // The next address in order after the one served last, wrapping round at the end: "b" follows
    // "a", and after "c" it is "a" again.
    auto next = waiting_.upper_bound(lastAddress_);
    if (next == waiting_.end()) next = waiting_.begin();
    lastAddress_ = next->first;
    const Work work = std::move(next->second.front());
    next->second.pop_front();
    if (next->second.empty()) waiting_.erase(next);

    const auto finish = weakly(this, [](WorkByAddress& self, const Task& rest) {
        if (rest) rest();
        self.busy_ = false;
        self.beginNext();
    });
    workQueue_->async([work, finish, queue = mainQueue_] { queue->async(std::bind(finish, work())); });
}
