#include "Daemon/kinhop/hotspot/HotspotSource.h"

#include <algorithm>

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/power/PowerFacts.h"

using kinhop::yesOrNo;

HotspotSource::HotspotSource(const std::shared_ptr<Queue>& queue, const HotspotPeers& peers, AccountHash& hash,
                             const SDHotspotManager& manager)
    : peers_(peers),
      hash_(hash),
      manager_(manager),
      assertion_("Tethering", tethering_log),
      scanResetTimer_(queue, [this] { handleScanResetTimerFired(); }),
      scanAssertionTimer_(queue, [this] { handleScanAssertionTimerFired(); }),
      presence_(*this, queue) {}

void HotspotSource::kinvaleDidUpdateState(QDNKinvale&) {
    if (presence_.state() != QDNKinvaleStatePoweredOn) return forgetTarget();
    restartAdvertisingTetheringResponse();
    restartProducerScanning();
}

void HotspotSource::didDiscoverType(QDNKinvale&, QDNKinvaleType, const Bytes& data, const Uuid& peer) {
    handleIncomingRequest(data, peer.text());
}

void HotspotSource::restartProducerScanning() {
    if (!manager_.isTetheringSupported() || presence_.state() != QDNKinvaleStatePoweredOn) return;
    std::vector<Uuid> targets = peers_.pairedPeers();
    if (targets.empty()) return;
    std::optional<Bytes> request = hash_.hashData();
    if (!request) return tethering_log.error("Could not create scan filter data, not scanning");
    tethering_log.notice("Restarted scanning for device requesting tethering [%@]", kinhop::commaSeparated(targets));
    presence_.startScanningForType(scansFor, {.data = *std::move(request), .peers = std::move(targets)});
}

void HotspotSource::stopProducerScanning() {
    tethering_log.notice("Stopping producer scanning");
    presence_.stopScanningForType(scansFor);
}

void HotspotSource::handleIncomingRequest(const Bytes& data, const std::string& identifier) {
    tethering_log.notice("Received target advertisement (peer: %@, data: %@)", identifier, SFHexStringForData(data));
    tethering_log.notice("Restarting scan reset timer");
    scanResetTimer_.arm(scanResetTime);
    tethering_log.notice("Restarting scan assertion timer");
    scanAssertionTimer_.arm(answerTime);
    if (powerAssertionID() == 0) assertion_.take("Grabbing power assertion to allow source to advertise");

    if (SDStatusMonitor::sharedMonitor()->quickPanelVisible()) return;
    shouldBeAdvertisingResponse_ = true;
    targetIdentifier_ = identifier;
    restartAdvertisingTetheringResponse();
}

SFHotspotResponse HotspotSource::response() const {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    SFHotspotResponse response{.networkType = static_cast<std::uint8_t>(monitor->networkType()),
                               .signalStrength = static_cast<std::uint8_t>(monitor->signalStrength())};
    if (peers_.serviceHasDuplicateForBTUUID(targetIdentifier_)) response.flags = SFHotspotResponse::duplicatesFlag;
    if (const std::int64_t percent = Facts().get(facts::batteryLevel); percent >= 0)
        response.batteryLife = static_cast<std::uint8_t>(std::min<std::int64_t>(percent, 100));
    return response;
}

void HotspotSource::restartAdvertisingTetheringResponse() {
    const bool supported = manager_.isTetheringSupported();
    if (sourceAdvertising_ || !shouldBeAdvertisingResponse_ || !supported ||
        presence_.state() != QDNKinvaleStatePoweredOn)
        return tethering_log.notice(
            "Skipping advertisment response: supported=%d, state=%d, request=%{public}@, response=%{public}@, already "
            "advertising=%{public}@",
            supported, presence_.state(), yesOrNo(!targetIdentifier_.empty()), yesOrNo(shouldBeAdvertisingResponse_),
            yesOrNo(sourceAdvertising_));
    const Bytes packet = response().data();
    tethering_log.info("Advertising response packet %@",
                       SFHotspotResponseAdvertisementString(readLittleEndian(packet)));
    presence_.startAdvertisingOfType(advertises, packet);
    sourceAdvertising_ = true;
    tethering_log.notice("Started advertising tethering response");
}

void HotspotSource::stopAdvertisingResponse() {
    targetIdentifier_.clear();
    presence_.stopAdvertisingOfType(advertises);
    sourceAdvertising_ = false;
    tethering_log.notice("Stopping response advertisement");
}

void HotspotSource::forgetTarget() {
    shouldBeAdvertisingResponse_ = false;
    stopAdvertisingResponse();
}

void HotspotSource::handleScanResetTimerFired() {
    tethering_log.notice("Scan reset timer fired");
    stopProducerScanning();
    restartProducerScanning();
}

void HotspotSource::handleScanAssertionTimerFired() {
    tethering_log.notice("Scan assertion timer fired");
    forgetTarget();
    assertion_.release();
}

void HotspotSource::didStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType) {
    tethering_log.notice(std::exchange(sourceAdvertising_, true)
                             ? "Received a start source advertising callback even though we're already advertising"
                             : "Source started advertising response");
}

void HotspotSource::didStopAdvertisingOfType(QDNKinvale&, QDNKinvaleType) {
    sourceAdvertising_ = false;
    tethering_log.notice("Source stopped advertising response");
}

void HotspotSource::didFailToStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType, const Error& error) {
    sourceAdvertising_ = false;
    targetIdentifier_.clear();
    tethering_log.error("Source failed to start advertising QDNKinvaleTypeTetheringSourcePresence (%@)", error);
}

void HotspotSource::didStartScanningForType(QDNKinvale&, QDNKinvaleType) {
    tethering_log.notice(std::exchange(sourceScanning_, true)
                             ? "Received a start target scanning callback even though we're already scanning"
                             : "Source started scanning for requests from targets");
}

void HotspotSource::didStopScanningForType(QDNKinvale&, QDNKinvaleType) {
    sourceScanning_ = false;
    tethering_log.notice("Source stopped scanning for requests from targets");
}

void HotspotSource::didFailToStartScanningForType(QDNKinvale&, QDNKinvaleType, const Error& error) {
    sourceScanning_ = false;
    tethering_log.error("Source failed to start scanning for QDNKinvaleTypeTetheringTargetPresence (%@)", error);
}
