#include "platform/chatter/Blocklist.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/contacts/ContactStore.h"
#include "platform/queues/Program.h"

namespace {

constexpr ContactKey addressKeys[] = {ContactKey::phoneNumbers, ContactKey::emailAddresses,
                                      ContactKey::instantMessageAddresses};

void addAddresses(const Contact& contact, std::set<std::string>& addresses) {
    for (const auto* typed : {&contact.emailAddresses, &contact.phoneNumbers, &contact.instantMessageAddresses})
        for (const std::string& each : *typed) addresses.insert(plainHandle(each));
}

}  // namespace

Blocklist::Blocklist(Chatterhub& hub) : hub_(hub), contacts_(std::make_unique<ContactStore>(hub.program.device)) {}

Blocklist::~Blocklist() = default;

Result<void> Blocklist::readContacts() {
    const Result<std::vector<Contact>> contacts = contacts_->blockedContacts(addressKeys);
    if (!contacts) {
        warning_log.warning("Could not read which contacts are blocked: %@", contacts.error());
        return isDamage(contacts.error()) ? Result<void>() : contacts.error();
    }
    addressesOfContacts_.clear();
    for (const Contact& contact : *contacts) addAddresses(contact, addressesOfContacts_);
    return {};
}

bool Blocklist::blocksAddress(const std::string& address) const {
    for (const IMDAccount* account : hub_.accounts.accounts())
        if (std::ranges::count(textsIn(account->accountDefaults().at(accountBlockListKey)), address, plainHandle) > 0)
            return true;
    return addressesOfContacts_.contains(address);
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
