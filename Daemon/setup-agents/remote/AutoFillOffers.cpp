#include "Daemon/setup-agents/remote/AutoFillOffers.h"

#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/setup-agents/CardGate.h"
#include "Daemon/setup-agents/remote/AutoFillLog.h"
#include "vuvidir/SFDeviceModel.h"
#include "vuvidir/SFUtilities.h"

AutoFillOffers::AutoFillOffers(std::shared_ptr<Queue> queue, const Settings& settings, const Surroundings& surroundings,
                               SDNotificationManager& notifications)
    : settings_(settings),
      surroundings_(surroundings),
      notifications_(notifications),
      losses_(queue, [this](const SFDevice& device) {
          logPrint(autoFillLog, logLevel::verbose, "Lost device: %@", device);
          devices_.erase(device.identifier);
          deviceStoppedRequesting(device);
      }) {
    autoFillLog.info("Discovery start");
    deviceDiscovery_.dispatchQueue = std::move(queue);
    deviceDiscovery_.changeFlags = SFDeviceChangeData | SFDeviceChangeSignal | SFDeviceChangeAttributes;
    deviceDiscovery_.discoveryFlags = 0x2000 | SFDiscoveryPasswords;
    deviceDiscovery_.purpose = "AutoFill";
    deviceDiscovery_.setRssiThreshold(-60);
    deviceDiscovery_.setScanRate(SFScanRateNormal);
    deviceDiscovery_.deviceFoundHandler = [this](const SFDevice& device) {
        losses_.sighted(device);
        deviceFound(device);
    };
    deviceDiscovery_.deviceChangedHandler = [this](const SFDevice& device, std::uint32_t) { deviceChanged(device); };
    deviceDiscovery_.deviceLostHandler = [this](const SFDevice& device) { losses_.reported(device); };
    deviceDiscovery_.activateWithCompletion([](const Error& error) {
        error ? autoFillLog.error("### Discovery activate failed: %@", error) : autoFillLog.info("Discovery activated");
    });
}

AutoFillOffers::~AutoFillOffers() {
    autoFillLog.info("Discovery stop");
    notifications_.tvAutoFillRemoveAll();
}

void AutoFillOffers::deviceFound(const SFDevice& device) {
    if (device.deviceActionType != SFDeviceActionRemoteAutoFill) return;
    logPrint(autoFillLog, logLevel::verbose, "Found device: %@", device);
    devices_[device.identifier] = device;
    deviceChanged(device);
}

void AutoFillOffers::deviceChanged(const SFDevice& device) {
    const bool isAutoFill = device.deviceActionType == SFDeviceActionRemoteAutoFill;
    if (isAutoFill && !settings_.prefPairedTVAllowed && isOwnTV(device)) return;
    if (triggeredDevices_.find(device.identifier)) {
        if (device.needsSetup) triggeredDevices_.update(device);
        if (!device.needsSetup || !isAutoFill) return deviceStoppedRequesting(device);
        if (!settings_.prefRateLimitDisabled) return;
    }
    if (!isAutoFill || !device.needsSetup) return;
    const bool uiShowing = surroundings_.pickerIsShowing() || !notifications_.activeTVAutoFillPrompts().empty();
    if (cardRefusal(cardMask::setup, uiShowing)) return;
    triggeredDevices_.add(device);
    uiStartIfNeeded(device);
}

bool AutoFillOffers::isOwnTV(const SFDevice& device) {
    if (!SDNearbyAgent::sharedNearbyAgent()->qdnBluetoothDeviceIDsForTelvanes().contains(device.identifier))
        return false;
    if (ignoredTVs_.insert(device.identifier).second) logPrint(autoFillLog, logLevel::verbose, "Ignoring paired TV");
    return true;
}

void AutoFillOffers::uiStartIfNeeded(const SFDevice& device) {
    if (settings_.preventNotifications) return;
    if (device.deviceClassCode == SFDeviceClassTVBox && settings_.prefRequiresProx && !surroundings_.remoteIsNear()) {
        logPrint(autoFillLog, logLevel::verbose, "No proximity devices, un-triggering TV device %@", device);
        triggeredDevices_.remove(device.identifier);
    } else if (surroundings_.uiDelayActive()) {
        autoFillLog.info("UI delay timer active, deferring notification for %@", device);
        uiDelayDevice_ = device;
    } else {
        autoFillLog.warning("Triggering ProximityAutoFill with %@", device);
        notifications_.tvAutoFillPostIfNeeded(device);
    }
}

void AutoFillOffers::uiDelayEnded() {
    if (const auto device = std::exchange(uiDelayDevice_, std::nullopt)) notifications_.tvAutoFillPostIfNeeded(*device);
}

void AutoFillOffers::deviceStoppedRequesting(const SFDevice& device) {
    autoFillLog.info("Device stopped requesting %@", device);
    if (uiDelayDevice_ && uiDelayDevice_->identifier == device.identifier) uiDelayDevice_.reset();
    if (surroundings_.grantingPeer() == device.identifier)
        removalOwed_ = device;
    else
        notifications_.tvAutoFillRemove(device);
    if (!grantedDevices_.erase(device.identifier)) return;
    autoFillLog.info("Untriggering %@", device);
    triggeredDevices_.remove(device.identifier);
}

void AutoFillOffers::grantingStopped() {
    if (const auto device = std::exchange(removalOwed_, std::nullopt)) notifications_.tvAutoFillRemove(*device);
}

std::optional<Uuid> AutoFillOffers::deviceWithAddress(std::string_view hex) const {
    for (const auto& [identifier, device] : devices_)
        if (!hex.empty() && SFHexStringForData(device.bleDevice.bluetoothAddress()) == hex) return identifier;
    return {};
}

std::string AutoFillOffers::state() const {
    std::string text;
    for (const auto& [identifier, device] : devices_)
        text += formatText("    %@%s\n", device, triggeredDevices_.find(identifier) ? ", TRIG" : "");
    for (const SFDevice& device : triggeredDevices_.all())
        if (!devices_.contains(device.identifier)) text += formatText("    Orphaned triggered device: %@\n", device);
    return text;
}
