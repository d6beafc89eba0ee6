#pragma once

#include "Daemon/hashes/HashFile.h"
#include "Daemon/hashes/SDFlicketHashStore.h"

// The store in the contact hash file. Every write makes a whole new file of the staged records and the surviving ones.
// Until that is in place and open, what is staged stays staged, so a failed write loses nothing and changes no answer.
class SDFlicketHashStoreCDB final : public SDFlicketHashStore {
public:
    explicit SDFlicketHashStoreCDB(ContactStore& contactStore) : contactStore_(contactStore) {}
    std::string description() const override { return "SDFlicketHashStoreCDB"; }

    Result<void> load(const SDFlicketHashStoreInitializationOption& option) override;
    bool storePreviouslyExisted() const override;

    Result<void> stage(const HashEntries& additions) override;
    Result<void> stageDeletingAllEntriesForContactID(const std::string& id) override;
    void addAnchorToConsumeOnPersist(const ChangeAnchor& anchor) override { anchors_.insert(anchor); }
    Result<void> persistNowIfNeeded() override;
    Result<void> destroy() override;
    void clearUnpersistedChanges() override;

    Lookup lookup(const LongHash& hash) override;
    Lookup lookup(const MediumHash& hash) override;
    Result<bool> contains(ShortHash hash) override;  // also true for a contact whose deletion is only staged

private:
    using Records = std::vector<keyValueFile::Record>;

    Result<void> checkUsable() const;
    bool isSuperseded(const std::string& id) const;
    Result<void> initializeNewStore(const HashEntries& entries);
    Result<Records> recordsAfterStagedChanges();
    Result<void> replaceFileAndReader(const Records& records);
    void consumeAnchors();
    void clearStagedChanges();

    const CDBDatabaseInfo location_ = cdbDatabaseInfo();
    keyValueFile::Reader reader_;
    std::set<ChangeAnchor> anchors_;
    HashEntries stagedAdditions_;
    std::set<std::string> stagedAddedIDs_;    // those of stagedAdditions_
    std::set<std::string> stagedDeletedIDs_;  // never one of stagedAddedIDs_
    bool initialized_ = false, destroyed_ = false;
    ContactStore& contactStore_;
};
