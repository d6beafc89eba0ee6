#include "Daemon/nearby/DeviceSearch.h"

#include <algorithm>

#include "Daemon/nearby/KnownDevices.h"
#include "Daemon/nearby/ProximityTable.h"
#include "platform/queues/Engine.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "vuvidir/nearby/AdvertisementFields.h"

using bluetooth::Kind;

namespace {

constexpr Duration slowSignalInterval = 1s;

bool wantsAction(std::uint32_t flags, const Dictionary& advertised) {
    const std::uint32_t action = advertised.get(adField::actionType, 0u);
    if (flags & SFDiscoveryKeyboard && advertised.get(adField::needsKeyboard, false)) return true;
    if (flags & SFDiscoveryPasswords &&
        (action == SFDeviceActionWiFiPassword || action == SFDeviceActionRemoteAutoFill))
        return true;
    return flags & SFDiscoveryActions && action != SFDeviceActionNone && action != SFDeviceActionRemoteAutoFill;
}

// Who acts once on a device, whatever its action, would spend that on this one.
void hideAutoFill(Dictionary& advertised) {
    if (advertised.get(adField::actionType, 0u) != SFDeviceActionRemoteAutoFill) return;
    advertised.erase(adField::actionType);
    advertised.erase(adField::needsSetup);
}

}  // namespace

DeviceSearch::DeviceSearch(Sightings& sightings, SFScanSettings settings, std::shared_ptr<SFSightingListener> listener)
    : sightings_(sightings),
      settings_(std::move(settings)),
      listener_(std::move(listener)),
      silenceTimer_(sightings.queue,
                    [this] {
                        const Instant limit = sightings_.queue->engine.now() - SharedScans::silenceMax;
                        loseThose([limit](const Tracked& device) { return device.strongEnoughAt <= limit; });
                    }),
      factChanges_(Facts().observeAny(sightings.queue, [this] { followDevice(); })) {
    followDevice();
}

void DeviceSearch::update(SFScanSettings settings) {
    // The old scans are left only after the new ones are joined, so that they keep what they have heard.
    std::vector<Subscription> old;
    if (std::exchange(settings_, std::move(settings)).deviceFilter != settings_.deviceFilter) old.swap(scans_);
    loseThose([this](const Tracked& device) { return !passesFilter(device.sighting.identifier); });
    followDevice();
}

std::vector<Kind> DeviceSearch::types() const {
    if (settings_.type) return {*settings_.type};
    constexpr std::pair<std::uint32_t, Kind> typeForFlags[] = {
        {SFDiscoveryNearbyInfo, Kind::nearbyInfo},
        {SFDiscoveryAccessories, Kind::accessory},
        {SFDiscoveryPasswords | SFDiscoveryKeyboard | SFDiscoveryActions, Kind::action},
    };
    std::vector<Kind> wanted;
    for (const auto& [flags, type] : typeForFlags)
        if (settings_.discoveryFlags & flags) wanted.push_back(type);
    return wanted;
}

bool DeviceSearch::fits(const SFBLEDevice& sighting) const {
    if (settings_.type || sighting.advertisementType == Kind::accessory) return true;
    if (sighting.advertisementType == Kind::nearbyInfo)
        return sightings_.knownDevices.ownOrPaired(sighting.identifier) ||
               sightings_.knownDevices.isPairedThing(sighting.identifier);
    return wantsAction(settings_.discoveryFlags, sighting.advertisementFields);
}

bool DeviceSearch::passesFilter(const Uuid& identifier) const {
    return !settings_.deviceFilter || std::ranges::count(*settings_.deviceFilter, identifier) > 0;
}

void DeviceSearch::followDevice() {
    const Facts known;
    const bool radioOn = known.get(facts::bluetooth);
    const bool rests =
        settings_.scanRate == SFScanRateBackground && !settings_.overrideScreenOff && !known.get(facts::screenOn);
    const bool wantsNobody = settings_.deviceFilter && settings_.deviceFilter->empty();

    if (!radioOn) loseThose([](const Tracked&) { return true; });
    if (!radioOn || rests || wantsNobody) return scans_.clear();
    if (!scans_.empty()) return;
    for (const Kind type : types()) {
        const auto displaced = [this, type](const Uuid& identifier) {
            loseThose([&](const Tracked& device) {
                return device.sighting.identifier == identifier && device.advertised.contains(type);
            });
        };
        scans_.push_back(sightings_.scans.join(type, {.purpose = settings_.purpose,
                                                      .senders = settings_.deviceFilter,
                                                      .sighted = [this](const SFBLEDevice& each) { sighted(each); },
                                                      .displaced = displaced}));
    }
}

