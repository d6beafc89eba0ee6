#pragma once

#include "Daemon/hashes/SDFlicketHashStore.h"
#include "Daemon/status/Providers.h"
#include "Daemon/status/PushTimer.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/SFTokenBucket.h"

// A distributed notification that has the staged changes written at once.
inline constexpr std::string_view forceFlicketHashPersistName = "com.velmar.conveyd.forceFlicketHashPersist";

// In the daemon's defaults: whether the last update succeeded, and whether changes are staged but not yet written.
inline constexpr std::string_view hashesAreCorrectKey = "hashesAreCorrectKey";
inline constexpr std::string_view hashesDirtyKey = "UserDefaultsHashesDirtyKey";

// Keeps the hashes of the user's contacts current, decides when they are written, and answers whether hashes heard from
// a nearby device belong to a contact. The status monitor makes it after the first unlock, and it lives as long as the
// program. Its state belongs to its own queue; its public functions are for any other. The queries wait for that
// queue, and answer a failure as "not found".
class SDFlicketContactHashManager final : public ContactHashes,
                                          public std::enable_shared_from_this<SDFlicketContactHashManager> {
public:
    static std::shared_ptr<SDFlicketContactHashManager> shared();
    static ContactKeys GeneralContactKeysToFetch();
    static ContactKeys ContactHashableKeysToFetch();

    SDFlicketContactHashManager();
    void published();

    void activate() override;
    void hashesNeedUpdating() override;
    void forcePersistNow();
    void updateMeCard(Contact card) override;
    bool acquireTokenForIdentifier(std::uint64_t identifier) override;  // does not wait

    std::optional<Contact> contactForCombinedHash(std::string_view combinedHash) override;
    std::optional<std::string> addressOrNumForHash(std::string_view combinedHash) override;
    std::optional<std::string> contactIdentifierForMediumHashes(ByteView hashes) override;
    bool contactsContainsShortHashes(ByteView hashes) override;
    std::optional<Contact> contactOrFakeMeCardWithIdentifier(const std::string& identifier);

private:
    enum class Force { no, yes };
    enum class StoreKind { file, inMemory };

    // The user's own hashes are held here and not in the store.
    struct MeCardInfo {
        Contact card;
        HashEntries entries;
    };
    struct ChangeCounts {
        std::uint64_t numUpdates = 0, numDeletes = 0, numAdds = 0, numOther = 0;
    };

    // SDFlicketContactHashManager.cpp
    Task whileAlive(Task task);
    void asyncIfActivated(const char* operation, Task task);
    void _activate();
    void replaceStore(StoreKind kind);
    Result<void> schedulePersist(Force force);
    void persistTimerFired();
    bool flag(std::string_view key) const;
    void setDefault(std::string_view key, const Value& value) const;

    // HashUpdates.cpp
    void followContacts();
    void _hashesNeedUpdating(Force rebuild);
    Result<void> updateHashes(Force rebuild);
    Result<void> rebuildStore(const ChangeHistory& history);
    Result<void> applyChanges(const ChangeHistory& history);
    Result<void> stageChange(const ContactChange& change, std::string_view country, ChangeCounts& counts);
    void _updateMeCard(const Contact& card);
    bool isMeCard(std::string_view identifier) const;

    // HashQueries.cpp
    template <class T>
    T query(const char* operation, const char* subject, const std::function<Result<T>()>& body);
    template <class Hash>
    SDFlicketHashStore::Lookup firstMatch(const std::vector<Hash>& hashes);
    SDFlicketHashStore::Lookup lookUpCombinedHash(std::string_view combinedHash);
    Result<bool> containsShortHash(ShortHash hash);
    std::optional<Contact> contactWithIdentifier(const std::string& identifier);

    const std::shared_ptr<Queue> hashManagerQ_;
    const Defaults defaults_;
    SFTokenBucketWithDups bucket_;
    ContactStore contactStore_;
    std::unique_ptr<SDFlicketHashStore> hashDB_;
    StoreKind storeKind_ = StoreKind::file;
    bool activated_ = false;
    bool hashesAreCorrect_ = flag(hashesAreCorrectKey);  // also when that cannot be stored or read
    std::optional<PushableTimer> updateTimer_;
    std::optional<MeCardInfo> meCardInfo_;
    std::uint64_t numUnpersisted_ = 0;
    Subscription lockObserver_, forcePersistObserver_;
};
