#pragma once

#include "Daemon/hashes/ContactHashValues.h"
#include "Daemon/hashes/SDFlicketHashError.h"
#include "platform/contacts/ContactStore.h"

// The name under which the contact store keeps our change history.
inline constexpr std::string_view ContactStoreChangeRegisterIdentifier = "com.velmar.conveyd.flicket.hashmanager";

struct CreateNewStoreAndPersist {
    HashEntries entries;
};
struct LoadFromDiskIfNecessary {};
using SDFlicketHashStoreInitializationOption = std::variant<CreateNewStoreAndPersist, LoadFromDiskIfNecessary>;

// Where the hashes of the user's contacts are kept. Changes are staged and then written in one go; the contact store's
// history of them is cleared only after that. Lives on the queue of the contact hash manager, which owns it.
class SDFlicketHashStore {
public:
    using Lookup = Result<std::optional<ContactIDAndField>>;

    virtual ~SDFlicketHashStore() = default;
    virtual std::string description() const = 0;

    virtual Result<void> load(const SDFlicketHashStoreInitializationOption& option) = 0;  // only the first call counts
    virtual bool storePreviouslyExisted() const = 0;

    virtual Result<void> stage(const HashEntries& additions) = 0;
    virtual Result<void> stageDeletingAllEntriesForContactID(const std::string& id) = 0;
    virtual void addAnchorToConsumeOnPersist(const ChangeAnchor& anchor) = 0;
    virtual Result<void> persistNowIfNeeded() = 0;
    virtual Result<void> destroy() = 0;
    virtual void clearUnpersistedChanges() = 0;

    virtual Lookup lookup(const LongHash& hash) = 0;
    virtual Lookup lookup(const MediumHash& hash) = 0;
    virtual Result<bool> contains(ShortHash hash) = 0;
};
