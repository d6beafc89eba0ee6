#include "Daemon/auto-unlock-keys/PairingRecords.h"

#include "Daemon/status/FileHelpers.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/Logs.h"

namespace {

AutoUnlockFile pairingRecordsFile() {
    return {.path = autoUnlockFolderPath() / "pairing-records.plist",
            .loadFailed = "Error loading watch ID to pairing record: %@",
            .decodeFailed = "Error deserializing watch ID to pairing record: %@",
            .encodeFailed = "Error serializing watch ID to pairing record: %@",
            .saveFailed = "Error persisting watch ID to pairing record: %@",
            .removeFailed = "Failed to delete watch ID to pairing record (path: %@, error: %@)"};
}

AutoUnlockFile legacyCompanionsByWatchFile() {
    return {.path = autoUnlockFolderPath() / "watch-companion-mapping.plist",
            .loadFailed = "Error loading watch ID to companion ID file: %@",
            .decodeFailed = "Error deserializing watch ID to companion ID mapping: %@",
            .removeFailed = "Failed to delete legacy watch to companion id file (path: %@, error: %@)"};
}

AutoUnlockFile legacyWatchesByCompanionFile() {
    return {.path = SDSharingLibraryFolderPath() / "companion-paired-devices.plist",
            .loadFailed = "Error loading companion IDs file: %@",
            .decodeFailed = "Error deserializing companion IDs: %@",
            .removeFailed = "Failed to delete legacy companion id file (path: %@, error: %@)"};
}

}  // namespace

void PairingRecords::loadWatchIDsToPairingRecords() {
    const std::lock_guard lock(mutex_);
    const AutoUnlockFile::Content content = pairingRecordsFile().load();
    if (content.state == AutoUnlockFile::State::unreadable) return;
    if (content.state == AutoUnlockFile::State::damaged && !pairingRecordsFile().keepAside()) return;
    Table& table = table_.emplace();
    for (const Entry& entry : content.entries)
        if (const auto* fields = entry.value.as<Dictionary>()) table[entry.key] = recordFields::decode<Record>(*fields);
    if (content.state == AutoUnlockFile::State::missing) migrateLegacyWatchIDToCompanionIDs();
}

void PairingRecords::migrateLegacyWatchIDToCompanionIDs() {
    const AutoUnlockFile byWatch = legacyCompanionsByWatchFile(), byCompanion = legacyWatchesByCompanionFile();
    const AutoUnlockFile::Content companions = byWatch.load(), watches = byCompanion.load();
    const bool hasCompanions = companions.state == AutoUnlockFile::State::read;
    const bool hasWatches = watches.state == AutoUnlockFile::State::read;
    if (hasCompanions) auto_unlock_log.debug("Loaded watch ID to companion ID mapping: %@", companions.entries);
    if (hasWatches) auto_unlock_log.notice("Loaded companion IDs: %@", watches.entries);

    for (const Entry& entry : companions.entries)
        if (const auto* companionID = entry.value.as<std::string>()) (*table_)[entry.key] = {*companionID};
    for (const Entry& entry : watches.entries)
        if (const auto* watchID = entry.value.as<std::string>()) (*table_)[*watchID] = {entry.key};
    const bool saved = saveWatchIDsToPairingRecords();
    if (saved && hasCompanions) byWatch.remove();
    if (saved && hasWatches) byCompanion.remove();
}

bool PairingRecords::isLoaded() const {
    const std::lock_guard lock(mutex_);
    return table_.has_value();
}

std::vector<PairingRecords::DeviceID> PairingRecords::allPairedWatchDeviceIDs() const {
    const std::lock_guard lock(mutex_);
    std::vector<DeviceID> watchIDs;
    if (table_)
        for (const auto& [watchID, record] : *table_) watchIDs.push_back(watchID);
    return watchIDs;
}

PairingRecords::Record PairingRecords::recordFor(const DeviceID& watchID) const {
    const std::lock_guard lock(mutex_);
    return table_ && table_->contains(watchID) ? table_->at(watchID) : Record();
}

bool PairingRecords::change(const std::function<void(Table&)>& change) {
    std::unique_lock lock(mutex_);
    const std::size_t before = table_ ? table_->size() : 0;
    if (table_) change(*table_);
    const bool saved = saveWatchIDsToPairingRecords();
    // A full disk can still lose a file. Better that a restart finds no watch turned on than one that was turned off.
    if (!saved && table_ && table_->size() < before) pairingRecordsFile().remove();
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
    std::optional<Dictionary> entries;
    if (table_) {
        entries.emplace();
        for (const auto& [watchID, record] : *table_) (*entries)[watchID] = recordFields::encode(record);
    }
    const bool saved = pairingRecordsFile().save(entries);
    if (saved) {
        auto_unlock_log.debug("Saved watch ID to pairing record: %@", entries);
        saving_.succeeded();
    } else if (table_) {
        saving_.failed();
    }
    return saved;
}
