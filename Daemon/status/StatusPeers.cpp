#include <algorithm>

#include "Daemon/status/ContactForms.h"
#include "Daemon/status/ContactHashTables.h"
#include "Daemon/status/StatusState.h"
#include "Daemon/status/WakeAdvertisement.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration recordParseLimit = 10s;
constexpr std::size_t peerCacheSizeMax = 1024;

template <class T>
T orLogged(Result<T> result, const char* subject) {
    if (!result) daemon_log.error("Failed to read %{public}s: %@", subject, result.error());
    return std::move(result).valueOr({});
}

template <class T>
void remember(std::map<std::string, T>& cache, std::string_view name, const T& value) {
    std::string key = lowerCased(name);
    if (cache.size() >= peerCacheSizeMax && !cache.contains(key)) cache.erase(cache.begin());
    cache.insert_or_assign(std::move(key), value);
}

template <class T>
std::optional<T> recall(const std::map<std::string, T>& cache, std::string_view name) {
    const auto found = cache.find(lowerCased(name));
    return found == cache.end() ? std::nullopt : std::optional(found->second);
}

std::set<std::string> comparableHandles(const Contact& contact, std::string_view country) {
    std::set<std::string> handles;
    for (const auto& address : mailLikeAddresses(contact))
        handles.insert(SDNormalizeEmail(address, EmailForm::currentDomain));
    for (const auto& number : contact.phoneNumbers)
        handles.insert(SDCanonicalizePhoneNumber(number, country).value_or(number));
    handles.erase("");
    return handles;
}

void addMissing(std::vector<std::string>& texts, const std::vector<std::string>& more) {
    for (const std::string& text : more)
        if (std::ranges::count(texts, text) == 0) texts.push_back(text);
}

}  // namespace

void SDStatusMonitor::State::installContactsMonitor() {
    if (contactsMonitorInstalled.exchange(true)) return;
    newHashingWasOff = !monitor.enableNewHashing();
    keep(ContactStore::observe(program.mainQueue, whileAlive([this] { contactsChanged(); })));
    watch(facts::country, [this] { contactsChanged(); });  // numbers without a country code now mean other people
    activateContactHashes();
    rebuildMeCard();
}

// A manager that was not activated at the start hears of no changes, so it must not answer before a restart.
bool SDStatusMonitor::State::usesNewHashing() const { return !newHashingWasOff && monitor.enableNewHashing(); }

std::shared_ptr<ContactHashes> SDStatusMonitor::State::contactHashes() const {
    const auto provider = program.find<ContactHashProvider>();
    return provider && contactsMonitorInstalled ? provider->contactHashes() : nullptr;
}

void SDStatusMonitor::State::activateContactHashes() {
    if (hashesInUse() || !usesNewHashing()) return;
    const auto hashes = contactHashes();
    if (!hashes) return;
    hashes->activate();
    const std::lock_guard lock(mutex);
    activatedHashes = hashes;
}

std::shared_ptr<ContactHashes> SDStatusMonitor::State::hashesInUse() {
    const std::lock_guard lock(mutex);
    return activatedHashes;
}

void SDStatusMonitor::State::contactsChanged() {
    if (const auto hashes = hashesInUse()) hashes->hashesNeedUpdating();
    rebuildMeCard([this] { center->post(kStatusContactsChanged); });
}

// The user's own card, or an empty one, with the addresses and numbers of the account.
Contact SDStatusMonitor::State::makeMeCard() {
    Contact card = orLogged(contactStore.meCard(), "the me card").value_or(Contact{});
    if (card.identifier.empty()) card.identifier = program.device.random.uuid().text();
    const SFVelmarIDContactInfo own = ownContactInfo();
    addMissing(card.emailAddresses, own.validatedEmailAddresses);
    addMissing(card.phoneNumbers, own.validatedPhoneNumbers);
    return card;
}

// Off the main queue, since the contact store and the account agent may take their time; `done` is back on it.
void SDStatusMonitor::State::rebuildMeCard(Task done) {
    clearContactHashTables();
    contactsQueue->async(whileAlive([this, done = std::move(done)] {
        if (const auto hashes = hashesInUse()) hashes->updateMeCard(makeMeCard());
        if (done) program.mainQueue->async(whileAlive(done));
    }));
}

void SDStatusMonitor::State::clearContactHashTables() {
    const std::lock_guard lock(mutex);
    hashTables.reset();
    ++hashTableClearings;
}

std::shared_ptr<const ContactHashTables> SDStatusMonitor::State::ownHashTables() {
    if (!contactsMonitorInstalled) return std::make_shared<ContactHashTables>(Contact{});
    std::unique_lock lock(mutex);
    if (hashTables) return hashTables;
    const std::uint64_t clearings = hashTableClearings;
    lock.unlock();

    const auto tables = std::make_shared<ContactHashTables>(makeMeCard());
    const auto read = contactStore.enumerateContacts(hashableContactKeys, [&](const Contact& contact) {
        tables->add(contact);
        return true;
    });
    if (!read) daemon_log.error("Failed to read the contacts: %@", read.error());

    lock.lock();
    if (read && hashTableClearings == clearings) hashTables = tables;
    return tables;
}

