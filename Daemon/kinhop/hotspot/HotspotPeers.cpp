#include "Daemon/kinhop/hotspot/HotspotPeers.h"

#include <set>

#include "Daemon/metrics/DaemonMetrics.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"

HotspotPeers::HotspotPeers() : modelCode_(SDStatusMonitor::sharedMonitor()->modelCode()) {}

std::vector<QDNDevice> HotspotPeers::peers() const {
    std::vector<QDNDevice> devices = tetheringService.devices();
    std::erase_if(devices,
                  [](const QDNDevice& device) { return device.isDefaultPairedDevice || !device.bluetoothUUID; });
    return devices;
}

std::vector<Uuid> HotspotPeers::pairedPeers() const {
    std::vector<Uuid> identifiers;
    for (const QDNDevice& device : peers()) identifiers.push_back(*device.bluetoothUUID);
    return identifiers;
}

std::vector<Uuid> HotspotPeers::tetheringPeers() const {
    std::vector<Uuid> identifiers;
    for (const QDNDevice& device : peers())
        if (device.supportsTethering) identifiers.push_back(*device.bluetoothUUID);
    return identifiers;
}

std::optional<QDNDevice> HotspotPeers::deviceForIdentifier(std::string_view identifier) const {
    for (QDNDevice& device : tetheringService.devices())
        if (device.bluetoothUUID && device.bluetoothUUID->text() == identifier) return std::move(device);
    return {};
}

bool HotspotPeers::serviceHasDuplicateForBTUUID(std::string_view identifier) const {
    bool found = false;
    std::set<Uuid> seen;
    for (const Uuid& peer : pairedPeers()) {
        if (seen.insert(peer).second) continue;
        tethering_log.error("Found duplicate entry for BTUUID = %@", peer);
        found |= peer.text() == identifier;
    }
    return found;
}

std::string HotspotPeers::modelCodeForIdentifier(std::string_view identifier) const {
    const auto device = deviceForIdentifier(identifier);
    return device ? device->modelIdentifier : "Unknown";
}

void HotspotPeers::logSuccess(Success type, std::string_view source, double seconds) const {
    logTetheringSuccess(modelCode_, modelCodeForIdentifier(source), type, type != credentialsReceived, seconds);
}

void HotspotPeers::logFailure(Failure type, const Error& error, std::string_view source) const {
    logTetheringFailure(modelCode_, modelCodeForIdentifier(source), error, type, type <= scanning);
}
