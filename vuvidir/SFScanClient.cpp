#include "vuvidir/SFScanClient.h"

#include "platform/queues/Engine.h"
#include "platform/values/Check.h"
#include "vuvidir/nearby/SFProximityEstimator.h"

template <class T>
void SFScanClient::change(T SFScanSettings::*setting, T value) {
    if (std::exchange(settings_.*setting, value) == value || invalidated()) return;
    if (state_ == State::activating || state_ == State::active)
        line().remote<SFDiscoveryRequests>()->scanUpdate(settings_);
}

void SFScanClient::setDeviceFilter(const std::optional<std::set<Uuid>>& identifiers) {
    std::optional<std::vector<Uuid>> list;
    if (identifiers) list.emplace(identifiers->begin(), identifiers->end());
    change(&SFScanSettings::deviceFilter, std::move(list));
}

void SFScanClient::setScanRate(std::uint32_t rate) { change(&SFScanSettings::scanRate, rate); }

void SFScanClient::setRssiThreshold(int threshold) { change(&SFScanSettings::rssiThreshold, threshold); }

void SFScanClient::setOverrideScreenOff(bool overrides) { change(&SFScanSettings::overrideScreenOff, overrides); }

void SFScanClient::activateWithCompletion(Completion completion) {
    if (invalidated()) return;
    CHECK(state_ == State::idle);
    state_ = State::activating;
    completion_ = std::move(completion);
    activated_ = dispatchQueue->engine.now();
    settings_.changeFlags = changeFlags;
    settings_.purpose = purpose;
    choose(settings_);
    ask();
}

void SFScanClient::ask() {
    line().remote<SFDiscoveryRequests>()->scanActivate(settings_, line().exported<SFSightingListener>(*this),
                                                       guard([this](const Error& error) { answered(error); }));
}

void SFScanClient::answered(const Error& error) {
    // After an interruption the next daemon is asked.
    if (state_ != State::activating || kondu::isFailure(error, kondu::Failure::interrupted)) return;
    state_ = error ? State::failed : State::active;
    if (!error && timeout > Duration::zero()) {
        timeoutTimer_.emplace(dispatchQueue, guard([this] { tell(timeoutHandler); }));
        timeoutTimer_->armAt(::later(activated_, timeout));
    }
    tell(std::exchange(completion_, nullptr), error);
}

void SFScanClient::carryOver(SFDevice& device) {
    const auto [known, isNew] = devices_.try_emplace(device.identifier);
    SFBLEDevice& before = known->second.bleDevice;
    if (isNew) {
        before.foundTicks = dispatchQueue->engine.now();
        before.setSetupProximityEstimator(nullptr);
    }
    device.bleDevice.foundTicks = before.foundTicks;
    device.bleDevice.estimatorSlot = before.estimatorSlot;
    if (const auto estimator = before.setupProximityEstimator()) estimator->updateWithSFBLEDevice(device.bleDevice);
    known->second = device;
}

void SFScanClient::deviceFound(SFDevice device) {
    carryOver(device);
    reportFound(device);
}

void SFScanClient::deviceChanged(SFDevice device, std::uint32_t changes) {
    carryOver(device);
    reportChanged(device, changes);
}

void SFScanClient::deviceLost(SFDevice device) {
    carryOver(device);
    devices_.erase(device.identifier);
    reportLost(device);
}

void SFScanClient::interrupted() {
    if (state_ == State::failed) return;
    for (const auto& [identifier, device] : std::exchange(devices_, {}))
        if (!reportLost(device)) return;
    ask();
}
