/*
 * Indexes contacts by the hashes of their addresses and numbers: whole digests lead find() to a
 * contact, and short prefixes answer containsShortHash(). The constructor adds the user's own card
 * first, so it keeps any hash that a later contact shares.
 */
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
    // A number that has no canonical form is left out and cannot be found by hash.
    for (const std::string& number : contact.phoneNumbers)
        if (const auto canonical = SDCanonicalizePhoneNumber(number, country_))
            addHandle(contact, *canonical, *canonical);
}

void ContactHashTables::addHandle(const Contact& contact, const std::string& text, std::string_view advertisedText) {
    handles_.try_emplace(SDHashFromString(text), Handle{contact.identifier, text});
    const Bytes advertised = SDHashFromString(advertisedText);
    shortHashes_.insert(readLittleEndian(ByteView(advertised).first(wakeAdvertisement::hashSize)));
}

const ContactHashTables::Handle* ContactHashTables::find(std::string_view combinedHash) const {
    // Digests are tried in the order they are returned, and the first known one decides.
    for (const Bytes& digest : digestsInCombinedHash(combinedHash))
        if (const auto found = handles_.find(digest); found != handles_.end()) return &found->second;
    return nullptr;
}
