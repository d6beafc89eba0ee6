/*
 * Answers hash lookups from staged entries first and then from a file that is replaced as a whole.
 * load() must come first and either writes a new file or opens the present one. Staging changes
 * memory alone; persistNowIfNeeded() merges it with the file's surviving records, swaps file and
 * reader, and then clears the contact store's history up to the collected anchors. That order lets
 * a crash before the end be made good from the history.
 */
#include "Daemon/hashes/SDFlicketHashStoreCDB.h"

#include <algorithm>

#include "Daemon/hashes/HashingLog.h"

Result<void> SDFlicketHashStoreCDB::checkUsable() const {
    if (!initialized_) return hashError(SDFlicketHashError::storeUninitialized);
    if (destroyed_) return hashError(SDFlicketHashError::storeDestroyed);
    return {};
}

// Whether the contact's records in the file are about to be replaced or removed.
bool SDFlicketHashStoreCDB::isSuperseded(const std::string& id) const {
    return stagedAddedIDs_.contains(id) || stagedDeletedIDs_.contains(id);
}

// The flag is set before the work, so a failed load is not repeated by a second call.
Result<void> SDFlicketHashStoreCDB::load(const SDFlicketHashStoreInitializationOption& option) {
    if (std::exchange(initialized_, true)) {
        hashing_log("load called twice on SDFlicketHashStoreCDB");
        return {};
    }
    TRY(ensureHashDBFolder(location_.folder));
    if (const auto* created = std::get_if<CreateNewStoreAndPersist>(&option))
        return initializeNewStore(created->entries);
    reader_ = TRY(keyValueFile::Reader::open(location_.file));
    return {};
}

// Passing an error code keeps this from throwing; a check that fails counts as no file.
bool SDFlicketHashStoreCDB::storePreviouslyExisted() const {
    std::error_code problem;
    return std::filesystem::exists(location_.file, problem);
}

Result<void> SDFlicketHashStoreCDB::initializeNewStore(const HashEntries& entries) {
    // Writes no file and leaves the anchors alone; lookups then find nothing but what is staged.
    if (entries.empty()) {
        hashing_log("initializeNewStore: persisting.isEmpty - bailing");
        reader_ = keyValueFile::Reader::ofNothing();
        return {};
    }
    Records records;
    for (const SDFlicketHashStoreEntry& entry : entries) encodeRecords(entry, records);
    TRY(replaceFileAndReader(records));
    consumeAnchors();
    hashing_log("initializeNewStore consuming anchors!");
    return {};
}

// Staging one entry hides all records of that contact in the file, so the caller must stage every
// address it still has. Moving the identifier from the deleted to the added set keeps the two
// apart without bringing the old records back.
Result<void> SDFlicketHashStoreCDB::stage(const HashEntries& additions) {
    TRY(checkUsable());
    for (const SDFlicketHashStoreEntry& entry : additions) {
        stagedDeletedIDs_.erase(entry.value.id);
        stagedAddedIDs_.insert(entry.value.id);
        stagedAdditions_.push_back(entry);
    }
    return {};
}

Result<void> SDFlicketHashStoreCDB::stageDeletingAllEntriesForContactID(const std::string& id) {
    TRY(checkUsable());
    hashing_log(logLevel::debug, "deletingAllEntriesForContactID: %@", id);
    // Entries are searched only if the contact has staged ones. The identifier is marked as
    // deleted in either case, as the file may hold older records.
    if (stagedAddedIDs_.erase(id))
        std::erase_if(stagedAdditions_, [&](const SDFlicketHashStoreEntry& entry) { return entry.value.id == id; });
    stagedDeletedIDs_.insert(id);
    return {};
}

Result<void> SDFlicketHashStoreCDB::persistNowIfNeeded() {
    TRY(checkUsable());
    // Counts entries plus deleted contacts: two new addresses and one removed contact make 3.
    const std::size_t changes = stagedAdditions_.size() + stagedDeletedIDs_.size();
    if (changes == 0) {
        hashing_log("persistNowIfNeeded - Nothing to persist.");
        return {};
    }
    hashing_log("persistNowIfNeeded - %d changes to persist.", changes);
    const Records records = TRY(recordsAfterStagedChanges());
    TRY(replaceFileAndReader(records));
    clearStagedChanges();
    consumeAnchors();
    hashing_log("Persisting finished.");
    return {};
}

