/*
 * Offers a transfer of links two actions: open them in an app now, or keep them for later. The
 * constructor settles which app that is, the description names it, and without one
 * updatePossibleActions leaves what the base class has set. For web links it also makes up the
 * title of a single item.
 */
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericLinks.h"

#include "Daemon/flicket-receive/AnnouncedItems.h"
#include "platform/apps/ShippedApps.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Localized.h"

SDFlicketHandlerGenericLinks::SDFlicketHandlerGenericLinks(TransferRef record, const HandlerKind& kind)
    : SDFlicketHandler(std::move(record), kind) {
    // The last item's URL decides for the whole transfer. A kind that names its own app is not
    // looked up here, nor is a transfer without items.
    if (kind_.bundleIdentifier.empty() && !transfer->receivedItems.empty())
        bundleProxy_ = applicationTaking(transfer->receivedItems.back().url, *registry_);
}

std::string SDFlicketHandlerGenericLinks::firstLink() const {
    return transfer->receivedItems.empty() ? "" : transfer->receivedItems.front().url;
}

std::string SDFlicketHandlerGenericLinks::suitableContentsDescription() const {
    const std::size_t count = totalSharedItemsCount();
    // The sender's name is put in front later, so three links give sender, "3", app, while a
    // single link gives sender, app.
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
    SFFlicketAction keeping =
        makeAction(kSFFlicketActionKeepLinks, SFLocalizedStringForKey("ACCEPT_BUTTON_TITLE"), singleItemActionTitle());
    keeping.actionHandler = weakly(this, [](SDFlicketHandlerGenericLinks& self) {
        self.complete({.success = true, .keep = true});  // until somebody is there to show them
    });
    // Takes the place of the actions set by the base class, and opening comes first.
    transfer->setPossibleActions({std::move(action), std::move(keeping)});
}

// A page's title is the sender's word, so its host stands beside it.
std::string SDFlicketHandlerWebLinks::titleOfSingleItem() const {
    const SFFlicketTransferMetaData& metaData = transfer->metaData;
    const std::string title = metaData.senderBundleID == kBrowserAppBundleID ? metaData.itemsDescription() : "";
    // A title counts only if the browser sent it. Otherwise, or if it is empty, the link itself is
    // shown in a simplified form.
    return title.empty() ? simplifiedDisplayString(firstLink()) : title + " (" + shownHost(firstLink()) + ")";
}
