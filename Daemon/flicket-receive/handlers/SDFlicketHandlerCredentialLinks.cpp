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

bool saveCredential(const std::optional<SFSharablePassword>& credential) {
    if (!credential || credential->displayName.empty()) {
        flicket_log.error(credential ? "### No URL for opening received credential?" : "### No credential?");
        return false;
    }
    flicket_log.notice("Opening password manager url");
    const Error error = savePassword(credential->displayName, credential->user, credential->password).error();
    if (error) flicket_log.error("The password was not saved: %@", error);
    return !error;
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
    const auto save = [this](const std::string& url, Succeeded done) {
        inBackground([credential = decryptedCredential(url)] { return saveCredential(credential); }, std::move(done));
    };
    forEachItem(save, [this](bool allSaved) { complete({.success = allSaved}); });
}
