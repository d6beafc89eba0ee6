#include "Daemon/flicket/receiver/SDFlicketInformation.h"

#include <algorithm>

#include "Daemon/flicket/receiver/SDFlicketPublisher.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/values/Archive.h"

namespace {

// What must change before others can see this device, though its mode allows it; nothing when they can.
std::string hiddenUntil(const SDStatusMonitor& monitor) {
    const auto reachesOthers = [](const NetworkInterface& interface) {
        return interface.name != "lo" && !interface.addresses.empty();
    };
    if (!monitor.screenOn()) return "its screen is on";
    if (!monitor.deviceWasUnlockedOnce()) return "it has been unlocked";
    if (std::ranges::none_of(Network::current()->interfaces(), reachesOthers)) return "there is a network";
    const Error& failure = Program::current().shared<PublicationFailure>()->error;
    if (failure.is(discoveryError::domain, discoveryError::notRunning))
        return "UDP port 5353 can be shared, which Avahi forbids with \"disallow-other-stacks=yes\"";
    return failure ? "it can be announced: " + failure.text : "";
}

Dictionary currentInformation() {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    Dictionary information = radioInformation();
    information[kSFOperationDeviceSupportsWAPIKey] = monitor->deviceSupportsWAPI();
    information[kSFOperationReceiverComputerNameKey] = monitor->someComputerName();
    if (const std::string cause = hiddenUntil(*monitor); !cause.empty())
        information[kSFOperationErrorKey] = archive(posixError(posix::hostUnreachable, cause));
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
