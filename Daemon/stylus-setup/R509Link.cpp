/*
 * Carries a stylus through Bluetooth discovery, connection, pairing and unpairing. The ensure
 * methods are steps to be called again and again: each starts its work once, guarded by a flag in
 * the session, and those that depend on an answer return waits() until it is there. The Bluetooth
 * callbacks record that answer in the session and call handlers_.run for another pass, or
 * handlers_.reset when the session's own stylus fails. Connecting and pairing need
 * storePeripheral, so discovery has to be complete before them.
 */
#include "Daemon/stylus-setup/R509Link.h"

#include <algorithm>

#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

using bluetooth::PeripheralRef;

namespace {

// This tag is how pairedR509s() and the pairing callbacks tell a stylus from other peers, so a
// stylus must be tagged before they can recognise it.
constexpr const char* stylusModelTag = "Quillo509";

void tagAsStylus(bluetooth::Peripheral& peripheral) {
    peripheral.tag(stylusModelTag);
    peripheral.tag("FastConnection");
}

std::string listed(const std::vector<PeripheralRef>& peripherals) {
    std::vector<std::string> texts;
    for (const PeripheralRef& peripheral : peripherals) texts.push_back(peripheral->description());
    return "[" + join(texts, ", ") + "]";
}

std::string listed(const std::map<Uuid, PeripheralRef>& peripherals) {
    std::vector<PeripheralRef> values;
    for (const auto& [identifier, peripheral] : peripherals) values.push_back(peripheral);
    return listed(values);
}

std::string batteryText(const SFDevice& device) {
    return device.batteryInfo.empty() ? "nil" : formatText("%g", device.batteryInfo.front().batteryLevel);
}

// 32 bytes pair at once, 16 once the user has agreed.
std::optional<bluetooth::PairingKey> keyFromStylusData(const Bytes& data) {
    r509_log.notice("pairData length: %d", data.size());
    // The number beside the key is the first four bytes modulo one million, so at most six digits:
    // 1,234,567,890 gives 567,890.
    if (data.size() == 16) return {{data, *IntegerPacker::unpackUInt32(ByteView(data).first(4)) % 1'000'000}};
    if (data.size() != 32) {
        // Without a key, the caller's answer to the pairing request is a refusal.
        r509_log.fault("Wrong OOBD length of %d", data.size());
        return std::nullopt;
    }
    r509_log.notice("Received full OOBP!");
    Bytes key = data;
    // The 'c' goes in first, while index 16 is still the middle of the data. The result has 34
    // bytes: 'r', the first 16, 'c', the last 16.
    key.insert(key.begin() + 16, 'c');
    key.insert(key.begin(), 'r');
    return {{key}};
}

}  // namespace

R509Link::R509Link(const R509Session& session, R509Interfaces& interfaces, std::shared_ptr<Queue> queue,
                   Handlers handlers)
    : session_(session), interfaces_(interfaces), queue_(std::move(queue)), handlers_(std::move(handlers)) {
    replaceCentral();
    r509_log.notice("scanning: %{public}s", r509Text(central_->isScanning()));
}

void R509Link::replaceCentral() {
    // These connections were requested through the central that is being replaced, so their record
    // goes with it.
    peripheralsIConnectedTo_.clear();
    bluetooth::CentralManagerDelegate& delegate = *this;
    central_ = std::make_unique<bluetooth::CentralManager>(delegate, queue_);
}

// Has to run while the session still holds its peripheral and its request. A request that was
// already handled is skipped, so it does not get a second answer.
void R509Link::abandonPairing() {
    if (session_->storePeripheral) {
        r509_log.notice("Unset OOBP enabled flag in resetState");
        pairingAgent().setOOBPairingEnabled(false, *session_->storePeripheral);
    }
    if (session_->peerRequestingPairing && !session_->handledPairRequest) {
        r509_log.notice("Reject unhandled pairing request");
        pairingAgent().respondToPairingRequest(session_->peerRequestingPairing, std::nullopt);
    }
}

