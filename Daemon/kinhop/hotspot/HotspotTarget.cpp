#include "Daemon/kinhop/hotspot/HotspotTarget.h"

#include "Daemon/kinhop/KinhopLog.h"
#include "platform/queues/Device.h"

using kinhop::yesOrNo;

void HotspotTarget::startBrowsing(Client client) {
    tethering_log.notice("Starting Browsing");
    clientProxy_ = std::move(client);
    browsing_ = true;
    restartAdvertisingTetheringRequest();
    restartConsumerScanning();
    if (!discoveredDevices_.empty()) updateClient();
}

void HotspotTarget::stopBrowsing(const Client& client) {
    if (!browsing_ || client != clientProxy_) return;
    tethering_log.notice("Stopping Browsing");
    clientProxy_ = nullptr;
    browsing_ = false;
    stopAdvertisingTetheringRequest();
    stopConsumerScanning();
    discoveredDevices_.clear();
}

void HotspotTarget::wifiPasswordSharingChanged(bool began) {
    tethering_log.notice(began ? "WiFi password sharing began" : "WiFi password sharing ended");
    if (began && !browsing_) return;
    if (std::exchange(pausedForWiFiPasswordSharing_, began) == began) return;
    began ? stopAdvertisingTetheringRequest() : restartAdvertisingTetheringRequest();
}

void HotspotTarget::restartAdvertisingTetheringRequest() {
    if (!browsing_ || pausedForWiFiPasswordSharing_ || !isPoweredOn())
        return tethering_log.notice("Skipping advertisment request: state=%d, request=%{public}@, paused=%{public}@",
                                    presence_.state(), yesOrNo(browsing_), yesOrNo(pausedForWiFiPasswordSharing_));
    if (peers_.tetheringPeers().empty())
        return tethering_log.notice("Not advertising request, no devices that support tethering");
    const std::optional<Bytes> request = hash_.hashData();
    if (!request) return tethering_log.error("Did not start advertising request");
    presence_.startAdvertisingOfType(advertises, *request);
    tethering_log.notice("Started advertising tethering request");
}

void HotspotTarget::stopAdvertisingTetheringRequest() {
    presence_.stopAdvertisingOfType(advertises);
    tethering_log.notice("Stopping Advertising Request");
}

void HotspotTarget::restartConsumerScanning() {
    if (!browsing_ || !isPoweredOn()) return;
    std::vector<Uuid> sources = peers_.tetheringPeers();
    if (sources.empty()) return;
    tethering_log.notice("Restarted scanning for available tethering devices [%@]", kinhop::commaSeparated(sources));
    presence_.startScanningForType(scansFor, {.peers = std::move(sources)});
}

void HotspotTarget::stopConsumerScanning() { presence_.stopScanningForType(scansFor); }

void HotspotTarget::kinvaleDidUpdateState(QDNKinvale&) {
    constexpr std::string_view lines[] = {
        "Tethering did receive QDNKinvaleStateUnknown", "Tethering did receive QDNKinvaleStateResetting",
        "Tethering did receive QDNKinvaleStatePoweredOff", "Tethering did receive QDNKinvaleStatePoweredOn"};
    tethering_log.notice(lines[presence_.state()]);  // for both roles
    if (!isPoweredOn()) return;
    restartAdvertisingTetheringRequest();
    restartConsumerScanning();
}

void HotspotTarget::didStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType) {
    if (std::exchange(targetAdvertising_, true))
        return tethering_log.notice(
            "Received a start target advertising callback even though we're already advertising");
    browseStartTime_ = Device::current().engine.now();
    tethering_log.notice("Target started advertising request");
    peers_.logSuccess(HotspotPeers::requestAdvertised);
}

void HotspotTarget::didStopAdvertisingOfType(QDNKinvale&, QDNKinvaleType) {
    targetAdvertising_ = false;
    browseStartTime_.reset();
    tethering_log.notice("Target stopped advertising request");
}

void HotspotTarget::didFailToStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType, const Error& error) {
    targetAdvertising_ = false;
    tethering_log.error("Target failed to start advertising QDNKinvaleTypeTetheringTargetPresence (%@)", error);
    peers_.logFailure(HotspotPeers::advertising, error);
}

void HotspotTarget::didStartScanningForType(QDNKinvale&, QDNKinvaleType) {
    if (std::exchange(targetScanning_, true))
        return tethering_log.notice("Received a start source scanning callback even though we're already scanning");
    tethering_log.notice("Target started scanning for responses from sources");
    peers_.logSuccess(HotspotPeers::scanStarted);
}

void HotspotTarget::didStopScanningForType(QDNKinvale&, QDNKinvaleType) {
    targetScanning_ = false;
    tethering_log.notice("Target stopped scanning for responses");
}

void HotspotTarget::didFailToStartScanningForType(QDNKinvale&, QDNKinvaleType, const Error& error) {
    targetScanning_ = false;
    tethering_log.error("Target failed to start scanning for QDNKinvaleTypeTetheringSourcePresence (%@)", error);
    peers_.logFailure(HotspotPeers::scanning, error);
}

void HotspotTarget::didDiscoverType(QDNKinvale&, QDNKinvaleType, const Bytes& data, const Uuid& peer) {
    handleIncomingResponse(data, peer.text());
}

void HotspotTarget::handleIncomingResponse(const Bytes& data, const std::string& identifier) {
    if (data.size() < SFHotspotResponse::size) return;
    const std::uint64_t packed = readLittleEndian(ByteView(data).first(SFHotspotResponse::size));
    tethering_log.notice("Source advertisement %@ device ID: %@)", SFHotspotResponseAdvertisementString(packed),
                         identifier);
    const bool isNew = !discoveredDevices_.contains(identifier);
    if (isNew && browseStartTime_) {
        const double seconds = toSeconds(Device::current().engine.now() - *browseStartTime_);
        peers_.logSuccess(HotspotPeers::sourceDiscovered, identifier, seconds);
        tethering_log.notice("Discovered new device in %f seconds", seconds);
    } else if (isNew) {
        tethering_log.notice("No browse start time");
    }

    const auto device = peers_.deviceForIdentifier(identifier);
    if (!device) return tethering_log.error("Could not find Nimbrel Paired Device for incoming advertising");
    const SFRemoteHotspotDevice source{device->name, identifier, packed};
    if (std::exchange(discoveredDevices_[identifier], source) != source) updateClient();
}

void HotspotTarget::updateClient() const {
    if (!clientProxy_) return tethering_log.error("Discovered device without a client proxy");
    std::vector<SFRemoteHotspotDevice> sources;
    for (const auto& [identifier, source] : discoveredDevices_) sources.push_back(source);
    tethering_log.notice("Updating client with devices list %@",
                         kinhop::listOf(sources, &SFRemoteHotspotDevice::deviceName));
    clientProxy_->updatedFoundDeviceList(std::move(sources));
}
