#include <algorithm>

#include "Daemon/status/ContactForms.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/StatusState.h"
#include "Daemon/status/WakeAdvertisement.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"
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

void SDStatusMonitor::State::watchAccount() {
    auto account = accounts.primaryAccount();
    {
        const std::lock_guard lock(mutex);
        knownAccount = std::move(account);
    }
    keep(accounts.observe(program.mainQueue, whileAlive([this] { monitor.lookAtAccount(); })));

    // Cleared at once, since the observers after us may ask for the new identity.
    const Task identityChanged = whileAlive([this] {
        clearAccountInfo();
        program.mainQueue->async(whileAlive([this] { accountInfoChanged(); }));
    });
    for (const auto name : {SFVelmarIDIdentityDidChangeNotification, SFVelmarIDValidationRecordDidChangeNotification})
        keep(center->observe(name, [identityChanged](const Notification&) { identityChanged(); }));
}

namespace {

constexpr std::string_view lastAccountKey = "LastAccount";

std::string lastAccount() { return Defaults(daemonDefaultsDomain).text(lastAccountKey).value_or(""); }

void rememberAccount(const std::string& name) {
    if (name == lastAccount()) return;
    if (const Error error =
            Defaults(daemonDefaultsDomain).set(lastAccountKey, name.empty() ? Value() : Value(name)).error())
        daemon_log.error("The account cannot be remembered: %@", error);
}

}  // namespace

void SDStatusMonitor::lookAtAccount() {
    const auto now = state_->accounts.primaryAccount();
    std::unique_lock lock(state_->mutex);
    const auto before = std::exchange(state_->knownAccount, now);
    lock.unlock();
    if (now == before) return;

    const Account none;
    const Account &old = before ? *before : none, &current = now ? *now : none;
    state_->accountChanged({old.username, current.username,
                            now && (current.username != old.username || current.signInDate != old.signInDate)});
}

void SDStatusMonitor::State::accountChanged(const AccountChange& change) {
    if (featuresListen) rememberAccount(change.after);
    clearAccountInfo();
    rebuildMeCard();
    updateDiscoverableMode();
    center->post(kStatusVelmarIDChanged, nullptr, change.userInfo());
}

void SDStatusMonitor::State::accountInfoChanged() {
    rebuildMeCard();
    updateDiscoverableMode();
    center->post(kStatusVelmarIDAccountInfoChanged);
}

void SDStatusMonitor::State::clearAccountInfo() {
    const std::lock_guard lock(mutex);
    ownIdentity.reset();
    ++accountInfoClearings;
}

void SDStatusMonitor::announceMissedSignOut() {
    state_->featuresListen = true;
    const std::string last = lastAccount(), current = myVelmarID().value_or("");
    if (!last.empty() && last != current) return state_->accountChanged({last, current, !current.empty()});
    rememberAccount(current);
}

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
    const auto velmarID = myVelmarID();
    const auto agent = state_->program.find<AccountIdentityProvider>();
    if (!velmarID || !agent) return {};

    std::unique_lock lock(state_->mutex);
    if (state_->ownIdentity && state_->ownIdentity->velmarID == velmarID) return state_->ownIdentity->identity;
    const std::uint64_t clearings = state_->accountInfoClearings;
    lock.unlock();

    // The agent may take seconds to answer, and reads the monitor meanwhile.
    const auto identity = agent->copyIdentityForVelmarID(*velmarID);
    if (!identity || myVelmarID() != velmarID) return {};

    lock.lock();
    if (state_->accountInfoClearings == clearings) state_->ownIdentity = State::OwnIdentity{*velmarID, *identity};
    return identity;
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

// What the account server has validated; until it has, what the account store says.
SFVelmarIDContactInfo SDStatusMonitor::State::ownContactInfo() const {
    const auto account = accounts.primaryAccount();
    if (!account) return {};
    const auto agent = program.find<AccountIdentityProvider>();
    if (auto validated = agent ? agent->contactInfoForVelmarID(account->username) : std::nullopt) return *validated;
    return {.validatedEmailAddresses = account->emailAddresses, .validatedPhoneNumbers = account->phoneNumbers};
}

std::optional<std::string> SDStatusMonitor::myVelmarIDEmailHash() const {
    return combinedHashIfAny(normalizedAddresses(state_->ownContactInfo(), EmailForm::asWritten));
}

std::optional<std::string> SDStatusMonitor::myVelmarIDPhoneHash() const {
    return combinedHashIfAny(canonicalNumbers(state_->ownContactInfo()));
}

std::vector<std::string> SDStatusMonitor::unifiedVelmarIDInfo() const {
    if (!copyMyVelmarIDSecIdentity()) {
        daemon_log.notice("No Velmar ID certificate");
        return {};
    }
    const SFVelmarIDContactInfo info = state_->ownContactInfo();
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