std::vector<PeripheralRef> R509Link::pairedR509s() {
    std::vector<PeripheralRef> paired = pairingAgent().retrievePairedPeers();
    r509_log.notice("pairedPeripherals: %@", listed(paired));
    // Peers without the tag are dropped, so unpairing never touches the user's other devices. More
    // than one stylus is logged as a fault, but all of them are returned.
    std::erase_if(paired, [](const PeripheralRef& peer) { return !peer->hasTag(stylusModelTag); });
    r509_log.notice("pairedR509s: %@", listed(paired));
    if (paired.size() > 1) r509_log.fault("!!! Multiple paired R509s");
    return paired;
}

void R509Link::unpairAll() {
    for (const PeripheralRef& stylus : pairedR509s()) pairingAgent().unpairPeer(stylus);
}

void R509Link::lookUpStylus() {
    // The address must be known, since the optional is dereferenced unchecked. If the central
    // finds nothing, an earlier storePeripheral stays.
    if (PeripheralRef found = central_->retrievePeripheralWithAddress(*session_->formattedR509BTAddress())) {
        r509_log.notice("r509 from info update: %@", found);
        session_->storePeripheral = std::move(found);
    }
}

void R509Link::startScanning() {
    session_->logOnce("startScanning");
    central_->scanForPeripherals();
}

void R509Link::stopScanning() {
    session_->logOnce("stopScanning");
    central_->stopScan();
}

void R509Link::startBatteryScannerForPeripheral(const bluetooth::Peripheral& peripheral) {
    // One scanner per session; it is stored there before it is set up, so further calls return
    // here.
    if (session_->btBatteryScanner) return;
    r509_log.notice("startBatteryScanner");
    SFDeviceDiscovery& scanner = *(session_->btBatteryScanner = std::make_unique<SFDeviceDiscovery>());
    scanner.changeFlags = 1;
    scanner.discoveryFlags = 2;
    // Handlers arrive on the agent's queue, where the session may be changed without a lock.
    scanner.dispatchQueue = queue_;
    scanner.setDeviceFilter(std::set{peripheral.identifier});
    scanner.deviceFoundHandler = [this](const SFDevice& device) {
        r509_log.notice("btBatteryScanner - foundthis: %@, bleID: %@, battery: %@", device.identifier,
                        device.bleDevice.identifier, batteryText(device));
        if (!noteBattery(device)) return;
        // The first sighting goes to the pill at once; later changes only ask for another pass.
        interfaces_.updateStateRemotely(R509Interfaces::Receiver::pill);
        handlers_.run();
    };
    scanner.deviceChangedHandler = [this](const SFDevice& device, std::uint32_t) {
        if (!noteBattery(device)) return;
        r509_log.notice("btBatteryScanner - changed: %@, bleID: %@, battery: %@", device.identifier,
                        device.bleDevice.identifier, batteryText(device));
        handlers_.run();
    };
    scanner.invalidationHandler = [] { r509_log.notice("btBatteryScanner Invalidated!!!"); };
    scanner.activateWithCompletion(
        [](const Error& error) { r509_log.notice("bat err?:  %{public}@", error ? error.description() : "nil"); });
}

bool R509Link::noteBattery(const SFDevice& device) {
    // True means that the report is about the session's stylus, not that it contains a level.
    if (!session_->storePeripheral || session_->storePeripheral->identifier != device.identifier) return false;
    // A report without battery information clears the earlier one, so a stale level is not taken
    // for a current one.
    session_->discoveredBatteryInfo.reset();
    if (!device.batteryInfo.empty()) session_->discoveredBatteryInfo = device.batteryInfo.front();
    return true;
}

Result<void> R509Link::ensureBTOn() {
    if (central_->state() != bluetooth::CentralManager::poweredOn) {
        r509_log.notice("ensureBTOn - central.state(%d) ≠ .poweredOn", central_->state());
        // centralManagerDidUpdateState() brings the next pass when the state changes.
        return R509RunError::waits();
    }
    session_->logOnce("ensureBTOn completed");
    return {};
}

