/*
 * Chooses the discovery that a program uses, and builds the search for browsable domains on what
 * an implementation sights. Configured domains enter the same DomainSearch as sighted ones, and
 * the sighting handler keeps that search alive.
 */
#include "platform/dnssd/ServiceDiscovery.h"

#include "platform/dnssd/AvahiDiscovery.h"
#include "platform/dnssd/DomainSearch.h"
#include "platform/queues/Program.h"

Error discoveryError::make(Code code, std::string text) { return {std::string(domain), code, std::move(text), {}}; }

std::shared_ptr<ServiceDiscovery> ServiceDiscovery::current() {
    Program& program = Program::current();
    if (auto published = program.find<ServiceDiscovery>()) return published;
    return program.shared<AvahiDiscovery>();
}

Result<Subscription> ServiceDiscovery::searchForBrowsableDomains(const std::vector<std::string>& configured,
                                                                 Handler<Result<DomainEvent>> handler) {
    // Nothing here takes this link away again, so a configured domain stays when its sightings on
    // other links end.
    constexpr int noLink = -1;
    const auto search = std::make_shared<DomainSearch>(std::move(handler));
    for (const std::string& domain : configured)
        search->sighted(DomainSighting{.added = true, .domain = domain, .link = noLink});
    return sightDomains([search](const Result<DomainSighting>& sighting) { search->sighted(sighting); });
}
