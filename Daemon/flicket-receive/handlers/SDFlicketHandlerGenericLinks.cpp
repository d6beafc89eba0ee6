#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericLinks.h"

#include <algorithm>

#include "platform/apps/Workspace.h"
#include "platform/queues/Semaphore.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration appLinkLimit = 1s;

// An answer that comes too late is written where nobody reads it any more.
AppRef waitForAppLink(const std::string& url) {
    const auto found = std::make_shared<AppRef>();
    const Semaphore answered;
    Workspace::current()->findAppLink(url, [url, found, answered](const Result<AppRef>& link) {
        if (!link && link.error().code != kApplicationNotFound)
            flicket_log.error("%{public}@ Failed to generate app link for %@ (%@)", "canHandleTransfer", url,
                              link.error());
        *found = link.valueOr(nullptr);
        answered.signal();
    });
    return answered.wait(appLinkLimit) ? *found : nullptr;
}

}  // namespace

bool SDFlicketHandlerGenericLinks::canHandleTransfer() {
    if (!isJustLinks()) return false;
    if (bundleProxy_) return true;
    return !firstLink().empty() && everyLink([this](const std::string& url) { return findApplicationFor(url); });
}

bool SDFlicketHandlerGenericLinks::everyLink(const std::function<bool(const std::string& url)>& test) const {
    return isJustLinks() && std::ranges::all_of(transfer->completedURLs, test);
}

std::string SDFlicketHandlerGenericLinks::firstLink() const {
    return transfer->completedURLs.empty() ? "" : transfer->completedURLs.front();
}

bool SDFlicketHandlerGenericLinks::findApplicationFor(const std::string& url) {
    if (isWebURL(url)) {
        appLink_ = waitForAppLink(url);
        return appLink_ != nullptr;
    }
    bundleProxy_ = registry_->firstApplicationForURL(registry_->overrideURL(url));
    return bundleProxy_ != nullptr;
}

std::int64_t SDFlicketHandlerGenericLinks::transferTypes() const {
    return SDFlicketHandler::transferTypes() | kSFFlicketTransferTypeGenericLinks;
}

std::string SDFlicketHandlerGenericLinks::suitableContentsDescription() const {
    const AppRef app = targetApplication();
    const std::size_t count = totalSharedItemsCount();
    std::vector<std::string> arguments{app ? app->localizedName : ""};
    if (count != 1) arguments.insert(arguments.begin(), std::to_string(count));
    return alertMessage({"GENERIC_LINK", count}, std::move(arguments));
}

void SDFlicketHandlerGenericLinks::updatePossibleActions() {
    SDFlicketHandler::updatePossibleActions();
    const AppRef app = targetApplication();
    if (!app) return;
    SFFlicketAction action = defaultActionForBundleProxy(app);
    action.actionHandler = weakly(this, [](SDFlicketHandlerGenericLinks& self) {
        self.openURLs(self.transfer->completedURLs, [&self](bool opened) { self.complete({.success = opened}); });
    });
    transfer->setPossibleActions({std::move(action)});
}