Result<void> R509Link::ensureDiscovered() {
    session_->logOnce("ensureDiscovered called");
    if (!session_->storePeripheral) return R509RunError::waits();
    // The flag is set and its old value tested in one step. Later passes succeed at once, so
    // isPaired keeps what was found on the first.
    if (std::exchange(session_->ranHandleDiscover, true)) return {};

    bluetooth::Peripheral& stylus = *session_->storePeripheral;
    tagAsStylus(stylus);
    session_->isPaired = pairingAgent().isPeerPaired(stylus);
    r509_log.notice("ensureDiscovered completed. isPaired? %{public}s", r509Text(session_->isPaired));
    // Only the 32-byte data of a stylus not yet paired needs this switch; abandonPairing() turns
    // it off again.
    if (session_->oobdHasSize(32) && !*session_->isPaired) {
        r509_log.notice("Enabling OOBP for R509");
        pairingAgent().setOOBPairingEnabled(true, stylus);
    }
    return {};
}

Result<void> R509Link::ensureConnected() {
    // A reference to the session's pointer, used unchecked: ensureDiscovered() must have succeeded
    // before.
    const PeripheralRef& stylus = session_->storePeripheral;
    if (!std::exchange(session_->ranEnsureConnected, true)) {
        r509_log.notice("ensureConnected - Start connecting!!! withRandom: %@", session_->formattedR509BTAddress());
        r509_log.notice("is paired?: %{public}s", r509Text(session_->isPaired));
        r509_log.notice("connecting state: : %d", stylus->state());
        r509_log.notice("attempting central.connect...");
        r509_log.notice("UUID: %@", stylus->identifier);
        central_->connectPeripheral(stylus);
        // Remembered so that ensureAllUnpaired() knows which peripherals must also disconnect.
        peripheralsIConnectedTo_[stylus->identifier] = stylus;
        stopScanning();
        if (session_->needsEducationUI && !pairedR509s().empty())
            r509_log.notice("Woah! isFirstEverPair but !pairedR509s().isEmpty!");
    }
    // Checked on each pass, also right after the request, so a stylus that is already connected
    // goes straight on.
    if (stylus->state() != bluetooth::Peripheral::connected) return R509RunError::waits();
    tagAsStylus(*stylus);
    session_->logOnce("ensureConnected completed");
    return {};
}

void R509Link::ensurePairingStarted() {
    // Returns without waiting: the outcome arrives in peerDidCompletePairing() or
    // peerDidFailToCompletePairing().
    if (!std::exchange(session_->ranEnsurePairingStarted, true)) {
        r509_log.notice("ensurePairingStarted called");
        pairingAgent().pairPeer(session_->storePeripheral);
        // Held by the link rather than the session, so keepOneStylus() still knows it when a
        // pairing completes after the session has changed.
        lastR509WeWantedToPair_ = session_->storePeripheral->identifier;
    }
    session_->logOnce("ensurePairingStarted completed");
}

Result<void> R509Link::ensurePairingRequestHandled() {
    session_->logOnce("ensurePairingRequestHandled called");
    if (session_->handledPairRequest) return {};
    const PeripheralRef& peer = session_->peerRequestingPairing;
    if (!peer) return R509RunError::waits();
    // A request from a peer other than the current stylus is not answered here; the step goes on
    // waiting for the right one.
    if (!session_->isStored(*peer)) {
        r509_log.notice("Peer requesting pairing: %@\nbut storePeripheral is different: %@", peer,
                        session_->storePeripheral);
        return R509RunError::waits();
    }
    // Set before answering, so that neither a later pass nor abandonPairing() responds again. The
    // session must have its oobd by now, as it is dereferenced below.
    session_->handledPairRequest = true;
    r509_log.notice("ensurePairingRequestHandled");
    pairingAgent().respondToPairingRequest(peer, keyFromStylusData(*session_->oobd));
    session_->logOnce("ensurePairingRequestHandled completed");
    return {};
}