// The staged ones come first, as in a lookup, so that a shared address gives the same contact after the write.
Result<SDFlicketHashStoreCDB::Records> SDFlicketHashStoreCDB::recordsAfterStagedChanges() {
    Records records;
    // Skips a contact and address staged twice, which would otherwise give duplicate records.
    std::set<ContactIDAndField> written;
    for (const SDFlicketHashStoreEntry& entry : stagedAdditions_)
        if (written.insert(entry.value).second) encodeRecords(entry, records);

    TRY(reader_.walkAll([&](ByteView key, ByteView value) -> Result<bool> {
        // The key's length tells the two kinds of record apart: a short hash leads to a value that
        // also carries the last medium byte, a longer key to a plain one. A value that does not
        // decode fails the whole merge, before the file is touched.
        const bool isMedium = key.size() == ShortHash::size;
        const ContactIDAndField stored = isMedium ? TRY(decodeMediumValue(value)).value : TRY(decodeRecordValue(value));
        if (!isSuperseded(stored.id)) records.push_back({{key.begin(), key.end()}, {value.begin(), value.end()}});
        return true;
    }));
    return records;
}

Result<void> SDFlicketHashStoreCDB::replaceFileAndReader(const Records& records) {
    TRY(keyValueFile::write(location_.file, records));
    reader_ = TRY(keyValueFile::Reader::open(location_.file));
    return {};
}

// A history that stays is applied once more, to the same effect.
void SDFlicketHashStoreCDB::consumeAnchors() {
    // A failure keeps the whole set for the next write, including anchors already cleared.
    for (const ChangeAnchor& anchor : anchors_)
        if (const auto cleared = contactStore_.clearChangeHistory(ContactStoreChangeRegisterIdentifier, anchor);
            !cleared)
            return hashing_log(logLevel::error, "Failed to clear the change history: %{public}@", cleared.error());
    anchors_.clear();
}

// Lets go of the reader before removing the file. A file that is already gone counts as success,
// and so does a second call.
Result<void> SDFlicketHashStoreCDB::destroy() {
    if (std::exchange(destroyed_, true)) return {};
    reader_ = {};
    if (unlink(location_.file.c_str()) == 0) return {};
    if (errno != ENOENT) return errnoError(errno, location_.file.native());
    hashing_log("No (%{public}@) hash store to destroy.", *this);
    return {};
}

void SDFlicketHashStoreCDB::clearStagedChanges() {
    stagedAdditions_.clear();
    stagedAddedIDs_.clear();
    stagedDeletedIDs_.clear();
}

// The anchors must go too: a later write would otherwise clear the history of changes that were
// dropped here.
void SDFlicketHashStoreCDB::clearUnpersistedChanges() {
    clearStagedChanges();
    anchors_.clear();
}

SDFlicketHashStore::Lookup SDFlicketHashStoreCDB::lookup(const LongHash& hash) {
    TRY(checkUsable());
    for (const SDFlicketHashStoreEntry& entry : stagedAdditions_)
        if (entry.longHash == hash) return entry.value;

    std::optional<ContactIDAndField> found;
    // An address shared by contacts has several values under one hash, so the walk goes on past
    // superseded ones and stops at the first that counts.
    TRY(reader_.walkValues(hash.bytes(), [&](ByteView, ByteView value) -> Result<bool> {
        const ContactIDAndField stored = TRY(decodeRecordValue(value));
        if (!isSuperseded(stored.id)) found = stored;
        return !found;
    }));
    return found;
}

SDFlicketHashStore::Lookup SDFlicketHashStoreCDB::lookup(const MediumHash& hash) {
    TRY(checkUsable());
    for (const SDFlicketHashStoreEntry& entry : stagedAdditions_)
        if (entry.mediumHash == hash) return entry.value;

    std::optional<ContactIDAndField> found;
    // The file is keyed by the short hash, which unrelated addresses can share, so the third byte
    // is compared with the one kept in each value.
    TRY(reader_.walkValues(hash.shortHash.bytes(), [&](ByteView, ByteView value) -> Result<bool> {
        const MediumValue stored = TRY(decodeMediumValue(value));
        if (stored.lastMediumByte == hash.lastMediumByte && !isSuperseded(stored.value.id)) found = stored.value;
        return !found;
    }));
    return found;
}

Result<bool> SDFlicketHashStoreCDB::contains(ShortHash hash) {
    TRY(checkUsable());
    if (std::ranges::any_of(stagedAdditions_, [&](const auto& entry) { return entry.hasShortHash(hash); })) return true;
    // Asks for the key alone and decodes no value, so it cannot tell whose record it is.
    return reader_.contains(hash.bytes());
}
