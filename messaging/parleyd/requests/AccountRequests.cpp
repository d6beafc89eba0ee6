#include "messaging/parleyd/requests/Requests.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/values/Text.h"

namespace {

void eachActiveSession(Request& request, void (IMDServiceSession::*operation)()) {
    for (IMDServiceSession* session : request.hub.accounts.activeSessions()) (session->*operation)();
}

}  // namespace

void autoLoginActiveAccountsIfNecessary(Request& request) {
    messaging_log.debug("Request to auto log in all accounts");
    eachActiveSession(request, &IMDServiceSession::autoLogin);
}

void loginAllAccounts(Request& request) {
    messaging_log.debug("Request to log in all accounts");
    eachActiveSession(request, &IMDServiceSession::login);
}

void logoutAllAccounts(Request& request) {
    messaging_log.debug("Request to log out all accounts");
    eachActiveSession(request, &IMDServiceSession::logout);
}

void changeMyStatus(Request& request, const Value& status, const std::optional<std::string>& accountID) {
    for (IMDAccount* account : request.hub.accounts.accounts())
        if (!accountID || account->accountID == *accountID) account->changeStatus(status);
}

void addAccount(Request& request, const std::string& accountID, const Dictionary& defaults,
                const std::string& serviceName) {
    const IMDService* service = request.hub.services.serviceWithName(serviceName);
    if (!service) return;
    if (IMDAccount* added =
            request.hub.accounts.addAccount(service->newAccountWithAccountDefaults(defaults, accountID)))
        request.hub.accounts.setupAccount(*added);
}

void removeAccount(Request& request, const std::string& accountID) {
    messaging_log.info("Removing account: %@", accountID);
    if (IMDAccount* account = request.hub.accounts.accountForAccountID(accountID))
        request.hub.accounts.removeAccount(*account);
}

void activateAccounts(Request& request, const Texts& accountIDs) {
    messaging_log.info("Activating accounts: %@", join(accountIDs, ", "));
    request.hub.accounts.activateAccounts(accountIDs);
}

void deactivateAccounts(Request& request, const Texts& accountIDs) {
    messaging_log.info("Deactivating accounts: %@", join(accountIDs, ", "));
    request.hub.accounts.deactivateAccounts(accountIDs);
}

void writeAccount(Request& request, const std::string& accountID, const Dictionary& defaults) {
    if (IMDAccount* account = request.hub.accounts.accountForAccountID(accountID))
        account->writeAccountDefaults(defaults);
}

void requestBuddyPicturesAndProperties(Request& request, const std::string& accountID) {
    const IMDAccount* account = request.hub.accounts.accountForAccountID(accountID);
    const IMDServiceSession* session = account ? account->session() : nullptr;
    const auto describe = [](const auto* object) { return object ? object->description() : "(null)"; };
    messaging_log.debug("requestBuddyPicturesAndPropertiesForAccount: %@   session: %@  account: %@", describe(account),
                        describe(session), describe(account));
    request.daemon.broadcasterForService(session ? session->service() : "", request.context)
        .send("account:buddyProperties:buddyPictures:", accountID, session ? session->buddyProperties() : Value(),
              session ? session->buddyPictures() : Value());
}