Result<void> R509Link::ensureAllUnpaired() {
    // The first pass lists what must happen, later ones wait for both maps to empty. With two
    // paired styluses, one of them connected by this link, that takes two unpair messages and one
    // disconnect. With none paired the step succeeds at once.
    if (!std::exchange(session_->startedUnpairProcess, true)) {
        for (const PeripheralRef& stylus : pairedR509s()) {
            // Entered before unpairPeer(), so peerDidUnpair() finds the entry however soon it is
            // called.
            session_->needingUnpair[stylus->identifier] = stylus;
            if (peripheralsIConnectedTo_.contains(stylus->identifier))
                session_->needingDisconnect[stylus->identifier] = stylus;
            pairingAgent().unpairPeer(stylus);
        }
        r509_log.notice("ensureAllUnpaired called.\n%@", describeUnpairing());
    }
    const auto isDisconnected = [](const auto& entry) {
        return entry.second->state() == bluetooth::Peripheral::disconnected;
    };
    // Asks each peripheral for its state, so the step does not hang on a disconnect message that
    // is late.
    if (std::erase_if(session_->needingDisconnect, isDisconnected))
        r509_log.notice(
            "Removed disconnected peripheral for which we have not yet gotten a disconnect delegate message");
    if (!session_->needingUnpair.empty() || !session_->needingDisconnect.empty()) {
        r509_log.debug("ensureAllUnpaired - In progress!.\n%@", describeUnpairing());
        return R509RunError::waits();
    }
    session_->logOnce("ensureAllUnpaired completed");
    return {};
}

std::string R509Link::describeUnpairing() const {
    return formatText("needingUnpair: %@,\nneedingDisconnect: %@,\nperipheralsIConnectedTo: %@",
                      listed(session_->needingUnpair), listed(session_->needingDisconnect),
                      listed(peripheralsIConnectedTo_));
}

void R509Link::centralManagerDidUpdateState() {
    r509_log.notice("bluetoothStateChanged: %d. scanning: %{public}s", central_->state(),
                    r509Text(central_->isScanning()));
    // Queued instead of run inside the callback. The link may be destroyed before the queue gets
    // to it, hence the guard.
    queue_->async(lifetime_.guard(handlers_.run));
}

void R509Link::didDiscoverPeripheral(const PeripheralRef&) {
    // The peripheral reported is ignored: a discovery is just the occasion to ask the central for
    // the session's address. Once a stylus is stored, or while no address is known, there is
    // nothing to look up.
    if (session_->storePeripheral || !session_->r509BTAddr) return;
    // True when each byte is zero, and also for an empty address, so neither is looked up.
    if (std::ranges::all_of(*session_->r509BTAddr, std::logical_not()))
        return r509_log.fault("allNullAddr! Quillo sent all-0 BT addr.");
    session_->storePeripheral = central_->retrievePeripheralWithAddress(*session_->formattedR509BTAddress());
    if (session_->storePeripheral) handlers_.run();
}

void R509Link::didConnectPeripheral(const PeripheralRef& peripheral) {
    r509_log.notice("didConnect: %@", peripheral);
    handlers_.run();
}

void R509Link::didDisconnectPeripheral(const PeripheralRef& peripheral) {
    // Both maps are updated before the next pass, which may be waiting in ensureAllUnpaired() for
    // this entry to go.
    if (session_->needingDisconnect.erase(peripheral->identifier))
        r509_log.notice("didDisconnectPeripheral - removing from needingDisconnect: %@", peripheral);
    if (peripheralsIConnectedTo_.erase(peripheral->identifier))
        r509_log.notice("didDisconnectPeripheral - removing from peripheralsIConnectedTo: %@", peripheral);
    r509_log.notice("didDisconnectPeripheral: %@.", peripheral);
    handlers_.run();
}

void R509Link::didFailToConnectPeripheral(const PeripheralRef& peripheral, const Error&) {
    r509_log.error("didFailToConnect: %@", peripheral);
    // Failure of another peripheral is logged and does not disturb the current session.
    if (session_->isStored(*peripheral)) handlers_.reset();
}

