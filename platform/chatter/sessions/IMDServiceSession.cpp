/*
 * Turns forwarded operations into calls by name, and works out the login status that all sessions
 * share in form. The constructor fills the table of operations, to which derived classes can add,
 * and `receive` looks them up. Login, logout and outside changes all lead to `factsChanged`, which
 * derives the status anew and tells of it only when it differs.
 */
#include "platform/chatter/sessions/IMDServiceSession.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"

namespace {
constexpr std::string_view autoLoginKey = "AutoLogin";
}

const Value& IMDServiceSession::Arguments::operator[](std::size_t place) const {
    // Static, because a reference to it is returned.
    static const Value none;
    return place < values.size() ? values[place] : none;
}

IMDServiceSession::IMDServiceSession(Chatterhub& hub, IMDAccount& account) : account(account), hub_(hub) {
    addOperation("login", [this](const Arguments&) { login(); });
    addOperation("logout", [this](const Arguments&) { logout(); });
    addOperation("autoLogin", [this](const Arguments&) { autoLogin(); });
    addOperation("autoReconnect", [this](const Arguments&) { autoReconnect(); });
    addSetting("setBlockList:", accountBlockListKey, "account:blockListChanged:");
    addSetting("setAllowList:", "AllowList", "account:allowListChanged:");
    addSetting("setBlockingMode:", "BlockingMode", "account:blockingModeChanged:");
    addSetting("setBlockIdleStatus:", "BlockIdleStatus", "account:blockIdleStatusChanged:");
}

void IMDServiceSession::addOperation(std::string_view name, Operation operation) {
    // The table keeps only a view of the name, so the text must outlive the session, as a literal
    // does.
    operations_.emplace_back(name, std::move(operation));
}

void IMDServiceSession::addSetting(std::string_view operation, std::string_view key, ListenerMessage<2> changed) {
    // The key is captured as a view too. Listeners hear of the value only if
    // `writeAccountDefaults` returns true.
    addOperation(operation, [this, key, changed](const Arguments& given) {
        if (account.writeAccountDefaults({{key, given[0]}}))
            account.listeners().send(changed, account.accountID, given[0]);
    });
}

void IMDServiceSession::receive(kondu::Call call) {
    for (const auto& [name, operation] : operations_)
        if (name == call.method) return operation({call.arguments});
    record(call.method);
}

void IMDServiceSession::record(std::string_view operation) const {
    chatter_log.info("Recorded for %{public}s: %{public}s", service(), operation);
}

void IMDServiceSession::login() {
    account.writeAccountDefaults({{autoLoginKey, true}});
    autoLogin();
}

void IMDServiceSession::logout() {
    // Storing the wish makes it outlast the daemon; clearing `wantsLogin_` makes it count at once.
    account.writeAccountDefaults({{autoLoginKey, false}});
    wantsLogin_ = false;
    factsChanged();
}

void IMDServiceSession::autoLogin() {
    // An account that has never stored the key logs in by default. A stored false does not log out
    // a session that already wants to be logged in, since `|=` never clears.
    wantsLogin_ |= account.accountDefaults().get(autoLoginKey, true);
    factsChanged();
}

void IMDServiceSession::factsChanged() {
    // Until the chats are loaded the session counts as logged out, whatever the network does.
    // After that, a wanted login gives `loggedIn` if `whyOffline` is empty, else
    // `waitingForNetwork`.
    const LoginStatus status = !wantsLogin_ || !hub_.chats.isLoaded() ? LoginStatus::loggedOut
                               : whyOffline().empty()                 ? LoginStatus::loggedIn
                                                                      : LoginStatus::waitingForNetwork;
    // The new status is in place before the message is built, as `loginStatusMessage` reads it. A
    // mere change of the reason while waiting is not told.
    if (std::exchange(status_, status) == status) return;
    chatter_log.info("%{public}s has the login status %u", service(), status);
    account.listeners().send("account:loginStatusChanged:message:reason:properties:", account.accountID, status,
                             loginStatusMessage(), std::int32_t{0}, Dictionary{{"addresses", toArray(addresses())}});
    loginStatusChanged();
}

std::string IMDServiceSession::loginStatusMessage() const {
    return status_ == LoginStatus::loggedOut ? "it was logged out" : whyOffline();
}

bool IMDServiceSession::isOwnAddress(std::string_view address) const {
    // The comparison is exact, so an address in other capitals or another format does not count as
    // the user's own.
    return std::ranges::count(addresses(), address) > 0;
}

void IMDServiceSession::refreshServiceCapabilities() {
    record("refreshServiceCapabilities");
    if (account.service.has("SupportsCalls"))
        account.listeners().send("account:capabilitiesChanged:", account.accountID, hub_.daemon.vcCapabilities());
}

const std::string& IMDServiceSession::service() const { return account.service.internalName; }

std::string IMDServiceSession::description() const { return "<session of " + account.accountID + ">"; }
