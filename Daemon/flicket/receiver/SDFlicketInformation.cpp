#include "Daemon/flicket/receiver/SDFlicketInformation.h"

#include "Daemon/flicket/receiver/SDFlicketPublisher.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/values/Archive.h"

namespace {

// What must change before all others can see this device, though it is to be shown; nothing when they can. Without a
// network those on the same computer can: POSIX 50.
Error hiddenUntil(const SDStatusMonitor& monitor) {
    const auto nobodyUntil = [](const std::string& change) { return posixError(posix::hostUnreachable, change); };
    if (monitor.wirelessAccessPoint()) return nobodyUntil("its hotspot is off; its screen asks about that");
    if (!monitor.screenOn()) return nobodyUntil("its screen is on");
    if (!monitor.deviceWasUnlockedOnce()) return nobodyUntil("it has been unlocked");
    const Error& failure = Program::current().shared<PublicationFailure>()->error;
    if (failure.is(discoveryError::domain, discoveryError::notRunning))
        return nobodyUntil("UDP port 5353 can be shared, which Avahi forbids with \"disallow-other-stacks=yes\"");
    if (failure) return nobodyUntil("it can be announced: " + failure.text);
    return Network::current()->reachesOthers() ? Error() : posixError(posix::networkDown, "there is a network");
}

Dictionary currentInformation() {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    Dictionary information = radioInformation();
    information[kSFOperationDeviceSupportsWAPIKey] = monitor->deviceSupportsWAPI();
    information[kSFOperationReceiverComputerNameKey] = monitor->someComputerName();
    if (const Error obstacle = hiddenUntil(*monitor)) information[kSFOperationErrorKey] = archive(obstacle);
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
