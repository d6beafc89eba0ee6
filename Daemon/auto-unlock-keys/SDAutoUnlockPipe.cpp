#include "Daemon/auto-unlock-keys/SDAutoUnlockPipe.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/nearby/SFBLEPipe.h"
#include "platform/queues/Device.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Logs.h"

std::shared_ptr<SFBLEPipe> SDAutoUnlockPipe::enableNearbyPipe() {
    const std::shared_ptr<SFBLEPipe> pipe = SDNearbyAgent::sharedNearbyAgent()->sharedNearbyPipe();
    if (const std::lock_guard lock(mutex_); std::exchange(enabled_, true)) return pipe;
    auto_unlock_log.notice("Adding handler for pipe %{public}@", SFBLEPipe::identifier);
    pipe->addFrameHandlerForType(frameType, weakly(this, [](SDAutoUnlockPipe& self, std::uint8_t, const Bytes& data) {
                                     self.handleIncomingPipeData(data);
                                 }));
    return pipe;
}

void SDAutoUnlockPipe::send(const SDAutoUnlockSessionWrapper& wrapper, Duration timeout, Completion completion) {
    constexpr std::int64_t timedOutCode = 103;
    const Uuid messageID = Device::current().random.uuid();
    auto_unlock_log.notice("Sending pipe message (id: %{public}@)", messageID);
    {
        const std::lock_guard lock(mutex_);
        lastSendDate_ = queue_->engine.wallTime();
    }

    // The report and the time-out both come on the queue, and the first takes the completion.
    const auto outstanding = std::make_shared<Completion>(std::move(completion));
    const Queue::Delayed timer = queue_->after(timeout, [outstanding, messageID] {
        auto_unlock_log.notice("Pipe message timed out: (id: %{public}@)", messageID);
        if (const auto done = std::exchange(*outstanding, nullptr))
            done({std::string(SFAutoUnlockErrorDomain), timedOutCode});
    });
    enableNearbyPipe()->sendFrameType(frameType, wrapper.data(),
                                      [queue = queue_, outstanding, timer](const Error& error) {
                                          queue->async([outstanding, timer, error] {
                                              Queue::current()->cancel(timer);
                                              if (const auto done = std::exchange(*outstanding, nullptr)) done(error);
                                          });
                                      });
}

void SDAutoUnlockPipe::handleIncomingPipeData(ByteView data) {
    const std::uint32_t type = proto::decodeOrEmpty<SDAutoUnlockSessionWrapper>(data).messageType;
    if (type == SDAutoUnlockMessageTypeProxyTrigger) {
        auto_unlock_log.notice("Received trigger message over nearby pipe");
        sendPipeACK();
        triggered_();
    } else if (type == SDAutoUnlockMessageTypePipeACK) {
        const Date now = queue_->engine.wallTime();
        std::unique_lock lock(mutex_);
        const Date sent = std::exchange(lastSendDate_, std::nullopt).value_or(now);
        lock.unlock();
        auto_unlock_log.notice("Received ACK (time: %0.2f)", now.secondsSince(sent));
    }
}

void SDAutoUnlockPipe::sendPipeACK() {
    enableNearbyPipe()->sendFrameType(frameType, envelope::pipeAcknowledgement().data(), [](const Error& error) {
        if (error) auto_unlock_log.error("Failed to send pipe ACK %@", error);
    });
}
