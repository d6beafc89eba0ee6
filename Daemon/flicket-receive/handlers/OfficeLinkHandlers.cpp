/*
 * Settles whether an office app or the browser opens links to office documents.
 * canHandleTransfer() makes the choice and, when it falls back, leaves a handler for web links
 * behind, to which updatePossibleActions() then hands its work. The choice therefore has to come
 * before the actions are updated.
 */
#include "Daemon/flicket-receive/handlers/OfficeLinkHandlers.h"

#include "platform/values/Text.h"
#include "vuvidir/SFLinks.h"

bool OfficeLinkHandler::fallBackOnBrowser() {
    webLinksHandler_ = std::make_shared<SDFlicketHandlerWebLinks>(transfer);
    return webLinksHandler_->canHandleTransfer();
}

void OfficeLinkHandler::updatePossibleActions() {
    if (!webLinksHandler_) return SDFlicketHandlerGenericLinks::updatePossibleActions();
    // Copied at each update, so that the web handler's actions report to the completion handler
    // that this one has by then.
    webLinksHandler_->completionHandler = completionHandler;
    webLinksHandler_->updatePossibleActions();
}

SDFlicketHandlerWorkletLinks::SDFlicketHandlerWorkletLinks(TransferRef transfer)
    : OfficeLinkHandler(std::move(transfer)) {
    bundleProxy_ = bundleProxyForWorkletURL(firstLink());
}

AppRef SDFlicketHandlerWorkletLinks::bundleProxyForWorkletURL(std::string_view url) {
    const std::string name = SFWorkletLinkToAppName(url).value_or("");
    for (const SystemApp* candidate : {&systemApps::penmere, &systemApps::cellwick, &systemApps::slidewell}) {
        if (!equalIgnoringCase(name, candidate->name)) continue;
        const AppRef app = registry_->bundleRecord(candidate->bundleID);
        // Kept for the description, also when the app is not there and its built-in name has to
        // do. A link of no known app leaves it empty.
        appName_ = app ? app->localizedName : candidate->name;
        return app;
    }
    return nullptr;
}

// The links come first, since the generic rule may wait for each.
bool SDFlicketHandlerWorkletLinks::canHandleTransfer() {
    return everyLink(SFIsWorkletLink) && (OfficeLinkHandler::canHandleTransfer() || fallBackOnBrowser());
}

std::string SDFlicketHandlerWorkletLinks::suitableContentsDescription() const {
    const std::size_t count = totalSharedItemsCount();
    const auto documentName = SFWorkletLinkToDocumentName(firstLink());
    if (count == 1 && documentName) return alertMessage({"WORKLET_LINK_WITH_TITLE", 1}, {appName_, *documentName});
    return alertMessage({"WORKLET_LINK", count}, {std::to_string(count), appName_});
}

SDFlicketHandlerSlidewellLiveLinks::SDFlicketHandlerSlidewellLiveLinks(TransferRef transfer)
    : OfficeLinkHandler(std::move(transfer)) {
    bundleProxy_ = registry_->bundleRecord(systemApps::slidewell.bundleID);
}

bool SDFlicketHandlerSlidewellLiveLinks::canHandleTransfer() {
    // Here a missing app alone leads to the browser; the generic rule is not asked.
    return everyLink(SFIsSlidewellLiveLink) && (bundleProxy_ || fallBackOnBrowser());
}
