#include "Daemon/flicket/receiver/SDFlicketInformation.h"

#include "Daemon/status/SDStatusMonitor.h"

namespace {

Dictionary currentInformation() {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    Dictionary information = radioInformation();
    information[kSFOperationDeviceSupportsWAPIKey] = monitor->deviceSupportsWAPI();
    information[kSFOperationReceiverComputerNameKey] = monitor->someComputerName();
    if (monitor->broadcastPicture())
        if (auto picture = monitor->myLegacyFlicketIcon())
            information[kSFOperationReceiverIconKey] = std::move(*picture);
    return information;
}

}  // namespace

Dictionary radioInformation() {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    return {{kSFOperationLegacyDeviceKey, monitor->legacyDevice()},
            {kSFOperationWirelessAutoriaKey, monitor->wirelessAutoria()},
            {kSFOperationWirelessEnabledKey, monitor->wirelessEnabled()},
            {kSFOperationBluetoothEnabledKey, monitor->bluetoothEnabled()},
            {kSFOperationComputerToComputerKey, monitor->computerToComputer()},
            {kSFOperationWirelessAccessPointKey, monitor->wirelessAccessPoint()}};
}

SDFlicketInformation::SDFlicketInformation()
    : reporter_(currentInformation,
                [this](const Dictionary& table) { notifyDelegate(kSFOperationEventInformation, table); }) {}

void SDFlicketInformation::start() {
    reporter_.start({kStatusLegacyModeChanged, kStatusComputerNameChanged, kStatusWirelessPowerChanged,
                     kStatusBluetoothPowerChanged, kStatusHotspotQTSStateChanged, kStatusWirelessAutoriaChanged});
}

void SDFlicketInformation::setProperty(const Value& value, std::string_view key) {
    const bool on = value.to<bool>().value_or(false);
    if (key == kSFOperationWirelessEnabledKey) SDStatusMonitor::sharedMonitor()->setWirelessEnabled(on);
    if (key == kSFOperationBluetoothEnabledKey) SDStatusMonitor::sharedMonitor()->setBluetoothEnabled(on);
}
