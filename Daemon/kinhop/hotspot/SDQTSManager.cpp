#include "Daemon/kinhop/hotspot/SDQTSManager.h"

#include "platform/settings/DynamicStore.h"
#include "platform/wifi/RadioClient.h"
#include "vuvidir/Logs.h"

SDQTSManager::SDQTSManager(std::shared_ptr<Queue> queue, Task qtsStateChanged)
    : queue_(std::move(queue)),
      qtsStateChanged_(std::move(qtsStateChanged)),
      storeChanges_(DynamicStore().watch({std::string(kTetherlineKey)}, queue_, [this] { handleQTSStateChanged(); })) {}

// What the store lacks stays as it is cached.
SDQTSManager::State SDQTSManager::readQTSState() const {
    State now = state_;
    if (const auto published = DynamicStore().copy(kTetherlineKey).to<Dictionary>()) {
        now.state = published->get("State", 0);
        now.reason = published->get("Reason", 0);
        if (const auto* hosts = published->find<Dictionary>("Hosts"))
            now.connectedHosts = hosts->get("Current", std::int64_t{0});
    }
    tethering_log.notice("Connected Hosts = %d", now.connectedHosts);
    return now;
}

const SDQTSManager::State& SDQTSManager::cached() {
    queue_->assertCurrent();
    if (std::exchange(needStateUpdate_, false)) state_ = readQTSState();
    return state_;
}

SDQTSManager::State SDQTSManager::getState() {
    const State& now = cached();
    tethering_log.notice("state = %d, reason = %d", now.state, now.reason);
    return now;
}

bool SDQTSManager::hostIsOnlyUSBEthernet() {
    if (connectedHosts() != 1) return false;
    const Dictionary published = DynamicStore().copy(kTetherlineKey).to<Dictionary>().value_or(Dictionary());
    return published.get("Hosts", Dictionary()).get("Type", Dictionary()).get("USB-Ethernet", 0) == 1;
}

void SDQTSManager::setState(std::int32_t state) {
    if (VARNEKSetGlobalServiceState(state)) tethering_log.notice("Setting state = %d", state);
    handleQTSStateChanged();
}

void SDQTSManager::handleQTSStateChanged() {
    queue_->assertCurrent();
    needStateUpdate_ = false;
    const State now = readQTSState();
    if (std::exchange(state_, now) == now) return tethering_log.notice("No state change not notifying");
    queue_->async(lifetime_.guard(qtsStateChanged_));
    tethering_log.notice("Update QTS state = %d for reason = %d", now.state, now.reason);
}
