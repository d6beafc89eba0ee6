// How the contact hash manager follows the contact store.

#include "Daemon/hashes/HashingLog.h"
#include "Daemon/hashes/SDFlicketContactHashManager.h"
#include "Daemon/status/ContactForms.h"

namespace {

// In the daemon's defaults: the address book and the country that the hash file was built for. A new book has no
// history of the old one's contacts, and another country reads the same numbers differently.
constexpr std::string_view hashesSourceKey = "HashesSourceKey";

const char* word(bool flag) { return flag ? "true" : "false"; }

// One contact that cannot be stored must not cost the user all the others.
HashEntries storableEntries(const Contact& contact, std::string_view country) {
    auto entries = hashEntriesForContact(contact, country);
    if (!entries) hashing_log(logLevel::error, "Skip contact %@ (%{public}@)", contact.identifier, entries.error());
    return std::move(entries).valueOr({});
}

}  // namespace

void SDFlicketContactHashManager::followContacts() {
    if (!contactStore_.registerChangeHistoryClientIdentifier(ContactStoreChangeRegisterIdentifier))
        hashing_log(logLevel::fault, "registerChangeHistoryClientIdentifier failed");
    _hashesNeedUpdating(Force::no);
}

void SDFlicketContactHashManager::_hashesNeedUpdating(Force rebuild) {
    hashing_log("_hashesNeedUpdating called. forceRebuild: %{public}s", word(rebuild == Force::yes));
    Result<void> updated;
    hashManagerQ_->engine.blocking([&] { updated = updateHashes(rebuild); });
    hashesAreCorrect_ = static_cast<bool>(updated);
    setDefault(hashesAreCorrectKey, hashesAreCorrect_);
    if (updated) return;

    if (!hashDB_->destroy()) hashing_log(logLevel::error, "hashDB destruction failed");
    if (storeKind_ == StoreKind::inMemory)
        return hashing_log(logLevel::fault, "Updating hashes with in-memory store failed (%{public}@)",
                           updated.error());
    hashing_log(logLevel::error, "Updating hashes failed, replacing with in-memory store (%{public}@)",
                updated.error());
    replaceStore(StoreKind::inMemory);
    _hashesNeedUpdating(Force::no);
}

Result<void> SDFlicketContactHashManager::updateHashes(Force rebuild) {
    hashing_log("updateHashes called");
    // Changes are applied on top of what is persisted, and of the in-memory store nothing is. So that needs no history,
    // which a full disk may refuse.
    const bool inMemory = storeKind_ == StoreKind::inMemory;
    const ChangeHistory history =
        inMemory ? ChangeHistory{} : TRY(contactStore_.changeHistory(ContactStoreChangeRegisterIdentifier));

    const bool forceRebuild = rebuild == Force::yes;
    const std::string source = history.latestChangeAnchor.database + " " + activeCountryCode();
    const bool changesTruncated = history.changesTruncated || defaults_.text(hashesSourceKey) != source;
    const bool storeIsNew = !hashDB_->storePreviouslyExisted();
    const bool hashesFailedToUpdate = !flag(hashesAreCorrectKey);
    const bool regenerateEntireDB = forceRebuild || changesTruncated || storeIsNew || hashesFailedToUpdate || inMemory;
    hashing_log(
        "regenerateEntireDB = %{public}s\n--\nforceRebuild: %{public}s\nchangesTruncated: %{public}s\n"
        "storeIsNew: %{public}s\nhashesFailedToUpdate: %{public}s",
        word(regenerateEntireDB), word(forceRebuild), word(changesTruncated), word(storeIsNew),
        word(hashesFailedToUpdate));
    hashing_log("Change anchor: %{public}@", history.latestChangeAnchor);

    TRY(regenerateEntireDB ? rebuildStore(history) : applyChanges(history));
    if (!inMemory) setDefault(hashesSourceKey, source);
    hashing_log("updateHashes finished.");
    return {};
}

