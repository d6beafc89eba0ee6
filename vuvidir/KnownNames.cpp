/*
 * Collects the names of contacts and of the user's own devices once, on construction, and tells
 * whether a given name looks like one of them. Names are stored and looked up in one simplified
 * form, so both sides must go through the same function.
 */
#include "vuvidir/KnownNames.h"

#include "platform/accounts/AccountServerBag.h"
#include "platform/accounts/AccountStore.h"
#include "platform/contacts/ContactStore.h"
#include "platform/ether/PeerList.h"
#include "platform/values/Text.h"

namespace {

// Control characters go first, since one at the end could shield a space from trimming. Only ASCII
// letters are lowered, so "É" and "é" stay different.
std::string asSeen(std::string_view name) { return lowerAscii(trimmed(withoutControlCharacters(name))); }

}  // namespace

bool hasProvableAccount() { return AccountStore().primaryAccount() && AccountServerBag().namesServer(); }

KnownNames::KnownNames() {
    if (!hasProvableAccount()) return;
    constexpr ContactKey keys[] = {ContactKey::fullName};
    std::ignore = ContactStore().enumerateContacts(keys, [this](Contact contact) {
        contact.middleName.clear();  // as in the list of devices
        names_.insert(asSeen(contact.fullName()));
        return true;
    });
    for (const ether::KnownPeer& peer : ether::PeerList::read(Device::current()).peers)
        if (peer.own) names_.insert(asSeen(peer.info.name));
    // Without this, a contact without a name would make every blank name a known one.
    names_.erase("");
}

bool KnownNames::contains(std::string_view name) const { return names_.contains(asSeen(name)); }

std::string KnownNames::ofStranger(const std::string& name) const {
    return contains(name) ? name + " (not a contact)" : name;
}
