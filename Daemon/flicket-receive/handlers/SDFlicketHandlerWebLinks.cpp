#include "Daemon/flicket-receive/handlers/SDFlicketHandlerWebLinks.h"

#include "platform/apps/ShippedApps.h"
#include "platform/urls/Urls.h"

SDFlicketHandlerWebLinks::SDFlicketHandlerWebLinks(TransferRef transfer)
    : SDFlicketHandlerGenericLinks(std::move(transfer), std::string(kBrowserAppBundleID)) {}

bool SDFlicketHandlerWebLinks::canHandleTransfer() { return everyLink(isWebURL); }

std::int64_t SDFlicketHandlerWebLinks::transferTypes() const {
    return SDFlicketHandlerGenericLinks::transferTypes() | kSFFlicketTransferTypeWebLinks;
}

std::string SDFlicketHandlerWebLinks::suitableContentsDescription() const {
    if (totalSharedItemsCount() != 1 || transfer->completedURLs.empty()) return countingAlertMessage("WEBSITE");
    const SFFlicketTransferMetaData& metaData = transfer->metaData;
    const std::string pageTitle = metaData.senderBundleID == kBrowserAppBundleID ? metaData.itemsDescription() : "";
    return alertMessage({"WEBSITE_WITH_TITLE", 1},
                        {pageTitle.empty() ? simplifiedDisplayString(transfer->completedURLs.front()) : pageTitle});
}
