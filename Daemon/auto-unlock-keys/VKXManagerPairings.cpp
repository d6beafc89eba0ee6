#include "Daemon/auto-unlock-keys/PairingRecords.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "vuvidir/Logs.h"

void SDAutoUnlockVKXManager::loadWatchIDsToPairingRecords() {
    if (role_ == AutoUnlockRole::lock) locked([this] { pairingRecords_->loadWatchIDsToPairingRecords(); });
}

void SDAutoUnlockVKXManager::reloadPairingRecordsIfNeeded() {
    if (locked([this] { return pairingRecords_->isLoaded(); })) return;
    auto_unlock_log.notice("Reloading pairing records");
    loadWatchIDsToPairingRecords();
    enabledDevicesMayHaveChanged();
}

std::vector<std::string> SDAutoUnlockVKXManager::allPairedWatchDeviceIDs() {
    return locked([this] { return pairingRecords_->allPairedWatchDeviceIDs(); });
}

std::optional<std::string> SDAutoUnlockVKXManager::companionIDForWatchID(const DeviceID& watchID) {
    return locked([&] { return pairingRecords_->recordFor(watchID).companionID; });
}

std::optional<std::string> SDAutoUnlockVKXManager::pairingIDForWatchID(const DeviceID& watchID) {
    return locked([&] { return pairingRecords_->recordFor(watchID).pairingID; });
}

template <class Change>
bool SDAutoUnlockVKXManager::changePairingRecords(Change change) {
    const bool saved = locked([&] { return pairingRecords_->change(change); });
    enabledDevicesMayHaveChanged();
    return saved;
}

bool SDAutoUnlockVKXManager::setCompanionID(const DeviceID& companionID, const DeviceID& watchID) {
    return changePairingRecords([&](auto& table) { table[watchID].companionID = companionID; });
}

bool SDAutoUnlockVKXManager::setPairingID(const std::string& pairingID, const DeviceID& watchID) {
    return changePairingRecords([&](auto& table) { table[watchID].pairingID = pairingID; });
}

void SDAutoUnlockVKXManager::removeCompanionIDForWatchID(const DeviceID& watchID) {
    changePairingRecords([&](auto& table) { table[watchID].companionID.reset(); });
}

void SDAutoUnlockVKXManager::removePairingIDForWatchID(const DeviceID& watchID) {
    changePairingRecords([&](auto& table) { table[watchID].pairingID.reset(); });
}

void SDAutoUnlockVKXManager::removePairingRecordForWatchID(const DeviceID& watchID) {
    changePairingRecords([&](auto& table) { table.erase(watchID); });
}
