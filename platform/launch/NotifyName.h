#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

// A name that any program of the device can post and observe, with a 64-bit state and no payload. Posts may merge.
// Any program can write any state, so no decision about rights may rest on one. Made on a queue of its program; from
// then on for any thread.
class NotifyName {
public:
    explicit NotifyName(std::string name);

    std::uint64_t state() const;
    void setState(std::uint64_t value) const;
    std::uint64_t posts() const;  // how many there have been: while it stays, what the name announces has not changed
    void post() const;  // tells the observers, the poster's own too, and starts the programs that wait for the name

    // Every post made after this returns is heard. The subscription may outlive this object.
    Subscription observe(std::shared_ptr<Queue> queue, Task handler) const;

private:
    struct Slot;
    std::shared_ptr<Slot> slot_;
};
