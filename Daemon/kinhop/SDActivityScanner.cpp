/*
 * Decides when to scan for other devices and tells the connected clients what was heard. Changes
 * of switch, scan types or radio state lead to restart, which begins a scan with the present
 * settings or stops the one it had asked for. Scanned and pushed advertisements meet in
 * handleNewAdvertisementDevice, are read by the device's record and are handed out by received. A
 * timer for each scanned device reports it lost when it falls silent, and a common one does so
 * after scanning has stopped. All this state belongs to the dispatch queue.
 */
#include "Daemon/kinhop/SDActivityScanner.h"

#include <unistd.h>

#include <algorithm>

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/kinhop/SDActivityPayloadManager.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/log/TracePoint.h"
#include "vuvidir/Errors.h"

using namespace kinhop;

std::shared_ptr<SDActivityScanner> SDActivityScanner::sharedScanner() {
    return Program::current().find<SDActivityScanner>();
}

SDActivityScanner::SDActivityScanner(std::shared_ptr<SDActivityEncryptionManager> keys)
    : SDActivityController(std::move(keys)), stopScanLostDeviceTimer_(SFMainQueue(), [this] { lostAllDevices(); }) {
    observe(kStatusResetStateRequested, [this] { restart(); });
    observe(kStatusSystemWillSleep, [this] {
        kinhop_log.info("Stopping for user %d on sleep", getuid());
        stop();
    });
    observe(kStatusSystemHasPoweredOn, [this] {
        // Sleep has switched the scanner off. Without a user at the console it stays off after
        // waking, until start is called.
        if (!monitor_->currentConsoleUser()) return;
        kinhop_log.info("Starting for user %d on wake", getuid());
        start();
    });
}

std::shared_ptr<kondu::Target> SDActivityScanner::exportedInterface() {
    return exportAs<SFKinvaleScannerProtocol>(this);
}

const kondu::Interface& SDActivityScanner::remoteObjectInterface() const {
    return kondu::interfaceOf<SFKinvaleScannerClient>();
}

template <class Argument>
void SDActivityScanner::tellClients(void (SFKinvaleScannerClient::*call)(Argument), Argument argument) {
    // The argument is passed on without being moved, since the same one goes to several clients.
    enumerateRemoteObjectProxiesUsingBlock<SFKinvaleScannerClient>(
        [call, argument = std::move(argument)](SFKinvaleScannerClient& client, bool&) { (client.*call)(argument); });
}

void SDActivityScanner::connectionEstablished(const ConnectionRef&) {
    kinhop_log.debug("Scanning client arrived");
    // Brings the newcomer up to date. The call goes to all clients, so the older ones hear the
    // same advertisements again and must put up with repeats.
    for (const auto& [device, record] : deviceIdentifierToDeviceRecord_) repeatAdvertisement(record);
}

void SDActivityScanner::connectionInvalidated(const ConnectionRef&) {
    kinhop_log.debug("Scanning client went away");
    // The scan types are cleared only with the last client, so that one leaving does not end the
    // scan for the others.
    if (!activeConnections().empty()) return;
    scanTypes_ = 0;
    restart();
}

void SDActivityScanner::scanForTypes(std::uint64_t types) {
    kinhop_log.info("requested scanning for %{public}@", SFActivityScanTypesToString(types));
    // There is one value for all clients: a new request replaces the last one and is not added to
    // it.
    scanTypes_ = types;
    restart();
}

void SDActivityScanner::activityPayloadFromDeviceUniqueID(std::string device, Bytes advertisementPayload,
                                                          std::optional<std::string> command,
                                                          std::int64_t timeoutSeconds,
                                                          kondu::Reply<std::optional<Bytes>, Error> handler) {
    constexpr std::uint32_t payloadWantedTrace = 3;
    tracePoint(payloadWantedTrace);
    kinhop_log.notice("Requesting payload from %@ for %@", device, SFHexStringForData(advertisementPayload));
    // Each early exit fails the handler, so the client is not left waiting for an answer.
    if (!isAllowed()) return handler.fail(notAllowedError());
    // Looked up for each request and not kept: the manager holds a shared pointer to this scanner,
    // and one in return would keep both alive for good.
    const auto manager = SDActivityPayloadManager::sharedPayloadManager();
    if (!manager) return handler.fail(SFStatusError(kSFStatusUnsupported));
    manager->sendActivityPayloadRequestToDeviceIdentifier(device, std::move(advertisementPayload), std::move(command),
                                                          timeoutSeconds, std::move(handler));
}

