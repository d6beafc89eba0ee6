#include "platform/chatter/IMDAccountController.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatter/sessions/SessionClasses.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/Facts.h"

namespace {

constexpr std::string_view accountsDomain = "com.velmar.chatter.accounts", accountsKey = "Accounts",
                           awayAccountsKey = "AwayAccounts";
constexpr std::size_t accountsMax = 64;

struct StoredAccount {
    std::string accountID, service;
    Dictionary defaults;
    bool active = false, disabledAutomatically = false, fromFacts = false;

    static void fields(auto& account, auto field) {
        field("AccountID", account.accountID);
        field("Service", account.service);
        field("Defaults", account.defaults);
        field("Active", account.active);
        field("DisabledAutomatically", account.disabledAutomatically);
        field("FromFacts", account.fromFacts);
    }
};

}  // namespace

IMDAccountController::IMDAccountController(Chatterhub& hub)
    : hub_(hub),
      retry_(hub.program.mainQueue, [this] { save(); }),
      atExit_(hub.program.atExit(hub.program.mainQueue, [this] {
          if (isUnsaved_) save();
      })) {}

Result<void> IMDAccountController::load() {
    if (!factChanges_) {
        TRY(restore());
        factChanges_ = Facts(hub_.program.device).observeAny(hub_.program.mainQueue, [this] { (void)followFacts(); });
    }
    givenByFacts_.clear();
    TRY(followFacts());
    loaded_ = true;
    return {};
}

Result<void> IMDAccountController::restore() {
    const Result<Dictionary> stored = Defaults(accountsDomain, hub_.program.device).stored.load();
    isDamaged_ = isDamage(stored.error());
    if (!stored) warning_log.warning("Could not read the accounts: %@", stored.error());
    if (!stored && !isDamaged_) return stored.error();
    awayAccounts_ = stored.valueOr({}).get(awayAccountsKey, Dictionary());
    for (const Value& each : stored.valueOr({}).get(accountsKey, Array()))
        if (auto account = accountFrom(each)) accounts_.push_back(std::move(account));
    return {};
}

std::unique_ptr<IMDAccount> IMDAccountController::accountFrom(const Value& fields) {
    const auto stored = recordFields::decode<StoredAccount>(fields.to<Dictionary>().value_or(Dictionary()));
    const IMDService* service = hub_.services.serviceWithName(stored.service);
    auto account = service ? service->newAccountWithAccountDefaults(stored.defaults, stored.accountID) : nullptr;
    if (!account) return nullptr;
    account->hub_ = &hub_;
    account->active_ = stored.active;
    account->disabledAutomatically_ = stored.disabledAutomatically;
    account->fromFacts_ = stored.fromFacts;
    return account;
}

Dictionary IMDAccountController::storedForm(const IMDAccount& account) {
    return recordFields::encode(StoredAccount{account.accountID, account.service.internalName, account.defaults_,
                                              account.active_, account.disabledAutomatically_, account.fromFacts_});
}

void IMDAccountController::save() {
    if (isDamaged_) return;
    Array all;
    for (const auto& account : accounts_) all.push_back(storedForm(*account));
    const Result<void> stored =
        Defaults(accountsDomain, hub_.program.device).stored.update([&](Dictionary& preferences) {
            preferences[awayAccountsKey] = awayAccounts_;
            preferences[accountsKey] = all;
        });
    isUnsaved_ = !stored;
    if (stored) return retry_.succeeded();
    warning_log.warning("Could not store the accounts: %@", stored.error());
    retry_.failed();
}

// An account that a client has removed stays away until its facts change, or the accounts are loaded again.
Result<void> IMDAccountController::followFacts() {
    const Facts facts = TRY(Facts(hub_.program.device).read());
    const std::vector<std::string> before = std::exchange(givenByFacts_, {});
    for (const IMDService& service : hub_.services.services()) givenByFacts_.push_back(service.accountIDGivenBy(facts));

    for (IMDAccount* account : accounts())
        if (account->fromFacts_ && account->accountID != account->service.accountIDGivenBy(facts)) takeAway(*account);
    for (const IMDService& service : hub_.services.services()) {
        const std::string accountID = service.accountIDGivenBy(facts);
        if (!std::ranges::count(before, accountID) && !accountForAccountID(accountID)) give(service, accountID, facts);
    }
    for (IMDAccount* account : accounts()) updateSession(*account);
    hub_.downloads.tryAgain();
    if (before != givenByFacts_ && hub_.chats.isLoaded()) hub_.unsent.review();
    return {};
}

void IMDAccountController::updateSession(IMDAccount& account) {
    if (!account.active_ || !account.fromFacts_) {
        account.session_.reset();
    } else if (account.session_) {
        account.session_->factsChanged();
    } else {
        account.session_ = allSessionClasses().make(account.service.sessionClass, hub_, account);
        if (hub_.chats.isLoaded()) account.session_->autoLogin();
    }
}

