#pragma once

#include <atomic>

#include "Daemon/status/Providers.h"
#include "Daemon/status/StatusContext.h"
#include "platform/contacts/ContactStore.h"

struct ContactHashTables;

// Finds the user's contacts by the hashes of their addresses and numbers, once the device has been unlocked: through
// the contact hash manager, or else in tables of its own. Also knows who is blocked. For any queue.
class ContactLookup {
public:
    using OwnContactInfo = std::function<SFVelmarIDContactInfo()>;

    ContactLookup(StatusContext& context, OwnContactInfo ownContactInfo)
        : context_(context), ownContactInfo_(std::move(ownContactInfo)) {}

    void installContactsMonitor();
    void activateContactHashes();  // when there is a manager
    void rebuildMeCard(Task done = {});
    void clearContactHashTables();

    std::optional<Contact> contactForHash(std::string_view combinedHash);
    std::optional<std::string> infoForHash(std::string_view combinedHash);
    bool contactsContainsShortHashes(ByteView hashes);
    std::optional<std::string> contactIdentifierForMediumHashes(ByteView hashes) const;
    bool contactIsBlocked(const Contact& contact);
    bool contactIdentifierIsBlocked(std::string_view identifier);

private:
    void contactsChanged();
    Contact makeMeCard(const Result<std::optional<Contact>>& stored);
    bool usesNewHashing() const;
    std::shared_ptr<ContactHashes> contactHashes() const;
    std::shared_ptr<ContactHashes> hashesInUse() const;
    std::shared_ptr<const ContactHashTables> ownHashTables();

    StatusContext& context_;
    const OwnContactInfo ownContactInfo_;
    ContactStore contactStore_;
    const std::shared_ptr<Queue> contactsQueue_ = context_.program.makeQueue("com.velmar.conveyd.contacts");
    std::atomic<bool> contactsMonitorInstalled_ = false, newHashingWasOff_ = false;

    mutable std::mutex mutex_;
    std::shared_ptr<ContactHashes> activatedHashes_;
    std::shared_ptr<const ContactHashTables> hashTables_;
    std::uint64_t hashTableClearings_ = 0;
};