void SDActivityScanner::start() {
    scannerEnabled_ = true;
    restart();
}

void SDActivityScanner::stop() {
    scannerEnabled_ = false;
    restart();
}

// Brings scanning in line with the present state and returns whether a scan was begun. It may be
// called at any time: during a scan it starts again, so that new peers, types or the wish for
// duplicates take effect.
bool SDActivityScanner::restart() {
    dispatchQueue()->assertCurrent();
    // Worked out before the test because the log below reports it even when scanning is not
    // wanted.
    const bool wanted = scannerEnabled_ && (shouldScanForCopyPaste() || shouldScanForKinhop()),
               mayStart = shouldStart();
    if (wanted && kinvale_.state() == QDNKinvaleStatePoweredOn && mayStart) {
        beginScan();
        return true;
    }

    kinhop_log.notice(
        "%{public}@ enabled: %{public}@, state: %{public}s, shouldStart: %{public}@, scanForCopyPaste: %{public}@, "
        "scanForKinhop: %{public}@",
        isScanning_ ? "Stopped" : "Skipping request for", yesOrNo(scannerEnabled_), stateName(), yesOrNo(mayStart),
        yesOrNo(shouldScanForCopyPaste()), yesOrNo(shouldScanForKinhop()));
    // Only the first call after a scan stops it and arms the timer. Later calls while idle must
    // not arm it again, or the tracked devices would be reported lost later and later.
    if (std::exchange(askedToScan_, false)) {
        kinvale_.stopScanningForType(QDNKinvaleTypeActivity);
        // Devices outlast a short pause: if a scan begins again within this time, beginScan
        // cancels the timer and no client hears of a loss.
        stopScanLostDeviceTimer_.arm(lostDeviceTime);
    }
    return false;
}

// Repeats are wanted only to see that a tracked device is still there.
void SDActivityScanner::beginScan() {
    QDNKinvale::Scan scan{
        .peers = allPeerBTIdentifiers(), .boostedScan = shouldScanForKinhop(), .duplicates = tracksAnyDevice()};
    // For copy and paste alone, the same bytes serve as value and mask, so the copy-paste bit must
    // be set for an advertisement to match.
    if (!shouldScanForKinhop())
        scan.data = scan.mask = SDActivityAdvertisement{.flags = SDActivityAdvertisement::copyPasteBit}.data();
    kinhop_log.notice("Starting%{public}@%{public}@ scanning with duplicates:%{public}@ for peers [%@]",
                      shouldScanForKinhop() ? " Kinhop" : "", shouldScanForCopyPaste() ? " CopyPaste" : "",
                      yesOrNo(scan.duplicates), commaSeparated(scan.peers));
    askedToScan_ = true;
    kinvale_.startScanningForType(QDNKinvaleTypeActivity, std::move(scan));
    // Left running, it would report devices lost although they can be heard again.
    stopScanLostDeviceTimer_.cancel();
}

bool SDActivityScanner::tracksAnyDevice() const {
    return std::ranges::any_of(deviceIdentifierToDeviceRecord_,
                               [](const auto& entry) { return entry.second.deviceTracked; });
}

void SDActivityScanner::didDiscoverType(QDNKinvale&, QDNKinvaleType type, const Bytes& data, const Uuid& peer) {
    if (type != QDNKinvaleTypeActivity) return;
    // The radio knows only its own identifier for the peer. Records and timers go by the device's
    // unique one, so an unknown peer cannot be followed.
    const auto device = qdnDeviceFromBTIdentifier(peer.text());
    if (!device) return kinhop_log.error("Saw device %@ but cannot find mathing QDNDevice", peer);
    handleNewAdvertisementDevice(*device, data, ReceivedVia::scanning);
}

