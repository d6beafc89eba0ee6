#include "Daemon/nearby/KnownDevices.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/settings/AccountFacts.h"
#include "vuvidir/SFDeviceModel.h"

namespace {

constexpr Duration cachedIdentifierLife = 900s;

}  // namespace

KnownDevices::KnownDevices(const Device& device) : device_(device), roster_(device) {}

std::optional<ether::KnownPeer> KnownDevices::ownOrPaired(const Uuid& identifier) {
    for (ether::KnownPeer& peer : all())
        if (Uuid::parse(peer.info.bluetoothID) == identifier) return std::move(peer);
    return std::nullopt;
}

std::optional<ether::KnownPeer> KnownDevices::activePairedDevice() {
    for (ether::KnownPeer& peer : all())
        if (peer.active) return std::move(peer);
    return std::nullopt;
}

std::optional<bluetooth::PairedThing> KnownDevices::pairedThing(const Uuid& identifier) {
    const std::lock_guard lock(mutex_);
    if (!things_) things_ = bluetooth::PairedThings(device_).all();
    const auto found = std::ranges::find(*things_, identifier, &bluetooth::PairedThing::identifier);
    return found == things_->end() ? std::nullopt : std::optional(*found);
}

bool KnownDevices::isPairedThing(const Uuid& identifier) { return pairedThing(identifier).has_value(); }

SFDevice KnownDevices::describe(const SFBLEDevice& sighting) {
    SFDevice device;
    device.updateWithBLEDevice(sighting);
    if (const auto peer = ownOrPaired(sighting.identifier)) {
        const QDNDevice known = QDNDevice::from(*peer);
        device.setPaired(true);
        device.name = known.name;
        device.model = known.modelIdentifier;
        device.deviceClassCode = SFDeviceClassCodeForName(peer->info.deviceClass);
        device.osVersion = static_cast<std::uint32_t>(known.operatingSystemVersion.major);
        device.qdnIdentifier = known.uniqueID;
        return device;
    }
    const auto thing = pairedThing(sighting.identifier);
    device.setPaired(thing.has_value());
    if (thing && device.name.empty()) device.name = thing->name;

    const std::lock_guard lock(mutex_);
    if (const auto cached = cachedIdentifiers_.find(sighting.identifier); cached != cachedIdentifiers_.end())
        device.qdnIdentifier = cached->second.qdnIdentifier;
    return device;
}

std::set<Uuid> KnownDevices::bluetoothIDs(std::string_view modelPrefix) {
    std::set<Uuid> identifiers;
    for (const QDNDevice& device : devicesWithoutReach())
        if (device.bluetoothUUID && device.modelIdentifier.starts_with(modelPrefix))
            identifiers.insert(*device.bluetoothUUID);
    return identifiers;
}

void KnownDevices::addCachedQDNIdentifier(std::string qdnIdentifier, const Uuid& identifier) {
    const Instant now = Program::current().engine.now();
    const std::lock_guard lock(mutex_);
    std::erase_if(cachedIdentifiers_, [&](const auto& each) { return now - each.second.added > cachedIdentifierLife; });
    cachedIdentifiers_[identifier] = {std::move(qdnIdentifier), now};
}

std::vector<QDNDevice> KnownDevices::devicesWithoutReach() {
    std::vector<QDNDevice> devices;
    for (ether::KnownPeer& peer : all()) {
        peer.near = peer.local = false;
        devices.push_back(QDNDevice::from(peer));
    }
    return devices;
}

void KnownDevices::watch(const std::shared_ptr<Queue>& queue, const void* poster, Task changed) {
    for (const std::string_view name : {ether::PeerList::changedName, facts::accountChangedName})
        watches_.push_back(NotifyName(std::string(name)).observe(queue, [=, this] { look(poster, changed); }));
    watches_.push_back(bluetooth::PairedThings(device_).observe(queue, [=, this] {
        {
            const std::lock_guard lock(mutex_);
            things_.reset();
        }
        changed();
    }));
    announcedAccount_ = roster_.account();
    announcedDevices_ = devicesWithoutReach();
}

void KnownDevices::look(const void* poster, const Task& changed) {
    changed();
    if (const auto account = roster_.account(); std::exchange(announcedAccount_, account) != account)
        NotificationCenter::current()->post(SDNotificationNameQDNAccountsChanged, poster);
    if (const auto devices = devicesWithoutReach(); std::exchange(announcedDevices_, devices) != devices)
        NotificationCenter::current()->post(SDNotificationNameQDNDevicesChanged, poster);
}

std::string KnownDevices::state() {
    std::string text = "QDN devices:\n";
    for (const ether::KnownPeer& peer : all()) text += "    " + QDNDevice::from(peer).description() + "\n";
    for (const auto& [title, prefix] : {std::pair{"sharing", ""}, {"Telvanes", "Telvane"}}) {
        text += formatText("Bluetooth identifiers for %s:\n", title);
        for (const Uuid& identifier : bluetoothIDs(prefix)) text += "    " + identifier.text() + "\n";
    }
    text += "Cached QDN identifiers:\n";
    const std::lock_guard lock(mutex_);
    for (const auto& [identifier, cached] : cachedIdentifiers_)
        text += formatText("    %s: %s\n", identifier, cached.qdnIdentifier);
    return text;
}
