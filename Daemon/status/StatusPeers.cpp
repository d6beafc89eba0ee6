#include "Daemon/status/StatusState.h"
#include "platform/queues/Semaphore.h"
#include "vuvidir/Logs.h"

namespace {
constexpr Duration recordParseLimit = 10s;
}

std::optional<Contact> SDStatusMonitor::contactForEmailHash(std::string_view emailHash,
                                                            std::string_view phoneHash) const {
    auto contact = state_->contacts.contactForHash(emailHash);
    return contact ? contact : state_->contacts.contactForHash(phoneHash);
}

std::optional<std::string> SDStatusMonitor::infoForEmailHash(std::string_view emailHash,
                                                             std::string_view phoneHash) const {
    auto info = state_->contacts.infoForHash(emailHash);
    return info ? info : state_->contacts.infoForHash(phoneHash);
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