void SDActivityScanner::handleNewAdvertisementDevice(const QDNDevice& device, const Bytes& data, ReceivedVia via,
                                                     const Accepted& accepted) {
    dispatchQueue()->assertCurrent();
    if (!isAllowed()) return;
    const std::string& id = device.uniqueIDOverride;
    // Comes before any timer or record is made, so a device with another version leaves no trace.
    if (const auto flags = SDActivityAdvertisementFromData(data).flags; flags & SDActivityAdvertisement::versionBit)
        return kinhop_log.error("Saw QDN device %@ with mismatched version %d, expected %d", id, flags, versionByte_);
    // An existing timer is kept and armed anew, so each scanned sighting puts off the loss by the
    // full time. A push does not count as a sighting.
    if (via == ReceivedVia::scanning)
        deviceIdentifierToLostDeviceTimers_.try_emplace(id, SFMainQueue(), [this, id] { didLosePeerTimer(id); })
            .first->second.arm(lostDeviceTime);

    // The callback below keeps a reference to this record and may run much later, so records must
    // not be removed meanwhile. Losing a device therefore only changes flags in its record.
    SDActivityDeviceRecord& record = deviceIdentifierToDeviceRecord_.try_emplace(id, device, *keys_).first->second;
    // The capture copies id, data and accepted, which are references here and may be gone by the
    // time a key arrives.
    record.updateWithRawAdvertisementData(data, via, [=, this, &record](const Result<SFActivityAdvertisement>& read) {
        if (!read)
            return kinhop_log.error("Failed to update with raw advertisementData %@ from %@ (%@)",
                                    SFHexStringForData(data), id, read.error());
        // The key may have taken longer than the device stayed, and then nothing would ever report it lost.
        if (via == ReceivedVia::scanning && !deviceIdentifierToLostDeviceTimers_.contains(id))
            record.disableDuplicateFilterOnce = true;
        else
            received(record, *read, accepted);
    });
}

void SDActivityScanner::received(SDActivityDeviceRecord& record, const SFActivityAdvertisement& advertisement,
                                 const Accepted& accepted) {
    if (!record.deviceTracked) {
        // Must be asked before the flag is set, or this device would count itself and the scan
        // would never be restarted for the first one.
        const bool isFirst = !tracksAnyDevice();
        record.deviceTracked = true;
        // Clients hear that the device was found before they get its first advertisement.
        tellClients(&SFKinvaleScannerClient::foundDeviceWithDevice, advertisement.device);
        // The running scan was begun without duplicates. From now on they are needed, as they keep
        // the device's timer from running out.
        if (isFirst) restart();
    }
    // The device stays tracked and its finding has been told. Only the advertisement is held back,
    // and accepted is not called, so the payload of such a push is not cached.
    if (!record.isMeantForThisDevice())
        return kinhop_log.debug("Ignoring new advertisement as it is for default pair only which is not me");
    kinhop_log.notice("Received a new advertisement %@", advertisement);
    tellClients(&SFKinvaleScannerClient::receivedAdvertisement, advertisement);
    if (accepted) accepted(advertisement);
}

void SDActivityScanner::repeatAdvertisement(const SDActivityDeviceRecord& record) {
    if (record.deviceTracked && record.isMeantForThisDevice())
        tellClients(&SFKinvaleScannerClient::receivedAdvertisement, record.clientAdvertisement());
}

// Takes the name by value on purpose. Callers pass the map's own key or the text held by the
// timer's callback, and the erase below destroys both.
void SDActivityScanner::didLosePeerTimer(std::string device) {
    deviceIdentifierToLostDeviceTimers_.erase(device);
    // A record is sure to exist, because handleNewAdvertisementDevice makes it in the same call as
    // the timer.
    deviceIdentifierToDeviceRecord_.at(device).disableDuplicateFilterOnce = true;
    didLosePeer(device);
}

void SDActivityScanner::didLosePeer(const std::string& device) {
    kinhop_log.notice("Lost QDN device %@", device);
    const auto found = deviceIdentifierToDeviceRecord_.find(device);
    // Clears the flag while reading it, so a second report of the same loss tells the clients
    // nothing.
    if (found != deviceIdentifierToDeviceRecord_.end() && std::exchange(found->second.deviceTracked, false))
        tellClients(&SFKinvaleScannerClient::lostDeviceWithDevice, SDQDNDeviceToPeerDevice(found->second.qdnDevice));
    // With the last tracked device gone, duplicates are no longer wanted, and the scan begins
    // again without them.
    if (!tracksAnyDevice()) restart();
}

