#include "Daemon/setup-agents/remote/KeyboardOffers.h"

#include "Daemon/setup-agents/remote/ControlMessages.h"
#include "platform/notices/NotificationCenter.h"

namespace {

constexpr Duration endOfNeedGrace = 1s;
constexpr int chattyLevel = 9;

int weakestIfUnknown(int rssi) { return rssi >= 0 ? std::numeric_limits<std::int8_t>::min() : rssi; }

}  // namespace

KeyboardOffers::KeyboardOffers(std::shared_ptr<Queue> queue, const Settings& settings,
                               SDNotificationManager& notifications)
    : settings_(settings), notifications_(notifications), losses_(queue, [this](const SFDevice& device) {
          if (!offers_.contains(device.identifier)) return;
          interactionLog.warning("Device NeedsKeyboard lost: %@", device);
          withdraw(device);
      }) {
    interactionLog.info("Discovery start");
    for (const auto name : {SDNotificationNameQDNAccountsChanged, SDNotificationNameQDNDevicesChanged})
        accountChanges_.push_back(NotificationCenter::current()->observeOn(queue, name, [this](auto&) { update(); }));
    deviceDiscovery_.dispatchQueue = std::move(queue);
    deviceDiscovery_.changeFlags = SFDeviceChangeData | SFDeviceChangeSignal;
    deviceDiscovery_.discoveryFlags = SFDiscoveryKeyboard;
    deviceDiscovery_.purpose = "RIA";
    deviceDiscovery_.setScanRate(SFScanRateBackground);
    deviceDiscovery_.setRssiThreshold(weakestIfUnknown(settings_.rssiThreshold));
    updateFilter();
    deviceDiscovery_.deviceFoundHandler = [this](const SFDevice& device) {
        logPrint(interactionLog, logLevel::verbose, "BLE RIA Found: %@", device.bleDevice);
        clientDeviceFound(device);
    };
    deviceDiscovery_.deviceChangedHandler = [this](const SFDevice& device, std::uint32_t changes) {
        logPrint(interactionLog, logLevel::verbose, "BLE RIA Changed: %@, %#x", device.bleDevice, changes);
        clientDeviceFound(device);
    };
    deviceDiscovery_.deviceLostHandler = [this](const SFDevice& device) {
        logPrint(interactionLog, logLevel::verbose, "BLE RIA Lost: %@", device.bleDevice);
        losses_.reported(device);
    };
    deviceDiscovery_.activateWithCompletion([](const Error& error) {
        error ? interactionLog.info("### Discovery start failed: %@", error) : interactionLog.info("Discovery started");
    });
}

KeyboardOffers::~KeyboardOffers() { interactionLog.info("Discovery stop"); }

void KeyboardOffers::update() {
    deviceDiscovery_.setRssiThreshold(weakestIfUnknown(settings_.rssiThreshold));
    updateFilter();
}

// Only a scan for a few known devices may go on while the screen is off.
void KeyboardOffers::updateFilter() {
    std::optional<std::set<Uuid>> filter;
    if (settings_.peers.cloudPairedOnly) filter = SDNearbyAgent::sharedNearbyAgent()->qdnBluetoothDeviceIDsForSharing();
    deviceDiscovery_.setDeviceFilter(filter);
    deviceDiscovery_.setOverrideScreenOff(filter && !filter->empty());
}

void KeyboardOffers::clientDeviceFound(const SFDevice& device) {
    losses_.sighted(device);
    if (!settings_.peers.accepts(device))
        return logPrint(interactionLog, chattyLevel, "### Ignoring unpaired device %@", device.bleDevice);
    if (const auto offer = offers_.find(device.identifier); offer != offers_.end())
        return clientUpdateCoalesceTimerForDevice(offer->second, device);
    if (settings_.preventNotifications || !device.needsKeyboardOnly) return;
    if (weakestIfUnknown(device.bleDevice.smoothedRSSI) < weakestIfUnknown(settings_.rssiThreshold))
        return logPrint(interactionLog, chattyLevel, "Ignoring far away NeedsKeyboard: %@", device);
    interactionLog.warning("Device NeedsKeyboard new: %@", device);
    offers_[device.identifier].device = device;
    notifications_.tvKeyboardPostIfNeeded(device);
}

void KeyboardOffers::clientUpdateCoalesceTimerForDevice(Offer& offer, const SFDevice& device) {
    if (device.needsKeyboardOnly && offer.endTimer) {
        interactionLog.warning("Device NeedsKeyboard again: %@", device);
        offer.endTimer.reset();
    } else if (!device.needsKeyboardOnly && !offer.endTimer) {
        interactionLog.warning("Device NeedsKeyboard end: %@", device);
        offer.endTimer.emplace(deviceDiscovery_.dispatchQueue, [this, device] {
            interactionLog.warning("Device NeedsKeyboard end coalesce: %@", device);
            withdraw(device);
        });
        offer.endTimer->arm(endOfNeedGrace);
    }
}

void KeyboardOffers::withdraw(SFDevice device) {
    offers_.erase(device.identifier);
    notifications_.tvKeyboardRemove(device);
}

std::vector<SFDevice> KeyboardOffers::devices() const {
    std::vector<SFDevice> all;
    for (const auto& [identifier, offer] : offers_) all.push_back(offer.device);
    return all;
}
