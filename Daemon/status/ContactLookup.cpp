/*
 * Tells which contact, address or number belongs to a hash, and whether a contact is blocked. Hash
 * lookups go to a manager that the program provides or to tables built here on demand, as
 * usesNewHashing() decides at each call. Before installContactsMonitor() there is no manager to
 * ask and the tables are empty. A change of contacts clears the tables and renews the manager's me
 * card on contactsQueue_. mutex_ guards the activated manager, the tables and the count of
 * clearings.
 */
#include "Daemon/status/ContactLookup.h"

#include <algorithm>

#include "Daemon/status/ContactForms.h"
#include "Daemon/status/ContactHashTables.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/WakeAdvertisement.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/Logs.h"

namespace {

// A failed read turns into an empty value after logging, so callers cannot tell it from "nothing
// there". Code that must know the difference, such as contactIsBlocked(), looks at the result
// itself.
template <class T>
T orLogged(Result<T> result, const char* subject) {
    if (!result) daemon_log.error("Failed to read %{public}s: %@", subject, result.error());
    return std::move(result).valueOr({});
}

// Unlike the hash tables, this keeps a number without a canonical form as it is written, so two
// contacts with the same such number still match.
std::set<std::string> comparableHandles(const Contact& contact, std::string_view country) {
    std::set<std::string> handles;
    for (const auto& address : mailLikeAddresses(contact))
        handles.insert(SDNormalizeEmail(address, EmailForm::currentDomain));
    for (const auto& number : contact.phoneNumbers)
        handles.insert(SDCanonicalizePhoneNumber(number, country).value_or(number));
    // An empty entry on both sides would otherwise make unrelated contacts match.
    handles.erase("");
    return handles;
}

void addMissing(std::vector<std::string>& texts, const std::vector<std::string>& more) {
    for (const std::string& text : more)
        if (std::ranges::count(texts, text) == 0) texts.push_back(text);
}

}  // namespace

void ContactLookup::installContactsMonitor() {
    // The exchange lets a single caller through, even when two arrive at once.
    if (contactsMonitorInstalled_.exchange(true)) return;
    // Has to be set before activateContactHashes(), which consults it through usesNewHashing().
    newHashingWasOff_ = !context_.monitor.enableNewHashing();
    context_.keep(
        ContactStore::observe(context_.program.mainQueue, context_.whileAlive([this] { contactsChanged(); })));
    // Numbers without a country code now mean other people.
    context_.watch(facts::country, [this] { contactsChanged(); });
    // Comes before rebuildMeCard(), so that a newly activated manager is there to receive the
    // card.
    activateContactHashes();
    rebuildMeCard();
}

// A manager that was not activated at the start hears of no changes, so it must not answer before a restart.
bool ContactLookup::usesNewHashing() const { return !newHashingWasOff_ && context_.monitor.enableNewHashing(); }

// The manager may not have been activated: contactsContainsShortHashes() needs it for tokens even
// while the tables give the answers.
std::shared_ptr<ContactHashes> ContactLookup::contactHashes() const {
    const auto provider = context_.program.find<ContactHashProvider>();
    return provider && contactsMonitorInstalled_ ? provider->contactHashes() : nullptr;
}

void ContactLookup::activateContactHashes() {
    if (hashesInUse() || !usesNewHashing()) return;
    const auto hashes = contactHashes();
    if (!hashes) return;
    // Runs outside mutex_, and the manager is stored only afterwards, so hashesInUse() never
    // returns one on which activate() has not yet been called.
    hashes->activate();
    const std::lock_guard lock(mutex_);
    activatedHashes_ = hashes;
}

std::shared_ptr<ContactHashes> ContactLookup::hashesInUse() const {
    const std::lock_guard lock(mutex_);
    return activatedHashes_;
}

void ContactLookup::contactsChanged() {
    if (const auto hashes = hashesInUse()) hashes->hashesNeedUpdating();
    // The notice goes out only after the rebuild, so observers do not run ahead of the new me
    // card.
    rebuildMeCard([this] { context_.center->post(kStatusContactsChanged); });
}

// The user's own card, or an empty one, with the addresses and numbers of the account.
Contact ContactLookup::makeMeCard(const Result<std::optional<Contact>>& stored) {
    Contact card = orLogged(stored, "the me card").value_or(Contact{});
    // contactForHash() recognises the own card by its identifier, so a card made up here needs one
    // too.
    if (card.identifier.empty()) card.identifier = context_.program.device.random.uuid().text();
    const SFVelmarIDContactInfo own = ownContactInfo_();
    addMissing(card.emailAddresses, own.validatedEmailAddresses);
    addMissing(card.phoneNumbers, own.validatedPhoneNumbers);
    return card;
}

// Off the main queue, since the contact store and the account agent may take their time; `done` is back on it.
void ContactLookup::rebuildMeCard(Task done) {
    // Done at once and not on contactsQueue_, so that lookups from now on do not get tables with
    // the old contacts.
    clearContactHashTables();
    contactsQueue_->async(context_.whileAlive([this, done = std::move(done)] {
        if (const auto hashes = hashesInUse()) hashes->updateMeCard(makeMeCard(contactStore_.meCard()));
        if (done) context_.program.mainQueue->async(context_.whileAlive(done));
    }));
}

