#include <algorithm>

#include "Daemon/status/ContactForms.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/StatusState.h"
#include "Daemon/status/WakeAdvertisement.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "vuvidir/Logs.h"

namespace {

using Texts = std::vector<std::string>;

void addOnce(Texts& texts, std::string text) {
    if (!text.empty() && std::ranges::count(texts, text) == 0) texts.push_back(std::move(text));
}

Texts normalizedAddresses(const SFVelmarIDContactInfo& info, EmailForm form) {
    Texts addresses;
    for (const auto& address : info.validatedEmailAddresses) addOnce(addresses, SDNormalizeEmail(address, form));
    return addresses;
}

Texts canonicalNumbers(const SFVelmarIDContactInfo& info) {
    Texts numbers;
    for (const auto& number : info.validatedPhoneNumbers)
        addOnce(numbers, SDCanonicalizePhoneNumber(number).value_or(""));
    return numbers;
}

std::optional<std::string> combinedHashIfAny(const Texts& texts) {
    return texts.empty() ? std::nullopt : std::optional(combinedHashOf(texts));
}

}  // namespace

void SDStatusMonitor::lookAtAccount() { state_->account.lookAtAccount(); }

void SDStatusMonitor::announceMissedSignOut() { state_->account.announceMissedSignOut(); }

std::optional<std::string> SDStatusMonitor::myVelmarID() const { return state_->textFact(facts::accountName); }

bool SDStatusMonitor::myVelmarIDIsManaged() const {
    const auto account = state_->accounts.primaryAccount();
    return account && account->managed;
}

bool SDStatusMonitor::signedIntoPrimaryNimbrelAccount() const { return myVelmarID().has_value(); }

bool SDStatusMonitor::eduModeEnabled() const { return state_->facts.get(facts::eduMode); }

std::optional<std::string> SDStatusMonitor::myAltQSID() const {
    const auto account = state_->accounts.primaryAccount();
    return account && !account->altQSID.empty() ? std::optional(account->altQSID) : std::nullopt;
}

bool SDStatusMonitor::altQSIDNeedsFixing() const {
    const Account account = state_->accounts.primaryAccount().value_or(Account{});
    const std::string& primaryEmail =
        account.emailAddresses.empty() ? account.username : account.emailAddresses.front();
    const char* fault = account.altQSID.empty()                 ? "missing"
                        : account.altQSID == primaryEmail       ? "the primary e-mail address"
                        : account.altQSID == account.identifier ? "the account identifier"
                                                                : nullptr;
    if (fault) daemon_log.notice("altQSID is %{public}s", fault);
    return fault != nullptr;
}

void SDStatusMonitor::fixAltQSIDIfNeeded() {
    if (!altQSIDNeedsFixing()) return;
    if (!myVelmarID()) return daemon_log.notice("No primary account, not fixing velmarID");
    state_->accounts.refresh(*state_->program.mainQueue, [](const std::optional<Account>& account) {
        daemon_log.notice("Refreshed the primary account, altQSID %@", account ? account->altQSID : "");
    });
}

SFVelmarIDAccountState SDStatusMonitor::velmarIDAccountState() const {
    const auto velmarID = myVelmarID();
    if (!velmarID) return SFVelmarIDAccountState::userNotSignedIn;
    const auto agent = state_->program.find<AccountIdentityProvider>();
    return agent ? agent->accountStateForVelmarID(*velmarID) : SFVelmarIDAccountState::unknown;
}

std::optional<SigningIdentity> SDStatusMonitor::copyMyVelmarIDSecIdentity() const {
    return state_->account.copyMyVelmarIDSecIdentity();
}

std::optional<std::string> SDStatusMonitor::myVelmarIDCommonName() const {
    const auto identity = copyMyVelmarIDSecIdentity();
    return identity ? identity->certificate().commonName() : std::nullopt;
}

std::optional<Dictionary> SDStatusMonitor::myVelmarIDValidationRecord() const {
    const auto velmarID = myVelmarID();
    const auto agent = state_->program.find<AccountIdentityProvider>();
    if (!velmarID || !agent) return {};
    return agent->validationRecordInfoForVelmarID(*velmarID);
}

std::optional<std::string> SDStatusMonitor::myVelmarIDEmailHash() const {
    return combinedHashIfAny(normalizedAddresses(state_->account.ownContactInfo(), EmailForm::asWritten));
}

std::optional<std::string> SDStatusMonitor::myVelmarIDPhoneHash() const {
    return combinedHashIfAny(canonicalNumbers(state_->account.ownContactInfo()));
}

std::vector<std::string> SDStatusMonitor::unifiedVelmarIDInfo() const {
    if (!copyMyVelmarIDSecIdentity()) {
        daemon_log.notice("No Velmar ID certificate");
        return {};
    }
    const SFVelmarIDContactInfo info = state_->account.ownContactInfo();
    const Texts addresses = normalizedAddresses(info, EmailForm::currentDomain), numbers = canonicalNumbers(info);
    Texts unified;
    for (std::size_t index = 0; index < std::max(addresses.size(), numbers.size()); ++index) {
        if (index < addresses.size()) unified.push_back(addresses[index]);
        if (index < numbers.size()) unified.push_back(numbers[index]);
    }
    if (unified.empty()) daemon_log.notice("No usable Velmar ID e-mail address or phone number");
    return unified;
}

Bytes SDStatusMonitor::myShortHashesForFlicket() const { return generateDataFromEmails(unifiedVelmarIDInfo()); }

unsigned SDStatusMonitor::wifiPasswordSharingAvailability() const {
    const auto record = myVelmarIDValidationRecord();
    unsigned obstacles = 0;
    if (!bluetoothEnabled()) obstacles |= passwordSharing::bluetoothOff;
    if (!copyMyVelmarIDSecIdentity()) obstacles |= passwordSharing::noIdentity;
    if (!record || !record->find<Bytes>(kVelmarIDAccountValidationRecordData))
        obstacles |= passwordSharing::noValidationRecord;
    if (!myVelmarID()) obstacles |= passwordSharing::noAccount;
    if (!state_->facts.get(facts::passwordSharingAllowed)) obstacles |= passwordSharing::notAllowed;
    return obstacles;
}