void DeviceSearch::sighted(SFBLEDevice sighting) {
    if (!passesFilter(sighting.identifier)) return;
    const auto tracked = devices_.find(sighting.identifier);
    const bool strongEnough = sighting.rssi >= settings_.rssiThreshold;
    if (tracked == devices_.end() && !strongEnough) return;
    // What does not fit shows the end of a need, unless it is just another of the device's actions.
    const Dictionary& fields = sighting.advertisementFields;
    const bool isAnother = fields.get(adField::several, false) &&
                           !(settings_.discoveryFlags & SFDiscoveryKeyboard && fields.contains(adField::needsKeyboard));
    const bool replacesOneThatFitted =
        tracked != devices_.end() && tracked->second.advertised.contains(sighting.advertisementType) && !isAnother;
    if (!fits(sighting)) {
        if (!replacesOneThatFitted) return;
        if (sighting.advertisementType == Kind::nearbyInfo)  // no longer an own or a paired device
            return loseThose([&](const Tracked& each) { return each.sighting.identifier == sighting.identifier; });
        if (settings_.discoveryFlags & SFDiscoveryActions) hideAutoFill(sighting.advertisementFields);
    }

    const Instant now = sightings_.queue->engine.now();
    Tracked& device = devices_[sighting.identifier];
    if (strongEnough) device.strongEnoughAt = now;
    if (!silenceTimer_.armed()) silenceTimer_.armAt(device.strongEnoughAt + SharedScans::silenceMax);

    device.advertised[sighting.advertisementType] = {sighting.advertisementFields, now};
    std::erase_if(device.advertised, [now](auto& each) { return now - each.second.time >= SharedScans::silenceMax; });
    device.sighting = sighting;
    for (const auto& [type, each] : device.advertised) device.sighting.advertisementFields.merge(each.fields);
    reportOnceContactIsKnown(device);
}

void DeviceSearch::reportOnceContactIsKnown(Tracked& device) {
    if (device.lookup != 0) return;
    const Bytes hashes =
        settings_.type ? Bytes() : device.sighting.advertisementFields.get(adField::contactHashes, Bytes());
    if (hashes.empty()) device.hashes.clear(), device.contact.clear();
    if (hashes == device.hashes) return report(device);

    device.lookup = ++lastLookup_;
    const auto known = [this, hashes, identifier = device.sighting.identifier, lookup = device.lookup](auto contact) {
        const auto tracked = devices_.find(identifier);
        if (tracked == devices_.end() || tracked->second.lookup != lookup) return;
        tracked->second.lookup = 0;
        tracked->second.hashes = hashes;
        tracked->second.contact = std::move(contact);
        reportOnceContactIsKnown(tracked->second);
    };
    sightings_.contacts.identifierForMediumHashes(hashes, lifetime_.guard(known));
}

SFDevice DeviceSearch::snapshotOf(Tracked& device) {
    SFDevice snapshot = sightings_.knownDevices.describe(device.sighting);
    snapshot.contactIdentifier = device.contact;
    snapshot.bleDevice.insideBubble = device.bubble.update(device.sighting.smoothedRSSI);
    if (settings_.type || !device.advertised.contains(Kind::action)) return snapshot;

    if (std::exchange(device.estimatedAction, snapshot.deviceActionType) != snapshot.deviceActionType ||
        !device.estimator)
        device.estimator = sightings_.proximity.estimatorForAction(snapshot.deviceActionType, snapshot.model);
    device.estimator->updateWithSFBLEDevice(snapshot.bleDevice);
    return snapshot;
}

std::uint32_t DeviceSearch::changesBetween(const SFDevice& before, const SFDevice& now) const {
    std::uint32_t changes = SFDeviceChangeSignal;
    if (before.bleDevice.advertisementFields != now.bleDevice.advertisementFields) changes |= SFDeviceChangeData;
    if (before.bleDevice.triggered != now.bleDevice.triggered) changes |= SFDeviceChangeTriggered;
    if (before.bleDevice.insideBubble != now.bleDevice.insideBubble) changes |= SFDeviceChangeBubble;
    if (settings_.changeFlags & SFDeviceChangeAttributes && !before.hasAttributesOf(now))
        changes |= SFDeviceChangeAttributes;
    return changes & settings_.changeFlags;
}

void DeviceSearch::report(Tracked& device) {
    const Instant now = sightings_.queue->engine.now();
    const std::optional<SFDevice> before = std::exchange(device.snapshot, snapshotOf(device));
    if (!before) {
        device.signalToldAt = now;
        return listener_->deviceFound(*device.snapshot);
    }
    std::uint32_t changes = changesBetween(*before, *device.snapshot);
    if (settings_.scanRate <= SFScanRateNormal && now - device.signalToldAt < slowSignalInterval)
        changes &= ~SFDeviceChangeSignal;
    if (changes & SFDeviceChangeSignal) device.signalToldAt = now;
    if (changes != 0) listener_->deviceChanged(*device.snapshot, changes);
}

void DeviceSearch::loseThose(const std::function<bool(const Tracked&)>& isLost) {
    Instant oldest = Instant::max();
    for (auto each = devices_.begin(); each != devices_.end();) {
        const Tracked& device = each->second;
        if (!isLost(device)) {
            oldest = std::min(oldest, device.strongEnoughAt);
            ++each;
            continue;
        }
        if (device.snapshot) listener_->deviceLost(*device.snapshot);
        each = devices_.erase(each);
    }
    devices_.empty() ? silenceTimer_.cancel() : silenceTimer_.armAt(oldest + SharedScans::silenceMax);
}
