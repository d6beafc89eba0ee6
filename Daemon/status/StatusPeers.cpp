#include "Daemon/status/ContactForms.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/StatusState.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {
constexpr Duration recordParseLimit = 10s;
}

// An account may have addresses of several contacts. With one of a blocked contact it is his.
std::optional<Contact> SDStatusMonitor::contactForEmailHash(std::string_view emailHash,
                                                            std::string_view phoneHash) const {
    std::optional<Contact> first;
    for (const std::string_view combined : {emailHash, phoneHash})
        for (const std::string& hash : split(combined, ',')) {
            auto contact = state_->contacts.contactForHash(hash);
            if (!contact || (first && first->identifier == contact->identifier)) continue;
            if (first && contactIsBlocked(*contact)) return contact;
            if (!first) first = std::move(contact);
        }
    return first;
}

// Identities are kept by it. So it is the first on the card that the account has, since several may have a later one.
std::optional<std::string> SDStatusMonitor::infoForEmailHash(std::string_view emailHash,
                                                             std::string_view phoneHash) const {
    const auto contact = contactForEmailHash(emailHash, phoneHash);
    const std::string hashes = std::string(emailHash).append(",").append(phoneHash);
    for (std::string& text : provableTexts(contact.value_or(Contact{})))
        if (hashes.find(combinedHashOf({text})) != hashes.npos) return std::move(text);
    return {};
}

bool SDStatusMonitor::contactsContainsShortHashes(ByteView hashes) const {
    return state_->contacts.contactsContainsShortHashes(hashes);
}

std::optional<std::string> SDStatusMonitor::contactIdentifierForMediumHashes(ByteView hashes) const {
    return state_->contacts.contactIdentifierForMediumHashes(hashes);
}

bool SDStatusMonitor::contactIsBlocked(const Contact& contact) const {
    return state_->contacts.contactIsBlocked(contact);
}

bool SDStatusMonitor::contactIdentifierIsBlocked(std::string_view identifier) const {
    return state_->contacts.contactIdentifierIsBlocked(identifier);
}

std::optional<SDVelmarIDVerifiedIdentity> SDStatusMonitor::verifiedIdentityForVelmarID(
    std::string_view emailOrPhone) const {
    return state_->knownPeers.verifiedIdentityForVelmarID(emailOrPhone);
}

void SDStatusMonitor::cacheIdentity(const SDVelmarIDVerifiedIdentity& identity) {
    state_->knownPeers.cacheIdentity(identity);
}

std::optional<Certificate> SDStatusMonitor::copyCertificateForRealName(std::string_view realName) const {
    return state_->knownPeers.copyCertificateForRealName(realName);
}

void SDStatusMonitor::cacheCertificate(const Certificate& certificate, std::string_view realName) {
    state_->knownPeers.cacheCertificate(certificate, realName);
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