std::optional<Contact> SDStatusMonitor::State::contactForHash(std::string_view combinedHash) {
    if (combinedHash.empty()) return {};
    if (usesNewHashing()) {
        const auto hashes = contactHashes();
        return hashes ? hashes->contactForCombinedHash(combinedHash) : std::nullopt;
    }
    const auto tables = ownHashTables();
    const auto* handle = tables->find(combinedHash);
    if (!handle) return {};
    if (handle->contactIdentifier == tables->meCard.identifier) return tables->meCard;
    return orLogged(contactStore.contact(handle->contactIdentifier), "a contact");
}

std::optional<std::string> SDStatusMonitor::State::infoForHash(std::string_view combinedHash) {
    if (combinedHash.empty()) return {};
    if (usesNewHashing()) {
        const auto hashes = contactHashes();
        return hashes ? hashes->addressOrNumForHash(combinedHash) : std::nullopt;
    }
    const auto tables = ownHashTables();
    const auto* handle = tables->find(combinedHash);
    return handle ? std::optional(handle->addressOrNumber) : std::nullopt;
}

std::optional<Contact> SDStatusMonitor::contactForEmailHash(std::string_view emailHash,
                                                            std::string_view phoneHash) const {
    auto contact = state_->contactForHash(emailHash);
    return contact ? contact : state_->contactForHash(phoneHash);
}

std::optional<std::string> SDStatusMonitor::infoForEmailHash(std::string_view emailHash,
                                                             std::string_view phoneHash) const {
    auto info = state_->infoForHash(emailHash);
    return info ? info : state_->infoForHash(phoneHash);
}

bool SDStatusMonitor::contactsContainsShortHashes(ByteView hashes) const {
    using wakeAdvertisement::hashCount, wakeAdvertisement::hashSize;
    const auto manager = state_->contactHashes();
    if (!manager) return false;
    if (state_->usesNewHashing()) return manager->contactsContainsShortHashes(hashes);

    if (hashes.size() < hashCount * hashSize) return false;
    for (std::size_t index = 0; index < hashCount; ++index) {
        const auto hash = static_cast<std::uint16_t>(readLittleEndian(hashes.subspan(index * hashSize, hashSize)));
        if (!manager->acquireTokenForIdentifier(hash)) return false;
        if (state_->ownHashTables()->containsShortHash(hash)) return true;
    }
    return false;
}

std::optional<std::string> SDStatusMonitor::contactIdentifierForMediumHashes(ByteView hashes) const {
    const auto manager = state_->hashesInUse();
    return manager ? manager->contactIdentifierForMediumHashes(hashes) : std::nullopt;
}

bool SDStatusMonitor::contactIsBlocked(const Contact& contact) const {
    const std::string country = activeCountryCode();
    const auto handles = comparableHandles(contact, country);
    for (const Contact& blocked :
         orLogged(state_->contactStore.blockedContacts(hashableContactKeys), "the blocked contacts"))
        for (const std::string& handle : comparableHandles(blocked, country))
            if (handles.contains(handle)) return true;
    return false;
}

bool SDStatusMonitor::contactIdentifierIsBlocked(std::string_view identifier) const {
    const auto contact = orLogged(state_->contactStore.contact(identifier, hashableContactKeys), "a contact");
    return contact && contactIsBlocked(*contact);
}

std::optional<SDVelmarIDVerifiedIdentity> SDStatusMonitor::verifiedIdentityForVelmarID(
    std::string_view emailOrPhone) const {
    const std::lock_guard lock(state_->mutex);
    return recall(state_->verifiedIdentities, emailOrPhone);
}

void SDStatusMonitor::cacheIdentity(const SDVelmarIDVerifiedIdentity& identity) {
    const std::lock_guard lock(state_->mutex);
    remember(state_->verifiedIdentities, identity.emailOrPhone, identity);
}

std::optional<Certificate> SDStatusMonitor::copyCertificateForRealName(std::string_view realName) const {
    const std::lock_guard lock(state_->mutex);
    return recall(state_->certificates, realName);
}

void SDStatusMonitor::cacheCertificate(const Certificate& certificate, std::string_view realName) {
    const std::lock_guard lock(state_->mutex);
    remember(state_->certificates, realName, certificate);
}

std::optional<Dictionary> SDStatusMonitor::velmarIDValidateRecord(ByteView recordData) const {
    const auto agent = state_->program.find<AccountIdentityProvider>();
    if (!agent) return {};

    // Shared, since the answer may come after we have given up.
    const auto answer = std::make_shared<std::optional<Result<Dictionary>>>();
    const Semaphore answered(state_->program.engine);
    state_->program.background([agent, answer, answered, data = Bytes(recordData.begin(), recordData.end())] {
        agent->parseValidationRecordData(data, [answer, answered](Result<Dictionary> parsed) {
            *answer = std::move(parsed);
            answered.signal();
        });
    });
    if (!answered.wait(recordParseLimit)) {
        daemon_log.error("SFVelmarIDParseValidationRecordData timed out.");
        return {};
    }
    const Result<Dictionary>& parsed = **answer;
    if (parsed) return *parsed;
    daemon_log.error("SFVelmarIDParseValidationRecordData failed with error %d", parsed.error().code);
    return {};
}
