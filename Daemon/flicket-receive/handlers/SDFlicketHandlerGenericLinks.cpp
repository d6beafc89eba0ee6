#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericLinks.h"

#include "Daemon/flicket-receive/AnnouncedItems.h"
#include "platform/apps/ShippedApps.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

namespace {

std::string shownAddress(const std::string& url) {
    const std::string address = shownTitle(simplifiedDisplayString(url)), host = shownHost(url);
    return host.starts_with("...") ? host : address;
}

}  // namespace

SDFlicketHandlerGenericLinks::SDFlicketHandlerGenericLinks(TransferRef record, const HandlerKind& kind)
    : SDFlicketHandler(std::move(record), kind) {
    if (kind_.bundleIdentifier.empty() && !transfer->receivedItems.empty())
        bundleProxy_ = applicationTaking(transfer->receivedItems.back().url, *registry_);
}

std::string SDFlicketHandlerGenericLinks::firstLink() const {
    return transfer->receivedItems.empty() ? "" : transfer->receivedItems.front().url;
}

std::string SDFlicketHandlerGenericLinks::withHost(std::string_view title) const {
    const std::string host = isWebURL(firstLink()) ? shownHost(firstLink()) : "";
    return shownTitle(title) + (host.empty() ? "" : " (" + host + ")");
}

std::string SDFlicketHandlerGenericLinks::suitableContentsDescription() const {
    const std::size_t count = totalSharedItemsCount();
    std::vector<std::string> arguments{bundleProxy_ ? bundleProxy_->localizedName : ""};
    if (count != 1) arguments.insert(arguments.begin(), std::to_string(count));
    return alertMessage({kind_.typeKey, count}, std::move(arguments));
}

void SDFlicketHandlerGenericLinks::updatePossibleActions() {
    SDFlicketHandler::updatePossibleActions();
    if (!bundleProxy_) return;
    SFFlicketAction action = defaultActionForBundleProxy(bundleProxy_);
    action.actionHandler = weakly(this, [](SDFlicketHandlerGenericLinks& self) {
        self.openURLs(self.transfer->urlsToOpen(), [&self](bool opened) { self.complete({.success = opened}); });
    });
    transfer->setPossibleActions({std::move(action)});
}

std::string SDFlicketHandlerWebLinks::titleOfSingleItem() const {
    const SFFlicketTransferMetaData& metaData = transfer->metaData;
    const std::string pageTitle = metaData.senderBundleID == kBrowserAppBundleID ? metaData.itemsDescription() : "";
    return pageTitle.empty() ? shownAddress(firstLink()) : withHost(pageTitle);
}