// With its settings kept: a SIM may only be locked for a moment.
void IMDAccountController::takeAway(IMDAccount& account) {
    if (awayAccounts_.size() >= accountsMax) awayAccounts_.erase(std::string(awayAccounts_.begin()->key));
    awayAccounts_[account.accountID] = storedForm(account);
    removeAccount(account);
}

void IMDAccountController::give(const IMDService& service, const std::string& accountID, const Facts& facts) {
    const Dictionary away = awayAccounts_.get(accountID, Dictionary());
    const auto stored = recordFields::decode<StoredAccount>(away);
    awayAccounts_.erase(accountID);
    Dictionary defaults{{"LoginID", service.loginGivenBy(facts)}};
    defaults.merge(stored.defaults);
    IMDAccount* added = addAccount(service.newAccountWithAccountDefaults(defaults, accountID));
    if (!added) return;
    if (away.empty()) return setupAccount(*added);
    setActive(*added, stored.active);
    added->setWasDisabledAutomatically(stored.disabledAutomatically);
}

IMDAccountController::Accounts IMDAccountController::accounts() const {
    Accounts all;
    for (const auto& account : accounts_) all.push_back(account.get());
    return all;
}

IMDAccountController::Accounts IMDAccountController::accountsForService(std::string_view service) const {
    Accounts found = accounts();
    std::erase_if(found, [&](const IMDAccount* account) { return account->service.internalName != service; });
    return found;
}

IMDAccountController::Accounts IMDAccountController::activeAccountsForService(std::string_view service) const {
    Accounts found = accountsForService(service);
    std::erase_if(found, [](const IMDAccount* account) { return !account->isActive(); });
    return found;
}

IMDAccount* IMDAccountController::accountForAccountID(std::string_view accountID) const {
    const auto found = std::ranges::find(accounts_, accountID, &IMDAccount::accountID);
    return found == accounts_.end() ? nullptr : found->get();
}

std::vector<IMDServiceSession*> IMDAccountController::activeSessions() const {
    std::vector<IMDServiceSession*> sessions;
    for (const auto& account : accounts_)
        if (account->session()) sessions.push_back(account->session());
    return sessions;
}

IMDServiceSession* IMDAccountController::sessionForAccount(std::string_view accountID) const {
    const IMDAccount* account = accountForAccountID(accountID);
    return account ? account->session() : nullptr;
}

IMDServiceSession* IMDAccountController::anySessionForServiceName(std::string_view service) const {
    for (IMDServiceSession* session : activeSessions())
        if (session->service() == service) return session;
    return nullptr;
}

IMDAccount* IMDAccountController::addAccount(std::unique_ptr<IMDAccount> account) {
    if (!account || accountForAccountID(account->accountID)) return nullptr;
    account->fromFacts_ = account->accountID == account->service.accountIDGivenBy(Facts(hub_.program.device));
    // No client's account may take a name that the facts could come to give.
    const bool hasKeptName = hub_.services.serviceWithName(account->accountID.substr(0, account->accountID.find('/')));
    if (!account->fromFacts_ && (hasKeptName || accounts_.size() >= accountsMax)) return nullptr;

    IMDAccount& added = *accounts_.emplace_back(std::move(account));
    added.hub_ = &hub_;
    save();
    added.listeners().send("accountAdded:defaults:service:", added.accountID, added.defaults_,
                           added.service.internalName);
    return &added;
}

void IMDAccountController::setupAccount(IMDAccount& account) {
    if (account.service.has("ActivateNewAccounts")) setActive(account, true);
}

void IMDAccountController::removeAccount(IMDAccount& account) {
    setActive(account, false);
    account.listeners().send("accountRemoved:", account.accountID);
    std::erase_if(accounts_, [&](const auto& any) { return any.get() == &account; });
    save();
}

void IMDAccountController::activateAccounts(const std::vector<std::string>& accountIDs) {
    for (const std::string& accountID : accountIDs)
        if (IMDAccount* account = accountForAccountID(accountID)) setActive(*account, true);
}

void IMDAccountController::deactivateAccounts(const std::vector<std::string>& accountIDs) {
    for (const std::string& accountID : accountIDs)
        if (IMDAccount* account = accountForAccountID(accountID)) setActive(*account, false);
}

void IMDAccountController::setActive(IMDAccount& account, bool active) {
    if (std::exchange(account.active_, active) == active) return;
    account.disabledAutomatically_ = false;
    save();
    Array activeIDs;
    for (const IMDAccount* other : activeAccountsForService(account.service.internalName))
        activeIDs.push_back(other->accountID);
    account.listeners().send("activeAccountsChanged:forService:", activeIDs, account.service.internalName);
    updateSession(account);
}
