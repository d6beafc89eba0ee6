#include "Daemon/status/ContactHashTables.h"

#include "Daemon/status/ContactForms.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/WakeAdvertisement.h"

ContactHashTables::ContactHashTables(Contact ownCard) : meCard(std::move(ownCard)), country_(activeCountryCode()) {
    add(meCard);
}

void ContactHashTables::add(const Contact& contact) {
    for (const std::string& address : mailLikeAddresses(contact))
        addHandle(contact, SDNormalizeEmail(address, EmailForm::asWritten),
                  SDNormalizeEmail(address, EmailForm::currentDomain));
    for (const std::string& number : contact.phoneNumbers)
        if (const auto canonical = SDCanonicalizePhoneNumber(number, country_))
            addHandle(contact, *canonical, *canonical);
}

void ContactHashTables::addHandle(const Contact& contact, const std::string& text, std::string_view advertisedText) {
    contacts_.try_emplace(SDHashFromString(text), contact.identifier);
    const Bytes advertised = SDHashFromString(advertisedText);
    shortHashes_.insert(readLittleEndian(ByteView(advertised).first(wakeAdvertisement::hashSize)));
}

const std::string* ContactHashTables::find(std::string_view combinedHash) const {
    for (const Bytes& digest : digestsInCombinedHash(combinedHash))
        if (const auto found = contacts_.find(digest); found != contacts_.end()) return &found->second;
    return nullptr;
}
