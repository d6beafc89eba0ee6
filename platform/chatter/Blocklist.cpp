#include "platform/chatter/Blocklist.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/contacts/ContactStore.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"

namespace {

constexpr std::string_view blocklistDomain = "com.velmar.chatter.blocked", blockedGroupsKey = "Groups";
constexpr ContactKey addressKeys[] = {ContactKey::phoneNumbers, ContactKey::emailAddresses};
constexpr Duration patience = 5min;

void addAddresses(const Contact& contact, std::set<std::string>& addresses) {
    for (const auto* typed : {&contact.emailAddresses, &contact.phoneNumbers})
        for (const std::string& each : *typed) addresses.insert(plainHandle(each));
}

}  // namespace

Blocklist::Blocklist(Chatterhub& hub)
    : hub_(hub),
      contacts_(std::make_unique<ContactStore>(hub.program.device)),
      storing_(hub.program.mainQueue, [this] { storeGroups(); }),
      atExit_(hub.program.atExit(hub.program.mainQueue, [this] { storeGroups(); })) {}

Blocklist::~Blocklist() = default;

Result<Blocklist::Blocked> Blocklist::load() const {
    TRY(hub_.accounts.check());
    const Defaults defaults(blocklistDomain, hub_.program.device);
    TRY(defaults.stored.loadKept());
    const std::vector<std::string> groups = textsIn(defaults.value(blockedGroupsKey));
    Blocked blocked{{groups.begin(), groups.end()}, {}};
    for (const Contact& contact : TRY(contacts_->blockedContacts(addressKeys)))
        addAddresses(contact, blocked.addressesOfContacts);
    return blocked;
}

Result<void> Blocklist::read() {
    Result<Blocked> loaded = load();
    if (loaded) {
        blocked_ = *std::move(loaded);
        return {};
    }
    warning_log.warning("Could not read who is blocked: %@", loaded.error());
    if (blocked_) return {};
    const Instant now = hub_.program.engine.now();
    if (now - unknownSince_.emplace(unknownSince_.value_or(now)) < patience) return loaded.error();
    blocked_.emplace();
    return {};
}

void Blocklist::blacklistGroupId(const std::string& groupID) {
    if (groupID.empty()) return;
    unstoredGroups_.insert(groupID);
    storeGroups();
}

void Blocklist::storeGroups() {
    if (unstoredGroups_.empty()) return;
    const auto add = [&](std::vector<std::string>& groups) {
        for (const std::string& groupID : unstoredGroups_)
            if (!std::ranges::count(groups, groupID)) groups.push_back(groupID);
    };
    if (const auto stored = Defaults(blocklistDomain, hub_.program.device).updateTexts(blockedGroupsKey, add);
        !stored) {
        warning_log.warning("Could not block a group: %@", stored.error());
        return storing_.failed();
    }
    storing_.succeeded();
    if (read()) unstoredGroups_.clear();
}

bool Blocklist::blocksGroup(const std::string& groupID) const {
    return unstoredGroups_.contains(groupID) || (blocked_ && blocked_->groups.contains(groupID));
}

bool Blocklist::blocksAddress(const std::string& address) const {
    for (const IMDAccount* account : hub_.accounts.accounts())
        if (std::ranges::count(textsIn(account->accountDefaults().at(accountBlockListKey)), address, plainHandle) > 0)
            return true;
    return blocked_ && blocked_->addressesOfContacts.contains(address);
}

bool Blocklist::isContact(const std::string& address) {
    if (!contactChanges_)
        contactChanges_ = ContactStore::observe(hub_.program.mainQueue, [this] { contactAddresses_.reset(); });
    if (!contactAddresses_) {
        std::set<std::string>& known = contactAddresses_.emplace();
        const auto add = [&](const Contact& contact) {
            addAddresses(contact, known);
            return true;
        };
        if (const Result<void> read = contacts_->enumerateContacts(addressKeys, add); !read) {
            warning_log.warning("Could not read the contacts: %@", read.error());
            contactAddresses_.reset();
            return false;
        }
    }
    return contactAddresses_->contains(address);
}
