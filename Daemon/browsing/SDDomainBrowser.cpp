/*
 * Collects the domains that a running search reports, and makes a new tree of them at the end of
 * each burst of events. A change of the configured domains or of multicast DNS arms a timer that
 * drops everything and searches anew, as does a failed search.
 */
#include "Daemon/browsing/SDDomainBrowser.h"

#include "Daemon/browsing/BrowsingNames.h"
#include "Daemon/status/StatusNames.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/BrowsingFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {
constexpr Duration domainRestartDelay = 200ms, domainRetryDelay = 2s;
}

void SDDomainBrowser::firstClientStarted() {
    scheduleBrowser();
    // Only the very first start makes the timer, and with it a second search at once.
    if (!timer_) timer_.emplace(queue_, [this] { restart(); }).arm(0s);
    const auto statusChanged = [this](const auto&...) { timer_->arm(domainRestartDelay); };
    observers_.push_back(NotificationCenter::current()->observe(kStatusMulticastDNSChanged, statusChanged));
    observers_.push_back(Facts().observe(facts::browseDomains, queue_, statusChanged));
}

void SDDomainBrowser::lastClientStopped() {
    observers_.clear();
    timer_->cancel();
    forgetDomains();
}

void SDDomainBrowser::scheduleBrowser() {
    auto search = ServiceDiscovery::current()->searchForBrowsableDomains(
        textsIn(Facts().value(facts::browseDomains)), [this](const auto& event) { searchAnswered(event); });
    if (!search) return searchAnswered(search.error());
    search_ = std::move(*search);
}

void SDDomainBrowser::forgetDomains() {
    // Ends the old search before the set is emptied for the next one.
    search_.cancel();
    domains_.clear();
    domainTree_ = {};
}

void SDDomainBrowser::restart() {
    forgetDomains();
    scheduleBrowser();
    NotificationCenter::current()->post(kBrowsingDomainsChanged);
}

void SDDomainBrowser::searchAnswered(const Result<DomainEvent>& event) {
    if (!event) {
        browser_log.error("SDDomainBrowser::didNotSearch %@", event.error());
        // In the very first start the search can fail before there is a timer; the restart armed
        // there then serves as the retry. One that is already armed is not put off.
        if (timer_ && !timer_->armed()) timer_->arm(domainRetryDelay);
        return;
    }
    if (!event->added)
        domains_.erase(event->domain);
    else if (!equalIgnoringCase(event->domain, "local."))
        domains_.insert(event->domain);
    // Three domains in one burst cost one tree and one notice.
    if (event->moreComing) return;
    domainTree_ = DomainTree(domains_);
    NotificationCenter::current()->post(kBrowsingDomainsChanged);
}
