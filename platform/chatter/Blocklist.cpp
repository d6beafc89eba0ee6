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
}  // namespace

Blocklist::Blocklist(Chatterhub& hub) : hub_(hub), contacts_(std::make_unique<ContactStore>(hub.program.device)) {}

Blocklist::~Blocklist() = default;

void Blocklist::blacklistGroupId(const std::string& groupID) {
    if (groupID.empty() || blocksGroup(groupID)) return;
    const auto add = [&](std::vector<std::string>& groups) { groups.push_back(groupID); };
    if (const auto stored = Defaults(blocklistDomain, hub_.program.device).updateTexts(blockedGroupsKey, add); !stored)
        warning_log.warning("Could not block a group: %@", stored.error());
}

bool Blocklist::blocksGroup(const std::string& groupID) const {
    const Defaults defaults(blocklistDomain, hub_.program.device);
    return !groupID.empty() && std::ranges::count(textsIn(defaults.value(blockedGroupsKey)), groupID) > 0;
}

bool Blocklist::blocksAddress(const std::string& address) const {
    const auto isAmong = [&](const std::vector<std::string>& typed) {
        return std::ranges::count(typed, address, plainHandle) > 0;
    };
    for (const IMDAccount* account : hub_.accounts.accounts())
        if (isAmong(textsIn(account->accountDefaults().at(accountBlockListKey)))) return true;

    const auto blocked = contacts_->blockedContacts(addressKeys);
    if (!blocked) warning_log.warning("Could not read the blocked contacts: %@", blocked.error());
    return blocked && std::ranges::any_of(*blocked, [&](const Contact& contact) {
               return isAmong(contact.emailAddresses) || isAmong(contact.phoneNumbers);
           });
}

bool Blocklist::isContact(const std::string& address) {
    if (!contactChanges_)
        contactChanges_ = ContactStore::observe(hub_.program.mainQueue, [this] { contactAddresses_.reset(); });
    if (!contactAddresses_) {
        std::set<std::string>& known = contactAddresses_.emplace();
        const auto add = [&](const Contact& contact) {
            for (const auto* typed : {&contact.emailAddresses, &contact.phoneNumbers})
                for (const std::string& each : *typed) known.insert(plainHandle(each));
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
