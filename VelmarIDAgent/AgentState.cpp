/*
 * Holds the agent's state, judges the condition of the signed-in account and writes a readable
 * report of both. Changes are made under a mutex and snapshot() copies under the same one, so
 * other queues work on a copy without holding the lock. The copy still shares the database
 * manager, through which accounts and meta-info are looked up at the time of the call. The report
 * is built from labelled lines and ends with the same account state that accountState() computes.
 */
#include "VelmarIDAgent/AgentState.h"

#include "Daemon/status/AccountLog.h"
#include "Daemon/status/Certificates.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/Text.h"

namespace {

using Texts = std::vector<std::string>;
using State = SFVelmarIDAccountState;

// Labels are padded to the first number, and the second is how many characters stay at each end of
// a shortened hash.
constexpr std::size_t labelWidth = 37, shortenedEndLength = 5;
constexpr std::string_view nothing = "(null)";

// Logs the reason for a state and hands the state back, so that each check can log and return in
// one statement.
State logged(State state, int level, std::string_view format, const std::string& velmarID = {}) {
    logPrint(account_log, level, format, velmarID);
    return state;
}

// The first problem found decides the state, and later ones aren't mentioned. An expired
// certificate whose private key is missing is reported as noPrivateKey.
State stateOfIdentity(const SFVelmarIDIdentity& identity) {
    using logLevel::error;
    const std::string& id = identity.velmarID;
    if (!identity.copyCertificate()) return logged(State::noCertificate, error, "No certificate for %@", id);
    if (!identity.copyIntermediateCertificate())
        return logged(State::noIntermediateCertificate, error, "No intermediate certificate for %@", id);
    if (!identity.copyPrivateKey()) return logged(State::noPrivateKey, error, "No private key for %@", id);
    if (identity.certificateExpired()) return logged(State::certificateExpired, error, "Certificate expired");
    if (identity.isInvalid()) return logged(State::identityInvalid, error, "Identity object for %@ is invalid", id);
    return State::allGood;
}

// Keeps five characters at each end of an item longer than ten: "0123456789abcdef" has 16, so the
// middle 6 are replaced and "01234...bcdef" remains. Items of up to ten characters stay whole. The
// list is taken by value because it is changed in place.
std::string shortStringArrayDescription(Texts items) {
    for (std::string& item : items)
        if (item.size() > 2 * shortenedEndLength)
            item.replace(shortenedEndLength, item.size() - 2 * shortenedEndLength, "...");
    return join(items, ", ");
}

// Labels with their values, one in a line.
struct Lines {
    // Pads but never cuts: "Enabled:" has 8 characters and gets 29 spaces, while a label over 37
    // would just push its value to the right. Control characters are taken out of the value, so a
    // line break in a name can't make it look like a line of its own.
    void add(std::string label, std::string_view value) {
        label.resize(std::max(label.size(), labelWidth), ' ');
        text += label + withoutControlCharacters(value.empty() ? nothing : value) + "\n";
    }
    // Restricted to an exact bool. A plain bool parameter would also accept a const char*, which
    // converts to bool more readily than to a string_view, and the text would be printed as a
    // flag.
    void add(std::string label, std::same_as<bool> auto flag) { add(std::move(label), yesOrNo(flag)); }
    // A default Date counts as missing as well, since absent meta-info dates are read with Date()
    // as their fallback. Both print as "(null)".
    void add(std::string label, std::optional<Date> date) {
        add(std::move(label), date && *date != Date() ? date->text() : "");
    }

