#include "Daemon/auto-unlock-keys/RemoteLTKList.h"

#include <algorithm>

#include "platform/settings/SettingsFile.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr std::string_view remoteLTKsKey = "Remote LTKs";

// Of two that differ the newer one; the legacy one when that cannot be told.
std::optional<Bytes> preferredKeyOf(const RemoteLTKList::Entry& entry, const std::string& deviceID) {
    const RemoteLTKList::Copy &legacy = entry.legacy, &modern = entry.modern;
    if (!legacy.key || !modern.key || legacy.key == modern.key) return legacy.key ? legacy.key : modern.key;
    auto_unlock_log.notice("LTK's are mismatched between keychain views (device ID: %@)", deviceID);
    return modern.modified > legacy.modified ? modern.key : legacy.key;
}

}  // namespace

RemoteLTKList::RemoteLTKList() {
    const Dictionary stored = readAtStart(remoteLTKStorageFilePath(), "Error loading LTK file: %@");
    for (const ::Entry& each : stored.get(remoteLTKsKey, Dictionary()))
        if (const auto* fields = each.value.as<Dictionary>()) entries_[each.key] = recordFields::decode<Entry>(*fields);
    auto_unlock_log.notice("Loaded remote LTKs: %@", *this);
}

// All that a damaged file held can be signed again.
void RemoteLTKList::saveRemoteLTKs() const {
    Dictionary list;
    for (const auto& [deviceID, entry] : entries_) list[deviceID] = recordFields::encode(entry);
    const SettingsFile file(remoteLTKStorageFilePath(), WhenDamaged::startAfresh);
    if (const auto saved = file.set(remoteLTKsKey, std::move(list)); !saved)
        auto_unlock_log.error("Error persisting remote LTKs: %@", saved.error());
    else
        auto_unlock_log.debug("Saved remote LTKs: %@", *this);
}

void RemoteLTKList::addRemoteLTK(const DeviceID& deviceID, Entry entry) {
    if (!entries_.insert_or_assign(deviceID, std::move(entry)).second)
        auto_unlock_log.notice("Overriding existing LTK");
    preferredRemoteLTKForDeviceID_.erase(deviceID);
    saveRemoteLTKs();
}

void RemoteLTKList::removeRemoteLTKForDeviceID(const DeviceID& deviceID) {
    preferredRemoteLTKForDeviceID_.erase(deviceID);
    if (entries_.erase(deviceID)) saveRemoteLTKs();
}

void RemoteLTKList::clearRemoteLTKs() {
    entries_.clear();
    preferredRemoteLTKForDeviceID_.clear();
    saveRemoteLTKs();
}

RemoteLTKList::Entry RemoteLTKList::remoteLTKEntryForDeviceID(const DeviceID& deviceID) const {
    const auto found = entries_.find(deviceID);
    return found == entries_.end() ? Entry() : found->second;
}

std::set<RemoteLTKList::DeviceID> RemoteLTKList::signedDevices(LTKView view) const {
    std::set<DeviceID> devices;
    for (const auto& [deviceID, entry] : entries_)
        if (entry.in(view).key) devices.insert(deviceID);
    return devices;
}

std::string RemoteLTKList::description() const {
    std::vector<std::string> devices;
    for (const auto& [deviceID, entry] : entries_) devices.push_back(deviceID);
    return SFCompactStringFromCollection(devices);
}

std::optional<Bytes> RemoteLTKList::remoteLTKForDeviceID(const DeviceID& deviceID) {
    if (const auto known = preferredRemoteLTKForDeviceID_.find(deviceID); known != preferredRemoteLTKForDeviceID_.end())
        return known->second;
    const std::optional<Bytes> key = preferredKeyOf(remoteLTKEntryForDeviceID(deviceID), deviceID);
    if (key) preferredRemoteLTKForDeviceID_[deviceID] = *key;
    return key;
}

bool RemoteLTKList::hashMatchesAnyRemoteLTKForDeviceID(const DeviceID& deviceID, ByteView hash, bool* isPreferred) {
    if (isPreferred) *isPreferred = false;
    const std::optional<Bytes> preferred = remoteLTKForDeviceID(deviceID);
    if (!preferred) return false;
    const Entry entry = remoteLTKEntryForDeviceID(deviceID);
    for (const Copy& copy : {entry.legacy, entry.modern}) {
        if (!copy.hash || !std::ranges::equal(*copy.hash, hash)) continue;
        if (isPreferred) *isPreferred = copy.key == preferred;
        return true;
    }
    return false;
}

std::int32_t RemoteLTKList::ltkSyncStatusForDeviceID(const DeviceID& deviceID, const std::optional<Bytes>& hash,
                                                     LTKView view) const {
    enum : std::int32_t { noKey, undecided, different, inStep };
    const Copy copy = remoteLTKEntryForDeviceID(deviceID).in(view);
    if (!copy.key) {
        if (hash && hash == copy.hash) auto_unlock_log.fault("Hash exists but key missing");
        return noKey;
    }
    if (!hash || !copy.hash) return undecided;
    return hash == copy.hash ? inStep : different;
}
