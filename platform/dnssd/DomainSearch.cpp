/*
 * Counts the links on which each domain is announced, and reports the domain when its first link
 * appears and when its last one goes. sighted() keeps that tally and gives changes to note(),
 * which collects them until the timer lets tellBurst() hand them on in order. An error skips the
 * burst and goes straight to the handler.
 */
#include "platform/dnssd/DomainSearch.h"

#include "platform/dnssd/Operation.h"
#include "platform/values/Text.h"

DomainSearch::DomainSearch(ServiceDiscovery::Handler<Result<DomainEvent>> handler)
    : handler_(std::move(handler)), endOfBurst_(Queue::current()->shared_from_this(), [this] { tellBurst(); }) {}

void DomainSearch::sighted(const Result<DomainSighting>& sighting) {
    if (!sighting) return handler_(sighting.error());
    const std::string name = discovery::withTrailingDot(sighting->domain);
    const auto known = domains_.find(lowerAscii(name));
    if (known == domains_.end()) {
        // At the limit a new name is passed over, but the domains already known still gain and
        // lose links.
        if (!sighting->added || name == "." || domains_.size() == ServiceDiscovery::browsableDomainsMax) return;
        domains_[lowerAscii(name)] = {name, {sighting->link}};
        note(sighting->added, name);
    } else if (Domain& domain = known->second; sighting->added) {
        domain.links.insert(sighting->link);
    } else if (domain.links.erase(sighting->link) > 0 && domain.links.empty()) {
        note(sighting->added, domain.name);
        domains_.erase(known);
    }
}

void DomainSearch::note(bool added, std::string domain) {
    burst_.push_back({.added = added, .domain = std::move(domain), .moreComing = true});
    if (!endOfBurst_.armed()) endOfBurst_.arm(0s);  // behind the sightings that are already waiting
}

// The handler may end the search.
void DomainSearch::tellBurst() {
    // Emptied before the handler runs, so that whatever it sets off starts a burst of its own.
    std::vector<DomainEvent> burst = std::exchange(burst_, {});
    burst.back().moreComing = false;
    auto tell = weakly(this, [](DomainSearch& self, const DomainEvent& event) { self.handler_(event); });
    for (const DomainEvent& event : burst) tell(event);
}