    std::string text;
};

void describeRecord(Lines& lines, const SFVelmarIDAccount& account) {
    const auto contact = account.contactInfo.value_or(SFVelmarIDContactInfo());
    const auto record = account.validationRecord.value_or(SFVelmarIDValidationRecord());
    lines.add("First Name:", contact.firstName);
    lines.add("Last Name:", contact.lastName);
    lines.add("AltQSID:", account.altQSID);
    lines.add("Validation Record (VR) Available:", !record.data.empty());
    lines.add("VR AltQSID:", record.altQSID);
    lines.add("VR Valid Start Date:", record.validStartDate);
    lines.add("VR Suggested Valid Duration:", std::to_string(record.suggestedValidDuration));
    lines.add("VR Next Check Date:", record.nextCheckDate);
    lines.add("VR Needs Update:", account.validationRecord && record.needsUpdate());
    lines.add("VR Invalid:", account.validationRecord && record.isInvalid());
    lines.add("Validated Email Addresses:", join(contact.validatedEmailAddresses, ", "));
    lines.add("Validated Email Hashes:", shortStringArrayDescription(record.validatedEmailHashes));
    lines.add("Validated Phone Numbers:", join(contact.validatedPhoneNumbers, ", "));
    lines.add("Validated Phone Hashes:", shortStringArrayDescription(record.validatedPhoneHashes));
}

void describeIdentity(Lines& lines, const SFVelmarIDAccount& account) {
    const auto identity = account.identity.value_or(SFVelmarIDIdentity());
    const bool hasKey = !identity.privateKeyPersistentReference.empty();
    const bool hasCertificate = !identity.certificatePersistentReference.empty();
    lines.add("Temporary Private Key Reference:", !account.privateKeyPersistentReference.empty());
    lines.add("Private Key Persistent Reference:", hasKey);
    lines.add("Certificate Available:", hasCertificate);
    lines.add("Certificate Account Identifier (AI):", identity.accountIdentifier);
    lines.add("Certificate Expiration Date:", identity.certificateExpirationDate);
    lines.add("Certificate Serial Number:", identity.serialNumber);
    lines.add("Certificate Token:", !account.certificateToken.empty());
    // Printed only when there is something to compare. The test for an empty altQSID is needed
    // because any string ends with the empty one, which would show up as a match.
    if (const auto& record = account.validationRecord; record && account.identity)
        lines.add("Certificate AI and VR AltQSID match:",
                  !record->altQSID.empty() && identity.accountIdentifier.ends_with(record->altQSID));
    lines.add("Intermediate Certificate Available:", !identity.intermediateCertificatePersistentReference.empty());
    lines.add("Intermediate Cert. Expiration Date:", identity.intermediateCertificateExpirationDate);
    lines.add("Intermediate Cert. Serial Number:", identity.intermediateCertificateSerialNumber);
    // Based on the stored references alone. accountState() goes further and tries to copy the
    // certificates and the key, so the two can differ.
    lines.add("Identity Available:", hasCertificate && hasKey);
    lines.add("Identity Invalid:", account.identity && identity.isInvalid());
    lines.add("Identity Needs Renewal:", account.identity && identity.needsRenewal());
}

void describeMetaInfo(Lines& lines, const Dictionary& metaInfo) {
    const bool oldIdentityUsed = metaInfo.get("OldAgentIdentityWasUsed", 0) != 0;
    lines.add("Old Agent Identity Queried:", metaInfo.get("OldAgentIdentityQueried", 0) != 0);
    lines.add("Old Agent Identity Used:", oldIdentityUsed);
    if (oldIdentityUsed) lines.add("Old Agent Certificate Serial Number:", metaInfo.get("OldAgentCertificateSN", ""));
    lines.add("Last Sign In Date:", metaInfo.get(metaKey::lastSignInDate, Date()));
    lines.add("Last Sign Out Date:", metaInfo.get(metaKey::lastSignOutDate, Date()));
    lines.add("Last Velmar ID To Sign Out:", metaInfo.get(metaKey::lastSignOutVelmarID, ""));
    lines.add("Last All Good Date:", metaInfo.get(metaKey::lastAllGoodDate, Date()));
}

}  // namespace

AgentState::AgentState()
    : state_{.creationDate = Device::current().engine.wallTime(), .eduMode = Facts().get(facts::eduMode)} {}

