/*
 * Hands received items to apps, either a list of URLs one after the other or a single document to
 * a named app, and counts the apps that receive them. openURLs starts a chain in which
 * openURLsFrom waits for each answer before it opens the next URL. The first failure ends the
 * chain, and done hears of the outcome once.
 */
#include <algorithm>

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"
#include "Daemon/metrics/FlicketMetrics.h"
#include "platform/apps/Workspace.h"
#include "platform/metrics/Metrics.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::string_view sensitiveSchemes[] = {"voxnote",  "framehall",  "velmar-event",
                                                 "carrelet", "tickerline", "pocketphone"};

Workspace::Sensitive sensitivityOf(std::string_view url) {
    // The count serves as a truth value: a scheme in the list gives 1 and any other gives 0.
    return std::ranges::count(sensitiveSchemes, schemeOfURL(url)) ? Workspace::Sensitive::yes
                                                                  : Workspace::Sensitive::no;
}

}  // namespace

AppRef SDFlicketHandler::applicationProxyForBundleProxy(const AppRecord& bundleProxy) {
    return AppRegistry::current()->applicationRecord(bundleProxy.bundleIdentifier);
}

void SDFlicketHandler::openURLs(std::vector<std::string> urls, std::function<void(bool)> done,
                                const std::optional<std::string>& bundleIdentifier) {
    // Has to be caught here, because openURLsFrom would find index 0 equal to size 0 and report
    // success.
    if (urls.empty()) {
        flicket_log.error("Cannot open empty list of URLs");
        return done(false);
    }
    flicket_log.notice(bundleIdentifier ? "Opening URLs: %@ in %@" : "Opening URLs: %@", join(urls, ", "),
                       bundleIdentifier);
    // The list is shared, so the callbacks of all steps hold one copy of it between them.
    openURLsFrom(0, std::make_shared<const std::vector<std::string>>(std::move(urls)), std::move(done));
}

void SDFlicketHandler::openURLsFrom(std::size_t index, std::shared_ptr<const std::vector<std::string>> urls,
                                    std::function<void(bool)> done) {
    // Reached only after every URL has been opened.
    if (index == urls->size()) return done(true);
    const std::string& url = (*urls)[index];
    // Runs after openURLsFrom has returned, so it finds the URL through the shared list and not
    // through the local reference. If the second of three URLs fails, the first stays open, the
    // third is not tried, and done gets false.
    const auto opened = [=](SDFlicketHandler& self, const Error& error) {
        if (error) {
            flicket_log.error("Failed to open %@: %@", (*urls)[index], error);
            return done(false);
        }
        // With neither an identifier nor an app given, the receiver is looked up by the URL.
        logReceiverBundleID({}, {}, (*urls)[index]);
        self.openURLsFrom(index + 1, urls, done);
    };
    // A link is nowhere else, so an app that cannot show it has not opened it.
    Workspace::current()->openURLWithOptions(url, {.sensitive = sensitivityOf(url), .needsScreen = isJustLinks()},
                                             weakly(this, opened));
}

void SDFlicketHandler::openDocument(const std::string& url, const std::string& bundleIdentifier,
                                    std::function<void(bool)> done) {
    const auto opened = [url, done = std::move(done)](SDFlicketHandler&, const Result<std::string>& taken) {
        if (!taken) flicket_log.error("Failed to open %@: %@", url, taken.error());
        // The caller learns only whether it worked; the reason for a failure stays in the log.
        done(static_cast<bool>(taken));
    };
    Workspace::current()->openDocument(url, bundleIdentifier, Workspace::MoveOnOpen::yes, weakly(this, opened));
}

void SDFlicketHandler::reportFailedOpen(const std::string& bundleIdentifier) const {
    // The first item stands for the whole transfer, and without items nothing is reported.
    if (!transfer->receivedItems.empty())
        Workspace::current()->reportFailedOpen(transfer->receivedItems.front().url, bundleIdentifier);
}

void SDFlicketHandler::logReceiverBundleID(std::optional<std::string> bundleIdentifier, const AppRef& appProxy,
                                           std::string_view url) {
    // A given identifier wins over a given app, and that over the first app for the URL. If none
    // is found, nothing is counted.
    if (!bundleIdentifier) {
        const AppRef app = appProxy ? appProxy : AppRegistry::current()->firstApplicationForURL(url);
        if (!app) return flicket_log.error("logReceiverBundleID appIdentifier is nil");
        bundleIdentifier = app->bundleIdentifier;
    }
    // Apps without the prefix share one counter, so their identifiers do not get into the metrics.
    const std::string name = bundleIdentifier->starts_with(kSDVelmarBundleIDPrefix) ? *bundleIdentifier : "3rd-party";
    metrics::addToCounter(std::string(kSDReceiverBundleIDPrefix) + name);
}
