/*
 * Keeps one advertisement as a standing order, which exists from start() until stop() or
 * destruction.
 */
#include "platform/bluetooth/Advertiser.h"

#include "platform/bluetooth/StandingOrder.h"

namespace bluetooth {

struct Advertiser::Running : StandingOrder<ether::air::Advertise> {
    using StandingOrder::StandingOrder;
};

Advertiser::Advertiser(std::shared_ptr<Queue> queue, Kind kind, Interruption interrupted)
    : queue_(std::move(queue)), kind_(kind), interrupted_(std::move(interrupted)) {}

Advertiser::~Advertiser() = default;

Result<void> Advertiser::start(Bytes data, Duration interval) {
    queue_->assertCurrent();
    // Tested before anything is touched, so a refused call leaves the running advertisement as it
    // was.
    if (data.size() > advertisementSizeMax) return posixError(posix::messageTooLong);
    if (!running_) running_ = std::make_unique<Running>(queue_, interrupted_);
    // A repeated start() states the new order on the same Running. A changed part has no effect
    // until then.
    running_->state({kind_, std::move(data), toSeconds(interval), part});
    return {};
}

void Advertiser::stop() {
    queue_->assertCurrent();
    running_.reset();
}

}  // namespace bluetooth
