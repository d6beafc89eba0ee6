#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericFiles.h"

#include <algorithm>

#include "platform/apps/ShippedApps.h"
#include "platform/filetypes/Types.h"
#include "vuvidir/Localized.h"
#include "vuvidir/OperationKeys.h"

namespace {

std::vector<AppRef> applicationsOpening(const AppRegistry& registry, const Dictionary& rawFile) {
    const DocumentRecord document{rawFile.get(kSFOperationFileNameKey, ""), rawFile.get(kSFOperationFileTypeKey, "")};
    std::vector<AppRef> apps;
    if (!SFIsCoreType(document.type)) apps = registry.applicationsForBeamedDocument(document);
    return apps.empty() ? registry.applicationsForDocument(document) : apps;
}

}  // namespace

SDFlicketHandlerGenericFiles::SDFlicketHandlerGenericFiles(TransferRef record,
                                                           std::optional<std::string> bundleIdentifier)
    : SDFlicketHandler(std::move(record), std::move(bundleIdentifier)),
      nimbrelDriveHandler_(std::make_shared<SDFlicketHandlerNimbrelDrive>(transfer)) {}

SDFlicketHandlerGenericFiles::SDFlicketHandlerGenericFiles(TransferRef record, const SystemApp& app)
    : SDFlicketHandlerGenericFiles(std::move(record), std::string(app.bundleID)) {
    if (bundleProxy_) availableApplications = std::vector{bundleProxy_};
}

bool SDFlicketHandlerGenericFiles::canHandleTransfer() {
    if (!isJustFiles()) return false;
    if (!availableApplications && transfer->metaData.items.size() == 1)
        availableApplications = applicationsOpeningEveryFile();
    return availableApplications && !availableApplications->empty();
}

std::vector<AppRef> SDFlicketHandlerGenericFiles::applicationsOpeningEveryFile() const {
    const std::vector<Dictionary>& files = transfer->metaData.rawFiles;
    if (files.empty()) return {};
    std::vector<AppRef> common = applicationsOpening(*registry_, files.front());
    for (const Dictionary& file : std::span(files).subspan(1)) {
        const std::vector<AppRef> apps = applicationsOpening(*registry_, file);
        std::erase_if(common, [&](const AppRef& app) { return std::ranges::count(apps, app) == 0; });
    }
    return common;
}

std::int64_t SDFlicketHandlerGenericFiles::transferTypes() const {
    return SDFlicketHandler::transferTypes() | kSFFlicketTransferTypeGenericFiles;
}

std::string SDFlicketHandlerGenericFiles::suitableContentsDescription() const {
    if (transfer->needsAction()) return SFLocalizedStringForKey("OPEN_WITH_APP_TEXT");
    const std::vector<Dictionary>& files = transfer->metaData.rawFiles;
    if (totalSharedItemsCount() != 1 || files.empty()) return countingAlertMessage("GENERIC_FILE");
    return alertMessage({"GENERIC_FILE_WITH_TITLE", 1}, {files.front().get(kSFOperationFileNameKey, "")});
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
        makeAction(className(), SFLocalizedStringForKey("ACCEPT_BUTTON_TITLE"), singleItemActionTitle());
    accept.actionHandler = weakly(this, [](SDFlicketHandlerGenericFiles& self) { self.acceptActionTriggered(); });
    transfer->setPossibleActions({std::move(accept)});
}

void SDFlicketHandlerGenericFiles::acceptActionTriggered() {
    const std::vector<AppRef> apps = availableApplications.value_or(std::vector<AppRef>{});
    // The problem-report app opens anything, but nobody wants files to go there unasked.
    if (apps.size() == 1 && apps.front()->bundleIdentifier != systemApps::bugloft.bundleID)
        actionForBundleProxy(apps.front()).actionHandler();
    else
        addOpenWithActions();
}

void SDFlicketHandlerGenericFiles::addOpenWithActions() {
    std::vector<SFFlicketAction> actions;
    for (const AppRef& app : availableApplications.value_or(std::vector<AppRef>{}))
        actions.push_back(actionForBundleProxy(app));

    const bool offersFilesApp = std::ranges::count(actions, kFilesAppBundleID, &SFFlicketAction::actionIdentifier) > 0;
    if (!offersFilesApp && nimbrelDriveHandler_->canHandleTransfer()) {
        nimbrelDriveHandler_->useOpenWithText = false;
        nimbrelDriveHandler_->completionHandler = completionHandler;
        actions.push_back(nimbrelDriveHandler_->action());
    }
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
    forEachCompletedURL(open, [this](bool allOpened) { complete({.success = allOpened}); });
}
