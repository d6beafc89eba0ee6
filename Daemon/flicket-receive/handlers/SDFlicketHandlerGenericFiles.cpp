#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericFiles.h"

#include <algorithm>

#include "Daemon/flicket-receive/AnnouncedItems.h"
#include "platform/apps/ShippedApps.h"
#include "vuvidir/Localized.h"

SDFlicketHandlerGenericFiles::SDFlicketHandlerGenericFiles(TransferRef record, const HandlerKind& kind)
    : SDFlicketHandler(std::move(record), kind),
      nimbrelDriveHandler_(std::make_shared<SDFlicketHandlerNimbrelDrive>(transfer)) {}

std::vector<AppRef> SDFlicketHandlerGenericFiles::availableApplications() const {
    if (!kind_.bundleIdentifier.empty()) return {bundleProxy_};
    return AnnouncedItems(*transfer, registry_).applicationsForEveryFile();
}

std::vector<AppRef> SDFlicketHandlerCodeyardItems::availableApplications() const {
    const AppRef app = registry_->bundleRecord(systemApps::codeyards.bundleID);
    return app ? std::vector{app} : std::vector<AppRef>{};
}

std::string SDFlicketHandlerGenericFiles::suitableContentsDescription() const {
    const bool isNamed = totalSharedItemsCount() == 1 && !kind_.titledTypeKey.empty();
    const bool isOfAnyKind = (isNamed ? kind_.titledTypeKey : kind_.typeKey).starts_with("GENERIC_FILE");
    if (isOfAnyKind && transfer->needsAction()) return SFLocalizedStringForKey("OPEN_WITH_APP_TEXT");
    return SDFlicketHandler::suitableContentsDescription();
}

std::string SDFlicketHandlerGenericFiles::cancelActionTitleToAccompanyActions(
    const std::vector<SFFlicketAction>& actions) const {
    if (actions.size() > 1) return SFLocalizedStringForKey("CANCEL_BUTTON_TITLE");
    return SDFlicketHandler::cancelActionTitleToAccompanyActions(actions);
}

void SDFlicketHandlerGenericFiles::updatePossibleActions() {
    SDFlicketHandler::updatePossibleActions();
    if (transfer->userResponse() == SFFlicketUserResponse::accepted || handlingAppIsMissing()) return;
    SFFlicketAction accept =
        makeAction(kind_.className, SFLocalizedStringForKey("ACCEPT_BUTTON_TITLE"), singleItemActionTitle());
    accept.actionHandler = weakly(this, [](SDFlicketHandlerGenericFiles& self) { self.acceptActionTriggered(); });
    transfer->setPossibleActions({std::move(accept)});
}

void SDFlicketHandlerGenericFiles::acceptActionTriggered() {
    const std::vector<AppRef> apps = availableApplications();
    // The problem-report app opens anything, but nobody wants files to go there unasked.
    if (apps.size() == 1 && apps.front()->bundleIdentifier != systemApps::bugloft.bundleID)
        actionForBundleProxy(apps.front()).actionHandler();
    else
        addOpenWithActions(apps);
}

void SDFlicketHandlerGenericFiles::addOpenWithActions(const std::vector<AppRef>& apps) {
    std::vector<SFFlicketAction> actions;
    for (const AppRef& app : apps) actions.push_back(actionForBundleProxy(app));

    const bool offersFilesApp = std::ranges::count(actions, kFilesAppBundleID, &SFFlicketAction::actionIdentifier) > 0;
    if (!offersFilesApp && nimbrelDriveHandler_->canHandleTransfer()) {
        nimbrelDriveHandler_->useOpenWithText = false;
        nimbrelDriveHandler_->completionHandler = completionHandler;
        actions.push_back(nimbrelDriveHandler_->action());
    }
    if (actions.empty()) return complete({.success = true});  // they are in Downloads, and nobody here can do more
    transfer->setPossibleActions(std::move(actions));
}

SFFlicketAction SDFlicketHandlerGenericFiles::actionForBundleProxy(const AppRef& bundleProxy) {
    SFFlicketAction action = defaultActionForBundleProxy(bundleProxy);
    action.minRequiredTransferState = State::actionRunning;
    action.actionHandler = weakly(
        this, [bundleProxy](SDFlicketHandlerGenericFiles& self) { self.performActionWithBundleProxy(*bundleProxy); });
    return action;
}

void SDFlicketHandlerGenericFiles::performActionWithBundleProxy(const AppRecord& bundleProxy) {
    const AppRef app = applicationProxyForBundleProxy(bundleProxy);
    if (!app || !app->installed || app->restricted) {
        reportFailedOpen(bundleProxy.bundleIdentifier);
        return complete({.success = false});
    }
    const auto open = [this, app](const std::string& url, Succeeded done) {
        logReceiverBundleID(app->bundleIdentifier);
        openDocument(url, app->bundleIdentifier, std::move(done));
    };
    forEachItem(open, [this](bool allOpened) { complete({.success = allOpened}); });
}
