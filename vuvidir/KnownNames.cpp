#include "vuvidir/KnownNames.h"

#include "platform/accounts/AccountServerBag.h"
#include "platform/contacts/ContactStore.h"
#include "platform/ether/PeerList.h"
#include "platform/values/Text.h"

namespace {

std::string asSeen(std::string_view name) { return lowerAscii(trimmed(shownTitle(name))); }

}  // namespace

KnownNames::KnownNames() {
    constexpr ContactKey keys[] = {ContactKey::fullName};
    std::ignore = ContactStore().enumerateContacts(keys, [this](Contact contact) {
        contact.middleName.clear();  // as in the list of devices
        contacts_.insert(asSeen(contact.fullName()));
        return true;
    });
    if (!AccountServerBag().namesServer()) return;  // without one not even an own device could prove what it is
    for (const ether::KnownPeer& peer : ether::PeerList::read(Device::current()).peers)
        if (peer.own) ownDevices_.insert(asSeen(peer.info.name));
}

bool KnownNames::isContacts(std::string_view name) const { return !name.empty() && contacts_.contains(asSeen(name)); }

bool KnownNames::isOwnDevices(std::string_view name) const { return ownDevices_.contains(asSeen(name)); }