void R509Link::peerDidRequestPairing(const PeripheralRef& peer, bluetooth::PairingType type) {
    const bool isStored = session_->isStored(*peer), isTagged = peer->hasTag(stylusModelTag);
    r509_log.notice(
        "peerDidRequestPairing!!!! (%@) (type %@) (paired? %{public}@) (isStoredPeripheral? %{public}@) (isTagged? "
        "%{public}@)",
        peer, type, r509Text(session_->isPaired), r509Text(isStored), r509Text(isTagged));
    // The session's stylus is answered later, by ensurePairingRequestHandled(), once the steps get
    // there. Another stylus is refused at once, and a peer without the tag gets no answer from
    // here.
    if (isStored) {
        session_->peerRequestingPairing = peer;
        handlers_.run();
    } else if (isTagged) {
        r509_log.notice(
            "peerDidRequestPairing - is a R509 but not the one we're currently trying to pair to. Rejecting.");
        pairingAgent().respondToPairingRequest(peer, std::nullopt);
    }
}

void R509Link::peerDidCompletePairing(const PeripheralRef& peer) {
    const bool isStored = session_->isStored(*peer), isTagged = peer->hasTag(stylusModelTag);
    r509_log.notice("peerDidCompletePairing: (%@) (isStoredPeripheral %{public}@) (isTagged %{public}@)", peer,
                    r509Text(isStored), r509Text(isTagged));
    if (!isTagged) return;
    // Done for each stylus that completes, even one that is not the session's, so a late pairing
    // does not leave two behind.
    keepOneStylus();
    if (!isStored) return;
    setDidPairingSucceed(true);
    handlers_.run();
}

void R509Link::keepOneStylus() {
    std::vector<PeripheralRef> others = pairedR509s();
    if (others.size() < 2) return;
    std::optional<Uuid> stored, kept;
    if (session_->storePeripheral) stored = session_->storePeripheral->identifier;
    r509_log.notice("peerDidCompletePairing - r509sToKeep: [%@, %@]", stored, lastR509WeWantedToPair_);
    // The session's stylus comes first, the last one asked to pair second; the first of them that
    // is paired leaves the list, and the rest are unpaired. With A, B and C paired, B stored and C
    // last wanted, B stays. An empty candidate matches nothing, and if neither is paired, all are
    // unpaired.
    for (const std::optional<Uuid>& wanted : {stored, lastR509WeWantedToPair_})
        if (!kept && std::erase_if(others, [&](const PeripheralRef& other) { return other->identifier == wanted; }))
            kept = wanted;
    r509_log.notice("peerDidCompletePairing - keeping: %@", kept ? kept->text() : "nil");
    r509_log.notice("peerDidCompletePairing - otherPairedOnes: %@", listed(others));
    for (const PeripheralRef& other : others) pairingAgent().unpairPeer(other);
}

void R509Link::peerDidFailToCompletePairing(const PeripheralRef& peer, const Error&) {
    const bool isStored = session_->isStored(*peer);
    r509_log.notice("peerDidFailToCompletePairing: %@, isStoredPeripheral: %{public}@", peer, r509Text(isStored));
    if (!isStored) return;
    // Recorded before the reset, so the handler can see that pairing failed.
    setDidPairingSucceed(false);
    handlers_.reset();
}

void R509Link::setDidPairingSucceed(bool succeeded) {
    session_->didPairingSucceed = succeeded;
    r509_log.notice("didSet didPairingSucceed: %{public}s", r509Text(succeeded));
}

void R509Link::peerDidUnpair(const PeripheralRef& peer) {
    r509_log.notice("peerDidUnpair: %@", peer);
    if (session_->needingUnpair.erase(peer->identifier))
        r509_log.notice("peerDidUnpair - removing from needingUnpair: %@", peer);
    // Battery values are dropped only when the last stylus is gone, not while another is still
    // paired.
    if (pairedR509s().empty()) {
        interfaces_.setDrivexBatteryLevel(std::nullopt);
        // updateStateRemotely() never lowers this value, so without the reset a new stylus at 0.2
        // would show the old one's 0.9. It comes after setDrivexBatteryLevel(), whose updates
        // could raise the value again.
        session_->lastSentBatteryPercentage = 0;
    }
    handlers_.run();
}
