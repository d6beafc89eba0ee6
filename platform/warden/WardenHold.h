#pragma once

#include "platform/queues/Queue.h"
#include "platform/values/Result.h"
#include "platform/warden/Warden.h"

namespace kondu {
class Connection;
}

// One thing that wardend holds for this program, until this object or the program ends. Made on a queue; from then on
// for any thread. Nothing is started before the first hold().
class WardenHold {
public:
    // `lost` comes on the queue, when the time is up or wardend has died.
    WardenHold(std::string_view kind, std::shared_ptr<Queue> queue, Task lost);
    WardenHold(const WardenHold&) = delete;
    ~WardenHold();

    // Takes the hold, also again after a loss, or replaces its details. Waits for the answer.
    Result<void> hold(const Dictionary& details, Duration timeout = forever);

private:
    const std::string kind_;
    const std::shared_ptr<kondu::Connection> connection_;
};
