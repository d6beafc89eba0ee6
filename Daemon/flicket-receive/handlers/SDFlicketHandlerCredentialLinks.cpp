#include "Daemon/flicket-receive/handlers/SDFlicketHandlerCredentialLinks.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/apps/SavedPasswords.h"
#include "platform/keychain/KeychainKeys.h"
#include "vuvidir/Logs.h"

namespace {

std::optional<SFSharablePassword> decryptedCredential(std::string_view url) {
    flicket_log.notice("Grabbing credential from Flicket handler...");
    const auto monitor = SDStatusMonitor::sharedMonitor();
    if (const auto identity = monitor->copyMyVelmarIDSecIdentity())
        return SFSharablePasswordForEncryptedFlicketURL(url, identity->key);
    if (!monitor->myVelmarID())
        flicket_log.error("### Failed to grab myAccount?");
    else if (monitor->velmarIDAccountState() != SFVelmarIDAccountState::noPrivateKey)
        flicket_log.error("### Failed to grab myIdentity?");
    else
        flicket_log.error("### Failed to grab myPrivateKey?");
    return {};
}

// Answers the account for which it is saved.
Result<std::string> saveCredential(const std::optional<SFSharablePassword>& credential) {
    if (!credential || credential->displayName.empty()) {
        flicket_log.error(credential ? "### No URL for opening received credential?" : "### No credential?");
        return posixError(posix::badMessage);
    }
    flicket_log.notice("Opening password manager url");
    return savePassword(credential->displayName, credential->user, credential->password);
}

bool mayPass(const Error& error) {
    return error.is(osStatusDomain, kKeychainInteractionNotAllowed) || error.is(osStatusDomain, kKeychainDiskFailure);
}

}  // namespace

std::string SDFlicketHandlerCredentialLinks::titleOfSingleItem() const {
    if (displayName_.empty() && !transfer->receivedItems.empty())
        if (const auto credential = decryptedCredential(transfer->receivedItems.front().url))
            displayName_ = credential->displayName;
    return displayName_;
}

void SDFlicketHandlerCredentialLinks::updatePossibleActions() {
    SDFlicketHandler::updatePossibleActions();
    SFFlicketAction action = makeAction(kind_.className, singleItemActionTitle(), singleItemActionTitle());
    action.actionHandler = weakly(this, [](SDFlicketHandlerCredentialLinks& self) { self.handleAction(); });
    transfer->setPossibleActions({std::move(action)});
}

void SDFlicketHandlerCredentialLinks::handleAction() {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    if (monitor->myVelmarID() && !monitor->copyMyVelmarIDSecIdentity())  // it comes some time after the first unlock
        return postpone(posixError(posix::tryAgain, "the account has no certificate yet"));

    transfer->savedAccounts.clear();
    const auto obstacle = std::make_shared<Error>();
    const auto save = [this, obstacle](const std::string& url, const Succeeded& done) {
        const auto noteAccount = [this, obstacle, done](const Result<std::string>& account) {
            if (account)
                transfer->savedAccounts.push_back(*account);
            else
                flicket_log.error("The password was not saved: %@", account.error());
            if (mayPass(account.error())) *obstacle = account.error();
            done(static_cast<bool>(account));
        };
        inBackground([credential = decryptedCredential(url)] { return saveCredential(credential); }, noteAccount);
    };
    forEachItem(save,
                [this, obstacle](bool allSaved) { *obstacle ? postpone(*obstacle) : complete({.success = allSaved}); });
}
