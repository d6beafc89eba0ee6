#pragma once

#include "platform/bluetooth/Advertisement.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

namespace bluetooth {

// As whom a part of a thing is heard, such as the second of two earbuds. Part 0 is the thing itself.
inline Uuid identifierOfPart(Uuid thing, std::uint8_t part) {
    thing.bytes.back() ^= part;
    return thing;
}

// One advertisement; a program may have several, also of one kind. From start() until stop() or its destruction it is
// on the air whenever the device's Bluetooth is on. Lives on its queue; the handler never runs inside a call.
class Advertiser {
public:
    Advertiser(std::shared_ptr<Queue> queue, Kind kind, Interruption interrupted = {});
    ~Advertiser();

    // In place of what was on the air: new bytes go out at once. The interval is brought within its bounds.
    // Fails only for more than advertisementSizeMax bytes, and then changes nothing.
    Result<void> start(Bytes data, Duration interval = intervalMax);
    void stop();
    bool started() const { return running_ != nullptr; }

    std::uint8_t part = 0;  // of a thing with several senders; counts at start(). A device has only one

private:
    struct Running;

    const std::shared_ptr<Queue> queue_;
    const Kind kind_;
    const Interruption interrupted_;
    std::unique_ptr<Running> running_;
};

}  // namespace bluetooth
