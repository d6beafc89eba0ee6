#include "Daemon/hashes/SDFlicketHashStoreInMemory.h"

#include "Daemon/hashes/HashingLog.h"

namespace {

template <class Hash>
std::optional<ContactIDAndField> valueIn(const std::map<Hash, ContactIDAndField>& table, const Hash& hash) {
    const auto found = table.find(hash);
    return found == table.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace

SDFlicketHashStoreInMemory::SDFlicketHashStoreInMemory() {
    hashing_log(logLevel::fault, "SDFlicketHashStoreInMemory is not validated");
}

Result<void> SDFlicketHashStoreInMemory::load(const SDFlicketHashStoreInitializationOption& option) {
    const auto* created = std::get_if<CreateNewStoreAndPersist>(&option);
    if (std::exchange(initialized_, true) || !created) return {};
    storePreviouslyExisted_ = true;
    return stage(created->entries);
}

Result<void> SDFlicketHashStoreInMemory::stage(const HashEntries& additions) {
    for (const SDFlicketHashStoreEntry& entry : additions) {
        longToEntry_[entry.longHash] = entry.value;
        if (!entry.mediumHash) continue;
        medToEntry_[*entry.mediumHash] = entry.value;
        shorts_.insert(entry.mediumHash->shortHash);
    }
    return {};
}

Result<void> SDFlicketHashStoreInMemory::stageDeletingAllEntriesForContactID(const std::string& id) {
    const auto belongs = [&](const auto& row) { return row.second.id == id; };
    for (const auto& row : medToEntry_)
        if (belongs(row)) shorts_.erase(row.first.shortHash);
    std::erase_if(longToEntry_, belongs);
    std::erase_if(medToEntry_, belongs);
    return {};
}

Result<void> SDFlicketHashStoreInMemory::destroy() {
    clearUnpersistedChanges();
    return {};
}

void SDFlicketHashStoreInMemory::clearUnpersistedChanges() {
    longToEntry_.clear();
    medToEntry_.clear();
    shorts_.clear();
}

SDFlicketHashStore::Lookup SDFlicketHashStoreInMemory::lookup(const LongHash& hash) {
    return valueIn(longToEntry_, hash);
}

SDFlicketHashStore::Lookup SDFlicketHashStoreInMemory::lookup(const MediumHash& hash) {
    return valueIn(medToEntry_, hash);
}
