#include "Daemon/auto-unlock-keys/PairingRecords.h"

#include "Daemon/auto-unlock-keys/AutoUnlockFiles.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/settings/SettingsFile.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/Logs.h"

namespace {

Path pairingRecordsPath() { return autoUnlockFolderPath() / "pairing-records.plist"; }

void removeFile(const Path& path) {
    std::error_code failure;
    std::filesystem::remove(path, failure);
    if (failure) auto_unlock_log.error("Failed to delete %@: %@", path, errnoError(failure.value()));
}

}  // namespace

PairingRecords::PairingRecords(std::function<void()> changed) : changed_(std::move(changed)) {
    const Dictionary entries = readAtStart(pairingRecordsPath(), "Error loading watch ID to pairing record: %@");
    for (const Entry& entry : entries)
        if (const auto* fields = entry.value.as<Dictionary>())
            table_[entry.key] = recordFields::decode<Record>(*fields);
    if (entries.empty()) migrateLegacyWatchIDToCompanionIDs();
}

void PairingRecords::migrateLegacyWatchIDToCompanionIDs() {
    const Path byWatch = autoUnlockFolderPath() / "watch-companion-mapping.plist",
               byCompanion = SDSharingLibraryFolderPath() / "companion-paired-devices.plist";
    const Dictionary companions = readAtStart(byWatch, "Error loading watch ID to companion ID file: %@"),
                     watches = readAtStart(byCompanion, "Error loading companion IDs file: %@");
    for (const Entry& entry : companions)
        if (const auto* companionID = entry.value.as<std::string>()) table_[entry.key] = {*companionID};
    for (const Entry& entry : watches)
        if (const auto* watchID = entry.value.as<std::string>()) table_[*watchID] = {entry.key};
    if (table_.empty() || !saveWatchIDsToPairingRecords()) return;
    if (!companions.empty()) removeFile(byWatch);
    if (!watches.empty()) removeFile(byCompanion);
}

std::vector<PairingRecords::DeviceID> PairingRecords::allPairedWatchDeviceIDs() const {
    const std::lock_guard lock(mutex_);
    std::vector<DeviceID> watchIDs;
    for (const auto& [watchID, record] : table_) watchIDs.push_back(watchID);
    return watchIDs;
}

PairingRecords::Record PairingRecords::recordFor(const DeviceID& watchID) const {
    const std::lock_guard lock(mutex_);
    return table_.contains(watchID) ? table_.at(watchID) : Record();
}

bool PairingRecords::change(const std::function<void(Table&)>& change) {
    std::unique_lock lock(mutex_);
    const std::size_t before = table_.size();
    change(table_);
    const bool saved = saveWatchIDsToPairingRecords();
    // A full disk can still lose a file. Better that a restart finds no watch turned on than one that was turned off.
    if (!saved && table_.size() < before) removeFile(pairingRecordsPath());
    lock.unlock();
    if (changed_) changed_();
    return saved;
}

bool PairingRecords::setCompanionID(const DeviceID& companionID, const DeviceID& watchID) {
    return change([&](Table& table) { table[watchID].companionID = companionID; });
}

bool PairingRecords::setPairingID(const std::string& pairingID, const DeviceID& watchID) {
    return change([&](Table& table) { table[watchID].pairingID = pairingID; });
}

bool PairingRecords::removeCompanionIDForWatchID(const DeviceID& watchID) {
    return change([&](Table& table) { table[watchID].companionID.reset(); });
}

bool PairingRecords::removePairingIDForWatchID(const DeviceID& watchID) {
    return change([&](Table& table) { table[watchID].pairingID.reset(); });
}

bool PairingRecords::removePairingRecordForWatchID(const DeviceID& watchID) {
    return change([&](Table& table) { table.erase(watchID); });
}

bool PairingRecords::saveWatchIDsToPairingRecords() {
    Dictionary entries;
    for (const auto& [watchID, record] : table_) entries[watchID] = recordFields::encode(record);
    const SettingsFile file(pairingRecordsPath(), WhenDamaged::startAfresh);
    const auto saved = file.update([&](Dictionary& stored) { stored = entries; });
    if (!saved) {
        auto_unlock_log.error("Error persisting watch ID to pairing record: %@", saved.error());
        saving_.failed();
    } else {
        auto_unlock_log.debug("Saved watch ID to pairing record: %@", entries);
        saving_.succeeded();
    }
    return static_cast<bool>(saved);
}