Result<void> SDFlicketContactHashManager::rebuildStore(const ChangeHistory& history) {
    TRY(hashDB_->destroy());
    replaceStore(storeKind_);

    const std::string country = activeCountryCode();
    HashEntries entries;
    std::size_t count = 0;
    TRY(contactStore_.enumerateContacts(ContactHashableKeysToFetch(), [&](const Contact& contact) {
        ++count;
        if (isMeCard(contact.identifier))
            hashing_log("Skip meCard");
        else
            for (auto& entry : storableEntries(contact, country)) entries.push_back(std::move(entry));
        return true;
    }));
    if (count == 0) hashing_log("No Contacts in database");
    hashing_log("Contacts db count: %d", count);

    hashDB_->addAnchorToConsumeOnPersist(history.latestChangeAnchor);
    return hashDB_->load(CreateNewStoreAndPersist{std::move(entries)});
}

Result<void> SDFlicketContactHashManager::applyChanges(const ChangeHistory& history) {
    TRY(hashDB_->load(LoadFromDiskIfNecessary{}));
    hashDB_->clearUnpersistedChanges();  // the history holds them all
    hashDB_->addAnchorToConsumeOnPersist(history.latestChangeAnchor);
    // The first run comes before the me card is known, so the file may hold the card as it was then.
    if (meCardInfo_) TRY(hashDB_->stageDeletingAllEntriesForContactID(meCardInfo_->card.identifier));

    const std::string country = activeCountryCode();
    ChangeCounts counts;
    Result<void> staged;
    TRY(contactStore_.enumerateContactChanges(history, ContactHashableKeysToFetch(), [&](const ContactChange& change) {
        staged = stageChange(change, country, counts);
        return static_cast<bool>(staged);
    }));
    TRY(staged);
    hashing_log("Finished enumerateContactChangesWithKeys.\nnumUpdates: %d\nnumDeletes: %d\nnumAdds: %d\nnumOther: %d",
                counts.numUpdates, counts.numDeletes, counts.numAdds, counts.numOther);

    numUnpersisted_ = counts.numUpdates + counts.numDeletes + counts.numAdds;
    setDefault(hashesDirtyKey, numUnpersisted_ != 0);
    return schedulePersist(Force::no);
}

// An addition or update without its contact is passed over: the deletion follows.
Result<void> SDFlicketContactHashManager::stageChange(const ContactChange& change, std::string_view country,
                                                      ChangeCounts& counts) {
    if (isMeCard(change.identifier)) {
        hashing_log("Skip meCard change");
        return {};
    }
    switch (change.type) {
        case ContactChange::Type::added:
            if (!change.contact) return {};
            ++counts.numAdds;
            return hashDB_->stage(storableEntries(*change.contact, country));
        case ContactChange::Type::updated:
            if (!change.contact) return {};
            ++counts.numUpdates;
            TRY(hashDB_->stageDeletingAllEntriesForContactID(change.identifier));
            return hashDB_->stage(storableEntries(*change.contact, country));
        case ContactChange::Type::deleted:
            ++counts.numDeletes;
            return hashDB_->stageDeletingAllEntriesForContactID(change.identifier);
    }
    hashing_log("Not handling contact change type: %d", change.type);
    ++counts.numOther;
    return {};
}

void SDFlicketContactHashManager::_updateMeCard(const Contact& card) {
    hashing_log("Adding meCard: %@", card);
    const std::optional<MeCardInfo> former = std::exchange(meCardInfo_, std::nullopt);
    if (auto entries = hashEntriesForContact(card, activeCountryCode()))
        meCardInfo_ = MeCardInfo{card, *std::move(entries)};
    else
        hashing_log(logLevel::error, "Error: failed to process meCard(%@) because (%{public}@)", card, entries.error());

    // The former card was kept out of the store, and is an ordinary contact from now on.
    if (former && !isMeCard(former->card.identifier) && contactStore_.contact(former->card.identifier, {}).valueOr({}))
        _hashesNeedUpdating(Force::yes);
}

bool SDFlicketContactHashManager::isMeCard(std::string_view identifier) const {
    return meCardInfo_ && meCardInfo_->card.identifier == identifier;
}
