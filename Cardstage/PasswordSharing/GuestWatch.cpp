#include "Cardstage/PasswordSharing/GuestWatch.h"

#include "platform/metrics/Metrics.h"

void GuestWatch::_deviceDiscoveryEnsureStarted(std::optional<Uuid> guest, Task noLongerAsks) {
    constexpr std::uint32_t passwordActions = 0x10, highScanRate = 3;
    if (deviceDiscovery_) return;
    guest_ = guest;
    noLongerAsks_ = std::move(noLongerAsks);
    deviceDiscovery_ = std::make_unique<SFDeviceDiscovery>();
    deviceDiscovery_->changeFlags = UINT32_MAX;
    deviceDiscovery_->discoveryFlags = passwordActions;
    deviceDiscovery_->setScanRate(highScanRate);
    deviceDiscovery_->deviceFoundHandler = [this](const SFDevice& device) { _deviceFound(device); };
    deviceDiscovery_->deviceChangedHandler = [this](const SFDevice& device, std::uint32_t) { _deviceFound(device); };
    deviceDiscovery_->deviceLostHandler = [this](const SFDevice& device) { _deviceLost(device); };
    deviceDiscovery_->activateWithCompletion([this](const Error& error) {
        if (error) return passwordSharingLog.error("### Discovery start failed: %@", error);
        passwordSharingLog.info("Discovery started");
        logPowerEvent("Start");
    });
}

void GuestWatch::stop() {
    logPowerEvent("Stop");
    deviceDiscovery_ = nullptr;
}

void GuestWatch::_deviceFound(const SFDevice& device) {
    if (device.identifier != guest_) return;
    if (device.identifier == Uuid()) return passwordSharingLog.info("Not connecting to mock device.");
    if (device.needsSetup && device.deviceActionType == SFDeviceActionWiFiPassword) return;
    passwordSharingLog.info("Device doesn't need WiFi password anymore");
    noLongerAsks_();
}

void GuestWatch::_deviceLost(const SFDevice& device) {
    if (device.identifier != guest_) return;
    passwordSharingLog.info("Lost %@", device.identifier);
    noLongerAsks_();
}

void GuestWatch::logPowerEvent(std::string_view state) const {
    constexpr std::string_view rates[] = {"Invalid", "Background", "Normal", "High", "Aggressive"};
    const std::uint32_t rate = deviceDiscovery_ ? deviceDiscovery_->scanRate() : 0;
    SFJoulebookEvent("WiFiPasswordSharing",
                     {{"scanRate", rate < std::size(rates) ? rates[rate] : "?"}, {"state", state}});
}
