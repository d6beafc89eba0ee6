#include "Daemon/kinhop/SDMediaKinhopAgent.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/settings/Defaults.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr Log media_log{"SDMediaKinhopAgent"};

const char* lowerYesOrNo(bool flag) { return flag ? "yes" : "no"; }

bool _deviceCanTrigger(const SFDevice& device) {
    constexpr std::uint32_t speakerClassCode = 4;
    const bool isPaired = device.systemPairState >= SFDevice::pairStatePaired || device.paired;
    const bool isSpeaker =
        device.deviceClassCode == speakerClassCode || lowerAscii(device.model).find("sonvale") != std::string::npos;
    return isPaired && device.bleDevice.insideBubble && isSpeaker;
}

}  // namespace

void SDMediaKinhopAgent::activate() {
    dispatchQueue->async(lifetime_.guard([this] {
        media_log.info("Activate\n");
        prefsChanged();
    }));
}

void SDMediaKinhopAgent::invalidate() {
    dispatchQueue->async(lifetime_.guard([this] { _invalidate(); }));
}

void SDMediaKinhopAgent::setPreventNotifications(bool prevents) {
    dispatchQueue->async(lifetime_.guard([this, prevents] {
        media_log.notice("Prevent notifications: %{public}s -> %{public}s\n", lowerYesOrNo(preventNotifications_),
                         lowerYesOrNo(prevents));
        preventNotifications_ = prevents;
    }));
}

void SDMediaKinhopAgent::prefsChanged() {
    const bool enabled = Prefs_GetInt64(sharingPreferencesDomain, "mhEnabled").value_or(0) != 0;
    if (std::exchange(prefEnabled_, enabled) != enabled)
        media_log.info("Pref enabled: %{public}s -> %{public}s\n", lowerYesOrNo(!enabled), lowerYesOrNo(enabled));
    _update();
}

std::string SDMediaKinhopAgent::description() const {
    return formatText(
        "-- SDMediaKinhopAgent --\nEnabled: %s\nCompanion Link: %@\nDevice Discovery: %@, %ld devices, %ld triggered\n",
        lowerYesOrNo(prefEnabled_), clinkClient_ ? clinkClient_->description() : "off",
        deviceDiscovery_ ? deviceDiscovery_->purpose : "off", devices_.size(), triggeredDevices_.size());
}

void SDMediaKinhopAgent::_update() {
    dispatchQueue->assertCurrent();
    if (!prefEnabled_) {
        _invalidate();
        return media_log.error("### Failed to update: %@", SFStatusError(kSFStatusUnsupported));
    }
    _commonEnsureStarted();
    _clinkEnsureStarted();
    systemMonitor_->screenOn() ? _discoveryEnsureStarted() : _discoveryEnsureStopped();
}

void SDMediaKinhopAgent::_invalidate() {
    media_log.info("Invalidate\n");
    _commonEnsureStopped();
    _clinkEnsureStopped();
    _discoveryEnsureStopped();
}

void SDMediaKinhopAgent::_commonEnsureStarted() {
    if (!statusMonitor_) {
        media_log.info("Status monitor start\n");
        statusMonitor_ = SDStatusMonitor::sharedMonitor();
    }
    if (systemMonitor_) return;
    media_log.info("System monitor start\n");
    systemMonitor_ = std::make_unique<BrambleSystemMonitor>(dispatchQueue);
    systemMonitor_->screenOnChangedHandler = [this] {
        media_log.info("Screen state changed to %{public}s\n", systemMonitor_->screenOn() ? "on" : "off");
        _update();
    };
    systemMonitor_->activateWithCompletion([this] {
        media_log.info("System monitor activated\n");
        _update();
    });
}

void SDMediaKinhopAgent::_commonEnsureStopped() {
    if (std::exchange(statusMonitor_, nullptr)) media_log.info("Status monitor stop\n");
    if (std::exchange(systemMonitor_, nullptr)) media_log.info("System monitor stop\n");
}

