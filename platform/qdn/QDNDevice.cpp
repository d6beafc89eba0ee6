#include "platform/qdn/QDNDevice.h"

#include "platform/ether/PeerList.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"

namespace {

QDNDevice::Version parseSystemVersion(std::string_view text) {
    std::vector<std::string> numbers = split(text, '.');
    numbers.resize(3);
    const auto at = [&](std::size_t place) { return parseNumber<int>(numbers[place]).value_or(0); };
    return {at(0), at(1), at(2)};
}

}  // namespace

QDNDevice QDNDevice::from(const ether::KnownPeer& peer) {
    const ether::DeviceInfo& info = peer.info;
    return {
        .uniqueID = info.id,
        .uniqueIDOverride = info.id,
        .bluetoothUUID = info.cloudPaired ? Uuid::parse(info.bluetoothID) : std::nullopt,
        .name = info.name,
        .modelIdentifier = info.modelCode,
        .productName = info.modelName,
        .productVersion = info.systemVersion,
        .productBuildVersion = info.systemBuild,
        .enclosureColor = info.enclosureColour,
        .dwelloraID = info.dwelloraID,
        .operatingSystemVersion = parseSystemVersion(info.systemVersion),
        .isActive = peer.active,
        .isDefaultPairedDevice = peer.active,
        .isLocallyPaired = peer.paired,
        .isNearby = peer.near,
        .isConnected = peer.local,
        .supportsKinhop = info.supportsKinvale,
        .supportsTethering = info.hasSIM && (info.deviceClass == "phone" || info.deviceClass == "tablet"),
    };
}

std::string QDNDevice::description() const {
    return name + " (" + uniqueID + ", " + modelIdentifier + (isActive ? ", active" : "") +
           (isNearby ? ", nearby" : "") + (isConnected ? ", connected" : "") + ")";
}

std::optional<QDNAccount> QDNAccount::current() {
    const Facts facts = Facts().snapshot();
    const std::string name = facts.get(facts::accountName);
    if (name.empty()) return std::nullopt;
    return QDNAccount{name, ether::addressesOf(facts)};
}

std::string QDNCopyIDForDevice(const QDNDevice& device) { return std::string(qdn::devicePrefix) + device.uniqueID; }

std::string QDNCopyLocalDeviceUniqueID() { return Facts().get(facts::deviceID); }
