#include "vuvidir/KnownNames.h"

#include <algorithm>

#include "platform/accounts/AccountServerBag.h"
#include "platform/contacts/ContactStore.h"
#include "platform/ether/PeerList.h"
#include "platform/values/Text.h"

namespace {

std::string asSeen(std::string_view name) { return lowerAscii(trimmed(shownTitle(name))); }

// Small letters and digits. What else stands in a name is hardly seen, or looks like a remark of ours.
std::string lettersOf(std::string_view name) {
    std::u32string letters = toCodePoints(lowerAscii(name));
    std::erase_if(letters, [](char32_t point) {
        const bool isAsciiLetter = (point >= 'a' && point <= 'z') || (point >= '0' && point <= '9');
        const bool isSign = point < 0xC0 || (point >= 0x2000 && point < 0x2C00) || (point >= 0xFE00 && point < 0xFF00);
        return isSign && !isAsciiLetter;
    });
    return toUtf8(letters);
}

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

bool KnownNames::hasOneIn(std::string_view name) const {
    const auto isIn = [letters = lettersOf(name)](const std::string& known) {
        const std::string part = lettersOf(known);
        return !part.empty() && letters.find(part) != std::string::npos;
    };
    return std::ranges::any_of(contacts_, isIn) || std::ranges::any_of(ownDevices_, isIn);
}
