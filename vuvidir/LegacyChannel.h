#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "vuvidir/SFLocalDaemon.h"

// One browser's or operation's way to the legacy endpoint. Lives on its queue. The daemon's object ends with it.
class LegacyChannel {
public:
    // `lost` comes once, when the daemon has gone; nothing is sent after it. Both handlers may destroy the channel.
    LegacyChannel(std::string_view object, std::shared_ptr<Queue> queue, SFLocalDaemon::Send received, Task lost);
    ~LegacyChannel();

    Error send(std::string_view function, Dictionary arguments = {});  // answers why it could not be sent
    void flush(Task left);  // runs on the queue when all that was sent has left this program, or never will
    void close();           // no handler runs after it

private:
    const std::string_view object_;
    const std::shared_ptr<Queue> queue_;
    std::shared_ptr<kondu::Connection> connection_;
    SFLocalDaemon::Send sendLocally_;
    Lifetime lifetime_;
};
