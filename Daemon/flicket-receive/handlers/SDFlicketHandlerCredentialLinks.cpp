#include "Daemon/flicket-receive/handlers/SDFlicketHandlerCredentialLinks.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/apps/SavedPasswords.h"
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
std::optional<std::string> saveCredential(const std::optional<SFSharablePassword>& credential) {
    if (!credential || credential->displayName.empty()) {
        flicket_log.error(credential ? "### No URL for opening received credential?" : "### No credential?");
        return {};
    }
    flicket_log.notice("Opening password manager url");
    const auto account = savePassword(credential->displayName, credential->user, credential->password);
    if (account) return *account;
    flicket_log.error("The password was not saved: %@", account.error());
    return {};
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

    const auto save = [this](const std::string& url, const Succeeded& done) {
        inBackground([credential = decryptedCredential(url)] { return saveCredential(credential); },
                     [this, done](const std::optional<std::string>& account) {
                         if (account) transfer->savedAccounts.push_back(*account);
                         done(account.has_value());
                     });
    };
    forEachItem(save, [this](bool allSaved) { complete({.success = allSaved}); });
}
