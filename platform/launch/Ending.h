#pragma once

#include <map>
#include <mutex>

#include "platform/launch/MessagePipe.h"
#include "platform/queues/Program.h"

namespace launch {

// A program's open transactions, and its half of the exchange by which it is ended. Part of its LauncherClient; for any
// thread.
class Ending : public std::enable_shared_from_this<Ending> {
public:
    Ending(Program& program, std::shared_ptr<MessagePipe> pipe);

    Subscription beginTransaction();
    Subscription beginLastingTransaction();
    int openTransactions() const;
    Subscription onTerminationImminent(Task handler);
    void endWhenIdle();

    // The launcher asks whether the program has been idle for that long. If so it ends with status 0, after the
    // handlers and whatever transactions they begin.
    void mayEnd(Duration idle);
    void announceTermination();  // once
    bool agreed() const;         // from then on nothing new is accepted

private:
    void endTransaction();
    void proceedLocked();

    Engine& engine_;
    const std::shared_ptr<Queue> mainQueue_;
    const std::shared_ptr<MessagePipe> pipe_;

    mutable std::mutex mutex_;
    int transactions_ = 0;
    Instant idleSince_;
    bool wanted_ = false, asking_ = false, agreed_ = false, announced_ = false;
    bool lasting_ = false;  // the launcher waits to hear that the last transaction has ended
    std::map<std::uint64_t, Task> handlers_;
    std::uint64_t lastHandler_ = 0;
};

}  // namespace launch
