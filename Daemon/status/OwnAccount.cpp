#include "Daemon/status/OwnAccount.h"

#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::string_view lastAccountKey = "LastAccount";
constexpr Duration pauseAfterFailure = 10s;

}  // namespace

void OwnAccount::watchAccount() {
    auto account = accounts_.primaryAccount();
    {
        const std::lock_guard lock(mutex_);
        knownAccount_ = std::move(account);
    }
    context_.keep(accounts_.observe(context_.program.mainQueue, context_.whileAlive([this] { lookAtAccount(); })));

    // Cleared at once, since the observers after us may ask for the new identity.
    const Task identityChanged = context_.whileAlive([this] {
        clearAccountInfo();
        context_.program.mainQueue->async(context_.whileAlive([this] { accountInfoChanged(); }));
    });
    for (const auto name : {SFVelmarIDIdentityDidChangeNotification, SFVelmarIDValidationRecordDidChangeNotification})
        context_.keep(context_.center->observe(name, [identityChanged](const Notification&) { identityChanged(); }));
    context_.program.mainQueue->async(context_.whileAlive([this] { followClock(); }));
}

// What had expired, or was not valid yet, may count now.
void OwnAccount::followClock() {
    clockSettings_ = observeClockSettings(context_.program.mainQueue, [this] {
        clearAccountInfo();
        changed_();
    });
}

void OwnAccount::lookAtAccount() {
    const auto now = accounts_.primaryAccount();
    std::unique_lock lock(mutex_);
    const auto before = std::exchange(knownAccount_, now);
    lock.unlock();
    if (now == before) return;

    const Account none;
    const Account &old = before ? *before : none, &current = now ? *now : none;
    accountChanged({old.username, current.username,
                    now && (current.username != old.username || current.signInDate != old.signInDate)});
}

void OwnAccount::accountChanged(const AccountChange& change) {
    if (featuresListen_) rememberAccount();
    clearAccountInfo();
    changed_();
    context_.center->post(kStatusVelmarIDChanged, nullptr, change.userInfo());
}

void OwnAccount::accountInfoChanged() {
    changed_();
    context_.center->post(kStatusVelmarIDAccountInfoChanged);
}

void OwnAccount::clearAccountInfo() {
    const std::lock_guard lock(mutex_);
    ownIdentity_.reset();
    ++accountInfoClearings_;
}

void OwnAccount::announceMissedSignOut() {
    featuresListen_ = true;
    const std::string last = Defaults(daemonDefaultsDomain).text(lastAccountKey).value_or(""),
                      current = context_.monitor.myVelmarID().value_or("");
    if (!last.empty() && last != current) return accountChanged({last, current, !current.empty()});
    rememberAccount();
}

// For the daemon's next life, which may come after a sign-out.
void OwnAccount::rememberAccount() {
    const std::optional<std::string> current = context_.monitor.myVelmarID();
    const Result<void> stored = Defaults(daemonDefaultsDomain).set(lastAccountKey, current ? Value(*current) : Value());
    if (stored) return;
    daemon_log.error("The account cannot be remembered: %@", stored.error());
    context_.program.mainQueue->after(pauseAfterFailure, context_.whileAlive([this] { rememberAccount(); }));
}

std::optional<SigningIdentity> OwnAccount::copyMyVelmarIDSecIdentity() {
    const auto velmarID = context_.monitor.myVelmarID();
    const auto agent = context_.program.find<AccountIdentityProvider>();
    if (!velmarID || !agent) return {};

    std::unique_lock lock(mutex_);
    if (ownIdentity_ && ownIdentity_->velmarID == velmarID) return ownIdentity_->identity;
    const std::uint64_t clearings = accountInfoClearings_;
    lock.unlock();

    // The agent may take seconds to answer, and reads the monitor meanwhile.
    const auto identity = agent->copyIdentityForVelmarID(*velmarID);
    if (!identity || context_.monitor.myVelmarID() != velmarID) return {};

    lock.lock();
    if (accountInfoClearings_ == clearings) ownIdentity_ = OwnIdentity{*velmarID, *identity};
    return identity;
}

// What the account server has validated; until it has, what the account store says.
SFVelmarIDContactInfo OwnAccount::ownContactInfo() const {
    const auto account = accounts_.primaryAccount();
    if (!account) return {};
    const auto agent = context_.program.find<AccountIdentityProvider>();
    if (auto validated = agent ? agent->contactInfoForVelmarID(account->username) : std::nullopt) return *validated;
    return {.validatedEmailAddresses = account->emailAddresses, .validatedPhoneNumbers = account->phoneNumbers};
}