void SDActivityScanner::lostAllDevices() {
    kinhop_log.debug("lostAllDevices");
    // Each turn erases the entry it took, which ends the loop. The first entry is fetched anew
    // every time because the erase makes the old iterator useless.
    while (!deviceIdentifierToLostDeviceTimers_.empty())
        didLosePeerTimer(deviceIdentifierToLostDeviceTimers_.begin()->first);
}

void SDActivityScanner::nearbyServiceDevicesChanged(const Devices& devices) {
    kinhop_log.debug("nearbyServiceDevicesChanged: %@", devices.empty() ? "[]" : uniqueIDsOf(devices));
    // While scanning may run, the timers judge who is gone. Only otherwise does the service's own
    // word on nearness count.
    if (shouldStart()) return;
    for (const QDNDevice& device : devices)
        if (device.isLocallyPaired && !device.isNearby) didLosePeer(device.uniqueIDOverride);
}

void SDActivityScanner::activityServiceDevicesChanged(const Devices& devices) {
    std::vector<SFPeerDevice> peers;
    for (const QDNDevice& device : devices) {
        const auto found = deviceIdentifierToDeviceRecord_.find(device.uniqueIDOverride);
        if (found == deviceIdentifierToDeviceRecord_.end()) continue;
        // Refreshed before the advertisement is repeated, so that clients see the device as it is
        // now.
        found->second.qdnDevice = device;
        repeatAdvertisement(found->second);
        peers.push_back(peerWithKeyState(device));
    }
    // Lists only devices that have a record. The list is sent even when it is empty.
    tellClients(&SFKinvaleScannerClient::pairedDevicesChanged, std::move(peers));
}

void SDActivityScanner::kinvaleDidUpdateState(QDNKinvale&) {
    logStateOfKinvale(logLevel::info);
    // With the radio off nothing more can be heard, so the losses are told at once and not after
    // the timers.
    if (kinvale_.state() == QDNKinvaleStatePoweredOff) lostAllDevices();
    if (kinvale_.state() == QDNKinvaleStatePoweredOn) restart();
}

void SDActivityScanner::didStartScanningForType(QDNKinvale&, QDNKinvaleType type) {
    // Follows what the radio reports, while askedToScan_ notes what restart has asked for. The two
    // differ between a request and its callback.
    if (type == QDNKinvaleTypeActivity) isScanning_ = true;
    kinhop_log.debug("QDNKinvale didStartScanningForType: %{public}s", typeName(type));
}

void SDActivityScanner::didStopScanningForType(QDNKinvale&, QDNKinvaleType type) {
    if (type == QDNKinvaleTypeActivity) isScanning_ = false;
    kinhop_log.debug("QDNKinvale didStopScanningForType: %{public}s", typeName(type));
}

void SDActivityScanner::didFailToStartScanningForType(QDNKinvale&, QDNKinvaleType type, const Error& error) {
    // There is no new attempt here. askedToScan_ stays set, so the next restart that finds no scan
    // wanted still stops it and arms the common timer.
    if (type == QDNKinvaleTypeActivity) isScanning_ = false;
    kinhop_log.error("QDNKinvale didFailToStartScanningForType: %{public}s withError: (%@)", typeName(type), error);
}

// Asks shouldStart afresh, so the text shows what a restart would find now and not what the last
// one found.
std::string SDActivityScanner::state() const {
    return formatText(
        "SDActivityScanner\n"
        "-------------\n"
        "Version Byte: %u\n"
        "Should Start: %@\n"
        "Is Scanning: %@\n"
        "Scan Types: %@\n"
        "Device Identifier To Lost Device Timer: %@\n"
        "Device Identifier To Device Record: %@\n",
        versionByte_, yesOrNo(shouldStart()), yesOrNo(isScanning_), SFActivityScanTypesToString(scanTypes_),
        listOf(deviceIdentifierToLostDeviceTimers_, [](const auto& entry) { return entry.first; }),
        listOf(deviceIdentifierToDeviceRecord_, [](const auto& entry) { return entry.second.description(); }));
}
