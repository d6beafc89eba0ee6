#pragma once

#include <mutex>

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "platform/queues/Queue.h"
#include "platform/values/Error.h"

class SFBLEPipe;

// Auto-unlock's frames on the nearby pipe between a phone and its watch. For any queue; owned by the transport.
class SDAutoUnlockPipe : public std::enable_shared_from_this<SDAutoUnlockPipe> {
public:
    using Completion = std::function<void(const Error&)>;

    static constexpr std::uint8_t frameType = 3;

    // `triggered` comes on the pipe's queue, after the acknowledgement was sent.
    SDAutoUnlockPipe(std::shared_ptr<Queue> completionQueue, Task triggered)
        : queue_(std::move(completionQueue)), triggered_(std::move(triggered)) {}

    // Begins to listen, unless it has. That keeps the radio in use, so it is left until there is a paired device.
    std::shared_ptr<SFBLEPipe> enableNearbyPipe();

    void send(const SDAutoUnlockSessionWrapper& wrapper, Duration timeout, Completion completion);

private:
    void handleIncomingPipeData(ByteView data);
    void sendPipeACK();

    const std::shared_ptr<Queue> queue_;
    const Task triggered_;

    std::mutex mutex_;
    bool enabled_ = false;
    std::optional<Date> lastSendDate_;
};
