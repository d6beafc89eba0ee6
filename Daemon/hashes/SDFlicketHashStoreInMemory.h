#pragma once

#include <map>

#include "Daemon/hashes/SDFlicketHashStore.h"

// The store to fall back on when the file fails. It cannot fail, changes take effect at once, and all that it holds
// counts as unpersisted. It keeps one contact for each hash, so a deletion may take another contact's hash along.
class SDFlicketHashStoreInMemory final : public SDFlicketHashStore {
public:
    SDFlicketHashStoreInMemory();
    std::string description() const override { return "SDFlicketHashStoreInMemory"; }

    Result<void> load(const SDFlicketHashStoreInitializationOption& option) override;
    bool storePreviouslyExisted() const override { return storePreviouslyExisted_; }

    Result<void> stage(const HashEntries& additions) override;
    Result<void> stageDeletingAllEntriesForContactID(const std::string& id) override;
    void addAnchorToConsumeOnPersist(const ChangeAnchor&) override {}
    Result<void> persistNowIfNeeded() override { return {}; }
    Result<void> destroy() override;
    void clearUnpersistedChanges() override;

    Lookup lookup(const LongHash& hash) override;
    Lookup lookup(const MediumHash& hash) override;
    Result<bool> contains(ShortHash hash) override { return shorts_.contains(hash); }

private:
    std::map<LongHash, ContactIDAndField> longToEntry_;
    std::map<MediumHash, ContactIDAndField> medToEntry_;
    std::set<ShortHash> shorts_;
    bool initialized_ = false;
    bool storePreviouslyExisted_ = false;
};
