#include "Daemon/nearby/SDNearbyAgent.h"

#include "Daemon/nearby/OwnAdvertisements.h"
#include "platform/queues/Program.h"
#include "platform/values/Check.h"

struct SDNearbyAgent::Parts {
    Parts(const std::shared_ptr<Queue>& queue, KnownDevices&) : advertisements(queue) {}

    void knownDevicesChanged() {}
    std::string state() const { return advertisements.state(); }

    OwnAdvertisements advertisements;
};

std::shared_ptr<SDNearbyAgent> SDNearbyAgent::sharedNearbyAgent() { return Program::current().shared<SDNearbyAgent>(); }

SDNearbyAgent::SDNearbyAgent() : knownDevices(Program::current().device) {}

SDNearbyAgent::~SDNearbyAgent() = default;

void SDNearbyAgent::activate(const std::shared_ptr<Queue>& queue) {
    parts_ = std::make_unique<Parts>(queue, knownDevices);
    knownDevices.watch(queue, this, [this] { parts_->knownDevicesChanged(); });

    const std::lock_guard lock(mutex_);
    queue_ = queue;
    for (Task& task : std::exchange(waiting_, {})) queue_->async(std::move(task));
}

void SDNearbyAgent::invalidate() {
    knownDevices.stopWatching();
    parts_.reset();
}

void SDNearbyAgent::onQueue(std::function<void(Parts&)> task) {
    Task run = weakly(this, [task = std::move(task)](SDNearbyAgent& self) {
        if (self.parts_) task(*self.parts_);
    });
    const std::lock_guard lock(mutex_);
    if (queue_)
        queue_->async(std::move(run));
    else
        waiting_.push_back(std::move(run));
}

SDNearbyAgent::Parts& SDNearbyAgent::parts() {
    CHECK(parts_);
    queue_->assertCurrent();
    return *parts_;
}

std::string SDNearbyAgent::state(StateLevel) { return "SDNearbyAgent\n" + parts().state(); }

OwnAdvertisements& SDNearbyAgent::advertisements() { return parts().advertisements; }

void SDNearbyAgent::setAutoUnlockActive(bool active) {
    onQueue([=](Parts& parts) { parts.advertisements.setAutoUnlockActive(active); });
}

void SDNearbyAgent::unlockUpdateAdvertising(std::uint32_t flags, std::uint32_t mask) {
    onQueue([=](Parts& parts) { parts.advertisements.setUnlockFlags(flags, mask); });
}

void SDNearbyAgent::qdnAddCachedQDNIdentifier(std::string qdnIdentifier, const SFDevice& device) {
    knownDevices.addCachedQDNIdentifier(std::move(qdnIdentifier), device.identifier);
}