void SDMediaKinhopAgent::_clinkEnsureStarted() {
    if (clinkClient_) return;
    media_log.info("CLink start\n");
    clinkClient_ = std::make_unique<AffinorLinkClient>(dispatchQueue);
    clinkClient_->controlFlags |= 0x4;
    clinkClient_->setInterruptionHandler([this] { _clinkEnsureStopped(); });
    const auto deviceChanged = [this](const AffinorDevice&) { _update(); };
    clinkClient_->setDeviceFoundHandler(deviceChanged);
    clinkClient_->setDeviceLostHandler(deviceChanged);
    clinkClient_->setDeviceChangedHandler(deviceChanged);
    clinkClient_->activateWithCompletion([this](const Error& error) {
        error ? media_log.error("### CLink activate failed: %@\n", error) : media_log.info("CLink activated\n");
        _update();
    });
}

void SDMediaKinhopAgent::_clinkEnsureStopped() {
    if (std::exchange(clinkClient_, nullptr)) media_log.info("CLink stop\n");
}

void SDMediaKinhopAgent::_discoveryEnsureStarted() {
    if (deviceDiscovery_) return;
    media_log.info("Discovery start\n");
    SFDeviceDiscovery& discovery = *(deviceDiscovery_ = std::make_unique<SFDeviceDiscovery>());
    discovery.changeFlags = 13;
    discovery.discoveryFlags = SFDiscoveryNearbyInfo;
    discovery.dispatchQueue = dispatchQueue;
    discovery.fastScanMode = 2;
    discovery.purpose = "MediaKinhop";
    discovery.setRssiThreshold(-60);
    discovery.setScanRate(2);
    discovery.deviceFoundHandler = [this](const SFDevice& device) { _deviceFound(device); };
    discovery.deviceLostHandler = [this](const SFDevice& device) { _deviceLost(device); };
    discovery.deviceChangedHandler = [this](const SFDevice& device, std::uint32_t) { _deviceChanged(device); };
    discovery.activateWithCompletion([this](const Error& error) {
        error ? media_log.error("### Discovery activate failed: %@\n", error) : media_log.info("Discovery activated\n");
        _update();
    });
}

void SDMediaKinhopAgent::_discoveryEnsureStopped() {
    if (std::exchange(deviceDiscovery_, nullptr)) media_log.info("Discovery stop\n");
    devices_.clear();
    triggeredDevices_.clear();
}

void SDMediaKinhopAgent::_deviceFound(const SFDevice& device) {
    logPrint(media_log, logLevel::verbose, "Found device: %@\n", device);
    devices_[device.identifier] = device;
    _update();
    _deviceChanged(device);
}

void SDMediaKinhopAgent::_deviceLost(const SFDevice& device) {
    logPrint(media_log, logLevel::verbose, "Lost device: %@\n", device);
    devices_.erase(device.identifier);
    _deviceUntrigger(device);
    _update();
}

void SDMediaKinhopAgent::_deviceChanged(const SFDevice& device) {
    if (!deviceDiscovery_) return;
    if (!_deviceCanTrigger(device)) return _deviceUntrigger(device);
    if (const auto triggered = triggeredDevices_.find(device.identifier); triggered != triggeredDevices_.end())
        triggered->second = device;
    else
        _deviceTriggerIfNeeded(device);
}

void SDMediaKinhopAgent::_deviceTriggerIfNeeded(const SFDevice& device) {
    const AffinorDevice* linked = _clinkDeviceForSFDevice(device);
    if (!linked) return media_log.error("### No clink device for %@\n", device);
    media_log.info("SFDevice %@ maps to %@\n", device.identifier, *linked);
    media_log.info("Triggering %@", device);
    triggeredDevices_[device.identifier] = device;
    media_log.error("### Triggering not supported on current platform\n");
}

void SDMediaKinhopAgent::_deviceUntrigger(const SFDevice& device) {
    if (triggeredDevices_.erase(device.identifier)) media_log.info("Untriggering %@\n", device);
}

const AffinorDevice* SDMediaKinhopAgent::_clinkDeviceForSFDevice(const SFDevice& device) const {
    if (!clinkClient_) return nullptr;
    for (const AffinorDevice& linked : clinkClient_->activeDevices())
        if ((!device.qdnIdentifier.empty() && device.qdnIdentifier == linked.qdnDeviceIdentifier) ||
            device.identifier.text() == linked.effectiveIdentifier)
            return &linked;
    return nullptr;
}
