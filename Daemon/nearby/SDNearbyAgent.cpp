#include "Daemon/nearby/SDNearbyAgent.h"

#include "Daemon/nearby/AgentSessions.h"
#include "Daemon/nearby/LeashAlert.h"
#include "Daemon/nearby/OwnAdvertisements.h"
#include "Daemon/nearby/RemoteDiagnostics.h"
#include "Daemon/nearby/SFBLEPipe.h"
#include "Daemon/nearby/Sightings.h"
#include "Daemon/nearby/UnlockLinks.h"
#include "platform/queues/Program.h"
#include "platform/values/Check.h"

struct SDNearbyAgent::Parts {
    Parts(const std::shared_ptr<Queue>& queue, SDNearbyAgent& agent)
        : advertisements(queue),
          sessions(makeAgentSessions(queue, agent.knownDevices, advertisements)),
          unlockLinks(sessions->connections, agent.knownDevices, &agent),
          sightings{queue, agent.knownDevices, agent.proximity_},
          leash(queue, agent.knownDevices),
          diagnostics(queue) {}

    std::string state() const { return advertisements.state() + sightings.scans.state() + sessions->state(); }

    OwnAdvertisements advertisements;
    const std::shared_ptr<nearby::Sessions> sessions;
    UnlockLinks unlockLinks;
    Sightings sightings;
    LeashAlert leash;
    RemoteDiagnostics diagnostics;
};

std::shared_ptr<SDNearbyAgent> SDNearbyAgent::sharedNearbyAgent() { return Program::current().shared<SDNearbyAgent>(); }

SDNearbyAgent::SDNearbyAgent() : knownDevices(Program::current().device) {}

SDNearbyAgent::~SDNearbyAgent() = default;

void SDNearbyAgent::activate(const std::shared_ptr<Queue>& queue) {
    parts_ = std::make_unique<Parts>(queue, *this);
    knownDevices.watch(queue, this, [this] {
        parts_->leash.update();
        tellPipeOfPairings();
    });

    const std::lock_guard lock(mutex_);
    queue_ = queue;
    for (Task& task : std::exchange(waiting_, {})) queue_->async(std::move(task));
}

void SDNearbyAgent::prefsChanged() {
    proximity_.prefsChanged();
    parts().leash.update();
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

Sightings& SDNearbyAgent::sightings() { return parts().sightings; }

void SDNearbyAgent::setAutoUnlockActive(bool active) {
    onQueue([=](Parts& parts) { parts.advertisements.setAutoUnlockActive(active); });
}

void SDNearbyAgent::unlockUpdateAdvertising(std::uint32_t flags, std::uint32_t mask) {
    onQueue([=](Parts& parts) { parts.advertisements.setUnlockFlags(flags, mask); });
}

int SDNearbyAgent::bleProximityRSSIThreshold(std::string_view key) {
    return proximity_.info(key).value_or(SFProximityInfo()).rssi;
}

int SDNearbyAgent::bleProximityRSSIThresholdForType(ProximityType type, const SFDevice& device) {
    constexpr std::pair<ProximityType, std::string_view> keys[] = {
        {ProximityType::pairing, "ppEn"}, {ProximityType::repair, "ppRp"}, {ProximityType::status, "psEn"}};
    for (const auto& [each, key] : keys)
        if (each == type) return bleProximityInfoForType(key, device).value_or(SFProximityInfo()).rssi;
    return 0;
}

std::optional<SFProximityInfo> SDNearbyAgent::bleProximityInfoForType(std::string_view key, const SFDevice& device) {
    return proximity_.info(key, device.model);
}

std::shared_ptr<SFProximityEstimator> SDNearbyAgent::bleProximityEstimatorForActionType(std::uint32_t actionType,
                                                                                        const SFDevice& device) {
    return proximity_.estimatorForAction(actionType, device.model);
}

void SDNearbyAgent::qdnAddCachedQDNIdentifier(std::string qdnIdentifier, const SFDevice& device) {
    knownDevices.addCachedQDNIdentifier(std::move(qdnIdentifier), device.identifier);
}

std::shared_ptr<nearby::Sessions> SDNearbyAgent::sessions() { return parts().sessions; }

void SDNearbyAgent::startUnlockBLEConnectionWithDevice(const SFBLEDevice& device, bool encrypted) {
    onQueue([peer = device.identifier, encrypted](Parts& parts) { parts.unlockLinks.start(peer, encrypted); });
}

void SDNearbyAgent::stopUnlockBLEConnectionWithDevice(const SFBLEDevice& device) {
    onQueue([peer = device.identifier](Parts& parts) { parts.unlockLinks.stop(peer); });
}

void SDNearbyAgent::sendUnlockData(Bytes data, const SFBLEDevice& device, SendCompletion completion) {
    onQueue([data = std::move(data), peer = device.identifier, completion = std::move(completion)](Parts& parts) {
        parts.unlockLinks.send(data, peer, completion);
    });
}

void SDNearbyAgent::sendUnlockDataDirect(Bytes data, const SFBLEDevice& device, SendCompletion completion) {
    parts().unlockLinks.send(std::move(data), device.identifier, std::move(completion));
}

std::shared_ptr<SFBLEPipe> SDNearbyAgent::sharedNearbyPipe() {
    const auto pairedDevice = [weak = weak_from_this()]() -> std::optional<Uuid> {
        const auto agent = weak.lock();
        const auto peer = agent ? agent->knownDevices.activePairedDevice() : std::nullopt;
        return peer ? Uuid::parse(peer->info.bluetoothID) : std::nullopt;
    };
    const Uuid ownIdentifier = ownBluetoothIdentifier();
    const std::lock_guard lock(mutex_);
    if (!pipe_) pipe_ = SFBLEPipe::start(Program::current(), ownIdentifier, pairedDevice);
    return pipe_;
}

void SDNearbyAgent::tellPipeOfPairings() {
    const std::lock_guard lock(mutex_);
    if (pipe_) pipe_->pairingsChanged();
}