void ContactLookup::clearContactHashTables() {
    const std::lock_guard lock(mutex_);
    hashTables_.reset();
    // Lets ownHashTables() notice a clearing that happened while it was reading without the lock.
    ++hashTableClearings_;
}

// Returns the kept tables or builds new ones. The contacts are read without mutex_, so a slow
// store does not hold up other callers; two queues may therefore build at the same time, and each
// gets a complete result of its own.
std::shared_ptr<const ContactHashTables> ContactLookup::ownHashTables() {
    if (!contactsMonitorInstalled_) return std::make_shared<ContactHashTables>(Contact{});
    std::unique_lock lock(mutex_);
    if (hashTables_) return hashTables_;
    const std::uint64_t clearings = hashTableClearings_;
    lock.unlock();

    const auto meCard = contactStore_.meCard();
    const auto tables = std::make_shared<ContactHashTables>(makeMeCard(meCard));
    const auto read = contactStore_.enumerateContacts(hashableContactKeys, [&](const Contact& contact) {
        tables->add(contact);
        return true;
    });
    if (!read) daemon_log.error("Failed to read the contacts: %@", read.error());

    lock.lock();
    // Tables are kept only if both reads succeeded and nothing was cleared meanwhile. If the count
    // was 3 at the start and a contact change made it 4, this caller still gets its tables, but
    // the next call reads again.
    if (meCard && read && hashTableClearings_ == clearings) hashTables_ = tables;
    return tables;
}

std::optional<Contact> ContactLookup::contactForHash(std::string_view combinedHash) {
    if (combinedHash.empty()) return {};
    if (usesNewHashing()) {
        const auto hashes = contactHashes();
        return hashes ? hashes->contactForCombinedHash(combinedHash) : std::nullopt;
    }
    const auto tables = ownHashTables();
    const auto* handle = tables->find(combinedHash);
    if (!handle) return {};
    // Returned from memory, because this card may not be in the store and also carries the
    // account's own addresses and numbers.
    if (handle->contactIdentifier == tables->meCard.identifier) return tables->meCard;
    return orLogged(contactStore_.contact(handle->contactIdentifier), "a contact");
}

// From the own tables comes the text that was hashed, so an address is in lower case and a number
// in canonical form, not as the contact has them.
std::optional<std::string> ContactLookup::infoForHash(std::string_view combinedHash) {
    if (combinedHash.empty()) return {};
    if (usesNewHashing()) {
        const auto hashes = contactHashes();
        return hashes ? hashes->addressOrNumForHash(combinedHash) : std::nullopt;
    }
    const auto tables = ownHashTables();
    const auto* handle = tables->find(combinedHash);
    return handle ? std::optional(handle->addressOrNumber) : std::nullopt;
}

bool ContactLookup::contactsContainsShortHashes(ByteView hashes) {
    using wakeAdvertisement::hashCount, wakeAdvertisement::hashSize;
    // Needed with either kind of hashing: without a manager there are no tokens, and the answer is
    // no.
    const auto manager = contactHashes();
    if (!manager) return false;
    if (usesNewHashing()) return manager->contactsContainsShortHashes(hashes);

    // Fewer bytes than hashCount whole hashes are refused before any token is used; bytes beyond
    // them are not read.
    if (hashes.size() < hashCount * hashSize) return false;
    for (std::size_t index = 0; index < hashCount; ++index) {
        const auto hash = static_cast<std::uint16_t>(readLittleEndian(hashes.subspan(index * hashSize, hashSize)));
        // A token is taken before each lookup. A refusal ends the search with no, even if a later
        // hash would have matched.
        if (!manager->acquireTokenForIdentifier(hash)) return false;
        if (ownHashTables()->containsShortHash(hash)) return true;
    }
    return false;
}

// Only an activated manager can answer; the own tables hold whole digests and 16-bit hashes, so
// there is nothing to fall back on.
std::optional<std::string> ContactLookup::contactIdentifierForMediumHashes(ByteView hashes) const {
    const auto manager = hashesInUse();
    return manager ? manager->contactIdentifierForMediumHashes(hashes) : std::nullopt;
}

// While nobody can tell, everybody counts as blocked.
bool ContactLookup::contactIsBlocked(const Contact& contact) {
    // Read once, so that the numbers on both sides are put into canonical form for the same
    // country.
    const std::string country = activeCountryCode();
    const auto handles = comparableHandles(contact, country);
    const auto allBlocked = contactStore_.blockedContacts(hashableContactKeys);
    if (!allBlocked) daemon_log.error("Failed to read the blocked contacts: %@", allBlocked.error());
    if (!allBlocked) return true;
    for (const Contact& blocked : *allBlocked)
        for (const std::string& handle : comparableHandles(blocked, country))
            if (handles.contains(handle)) return true;
    return false;
}

bool ContactLookup::contactIdentifierIsBlocked(std::string_view identifier) {
    const auto contact = contactStore_.contact(identifier, hashableContactKeys);
    // A failed read counts as blocked, whereas an identifier that the store does not know counts
    // as not blocked.
    return !contact || (*contact && contactIsBlocked(**contact));
}