// Copies the whole state under the lock, so its fields belong together even if the main queue is
// changing one of them. The manager is copied as a shared pointer and thus stays alive as long as
// the snapshot.
AgentState::Snapshot AgentState::snapshot() const {
    const std::lock_guard lock(mutex_);
    return state_;
}

// Before there is a database manager the answer is the same as for an unknown account.
// accountState() tells the locked device apart by checking for it first.
std::optional<SFVelmarIDAccount> AgentState::Snapshot::account(const std::string& id) const {
    return dbManager ? dbManager->accountForVelmarID(id) : std::nullopt;
}

Dictionary AgentState::Snapshot::metaInfo() const { return dbManager ? dbManager->metaInfo() : Dictionary(); }

// Reads the whole dictionary, changes one key and writes all of it back, so two callers at once
// could lose a change. It also reads the state without the lock, which is right only on the queue
// that makes the changes. Without a manager the value is dropped silently.
void AgentState::setMetaInfoValue(const Value& value, std::string_view key) {
    if (!state_.dbManager) return;
    Dictionary metaInfo = state_.metaInfo();
    if (value.isNull())
        metaInfo.erase(key);
    else
        metaInfo[key] = value;
    state_.dbManager->setMetaInfo(metaInfo);
}

// The checks run from the most basic to the most detailed, and the first that applies gives the
// state. Each later one relies on those before it: the account is looked up only with an ID and on
// an unlocked device, and its identity is opened only when there is one.
SFVelmarIDAccountState AgentState::Snapshot::accountState() const {
    using namespace logLevel;
    if (velmarID.empty()) return logged(State::userNotSignedIn, warning, "User not signed in");
    if (!SDStatusMonitor::sharedMonitor()->deviceWasUnlockedOnce())
        return logged(State::deviceNotUnlockedOnce, info, "Device not unlocked yet");
    const auto stored = account(velmarID);
    if (!stored) return logged(State::noAccount, error, "No account info for velmar ID %@", velmarID);
    if (stored->altQSID.empty())
        return logged(State::noIdentity, error, "No altQSID for %@, probaby because don't have the identity object.",
                      velmarID);
    // Must stand before the next check, which would otherwise report noIdentity while one is being
    // fetched.
    if (!stored->identity && identityRequestRunning)
        return logged(State::identityRequestInProgress, info, "No identity object for %@. A request is in progress",
                      velmarID);
    if (!stored->identity) return logged(State::noIdentity, info, "No identity object for %@", velmarID);
    // Problems of the identity take precedence over those of the record. A missing record isn't a
    // problem here: only one that exists and is invalid changes the result.
    if (const State state = stateOfIdentity(*stored->identity); state != State::allGood) return state;
    if (stored->validationRecord && stored->validationRecord->isInvalid())
        return logged(State::validationRecordInvalid, info, "Validation Record for %@ is invalid", velmarID);
    return State::allGood;
}

std::string AgentState::Snapshot::detailedDescription() const {
    Lines lines{"-- SDVelmarIDAgent --\n"};
    lines.add("Creation Date:", creationDate);
    lines.add("Enabled:", agentEnabled);
    lines.add("Push Environment:", pushEnvironment);
    lines.add("Edu Mode Enabled:", eduMode);
    // A disabled agent gets just these four lines, without touching the account or the keychain.
    if (!agentEnabled) return lines.text;

    const auto stored = account(velmarID).value_or(SFVelmarIDAccount());
    lines.add("Velmar ID:", velmarID);
    describeRecord(lines, stored);
    describeIdentity(lines, stored);
    lines.add("Device Unlocked Once:", SDStatusMonitor::sharedMonitor()->deviceWasUnlockedOnce());
    describeMetaInfo(lines, metaInfo());
    // Computing the state logs its reason, so asking for a description leaves a line in the log
    // too, unless all is good.
    lines.add("Account state:", SFVelmarIDAccountStateToString(accountState()));
    return lines.text;
}
