/*
 * Answers whether an address is blocked, from the accounts' block lists and the blocked contacts,
 * and keeps a stored list of blocked groups. load() fills the groups and the contacts' addresses.
 * A newly blocked group counts in memory at once and is written through storeGroups(), which runs
 * again after a failure and at the program's exit until a write succeeds.
 */
#include "platform/chatter/Blocklist.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/contacts/ContactStore.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"

namespace {

constexpr std::string_view blocklistDomain = "com.velmar.chatter.blocked", blockedGroupsKey = "Groups";
constexpr ContactKey addressKeys[] = {ContactKey::phoneNumbers, ContactKey::emailAddresses,
                                      ContactKey::instantMessageAddresses};

void addAddresses(const Contact& contact, std::set<std::string>& addresses) {
    // All three kinds go into one set in plainHandle()'s form, so a lookup needs no kind but must
    // use that form.
    for (const auto* typed : {&contact.emailAddresses, &contact.phoneNumbers, &contact.instantMessageAddresses})
        for (const std::string& each : *typed) addresses.insert(plainHandle(each));
}

}  // namespace

Blocklist::Blocklist(Chatterhub& hub)
    : hub_(hub),
      contacts_(std::make_unique<ContactStore>(hub.program.device)),
      storing_(hub.program.mainQueue, [this] { storeGroups(); }),
      atExit_(hub.program.atExit(hub.program.mainQueue, [this] { storeGroups(); })) {}

Blocklist::~Blocklist() = default;

Result<void> Blocklist::load() {
    const Result<Dictionary> stored = Defaults(blocklistDomain, hub_.program.device).stored.load();
    if (!stored) warning_log.warning("Could not read which groups are blocked: %@", stored.error());
    // Damaged settings count as empty and loading goes on; another error ends it, before the
    // contacts are read.
    if (!stored && !isDamage(stored.error())) return stored.error();
    const std::vector<std::string> groups = textsIn(stored.valueOr({}).at(blockedGroupsKey));
    groups_.insert(groups.begin(), groups.end());
    return readContacts();
}

Result<void> Blocklist::readContacts() {
    const Result<std::vector<Contact>> contacts = contacts_->blockedContacts(addressKeys);
    if (!contacts) {
        warning_log.warning("Could not read which contacts are blocked: %@", contacts.error());
        // Damage is passed over here too, and the addresses read earlier stay, since the set is
        // cleared only after a successful read.
        return isDamage(contacts.error()) ? Result<void>() : contacts.error();
    }
    addressesOfContacts_.clear();
    for (const Contact& contact : *contacts) addAddresses(contact, addressesOfContacts_);
    return {};
}

void Blocklist::blacklistGroupId(const std::string& groupID) {
    // An empty identifier or one already blocked changes nothing and causes no write.
    if (groupID.empty() || !groups_.insert(groupID).second) return;
    isUnstored_ = true;
    storeGroups();
}

void Blocklist::storeGroups() {
    if (!isUnstored_) return;
    // Merges into the list as it is stored at that moment, so groups that are there but not in
    // memory are kept, and none is added twice.
    const auto add = [&](std::vector<std::string>& groups) {
        for (const std::string& groupID : groups_)
            if (!std::ranges::count(groups, groupID)) groups.push_back(groupID);
    };
    if (const auto stored = Defaults(blocklistDomain, hub_.program.device).updateTexts(blockedGroupsKey, add);
        !stored) {
        warning_log.warning("Could not block a group: %@", stored.error());
        // Leaves isUnstored_ set, so that the next try, or the one at exit, still writes.
        return storing_.failed();
    }
    storing_.succeeded();
    isUnstored_ = false;
}

bool Blocklist::blocksAddress(const std::string& address) const {
    // The stored entries are put into plain form for the comparison, the argument is not: it must
    // come in that form already, or neither this nor the contacts' set matches it.
    for (const IMDAccount* account : hub_.accounts.accounts())
        if (std::ranges::count(textsIn(account->accountDefaults().at(accountBlockListKey)), address, plainHandle) > 0)
            return true;
    return addressesOfContacts_.contains(address);
}
