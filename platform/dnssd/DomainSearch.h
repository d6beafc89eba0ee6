#pragma once

#include <set>

#include "platform/dnssd/ServiceDiscovery.h"
#include "platform/queues/Timer.h"

// Turns the sightings of domains into their coming and going, burst by burst. Lives on the queue on which it was made,
// in a shared_ptr.
class DomainSearch : public std::enable_shared_from_this<DomainSearch> {
public:
    explicit DomainSearch(ServiceDiscovery::Handler<Result<DomainEvent>> handler);

    void sighted(const Result<DomainSighting>& sighting);

private:
    struct Domain {
        std::string name;  // as it was first seen
        std::set<int> links;
    };

    void note(bool added, std::string domain);
    void tellBurst();

    const ServiceDiscovery::Handler<Result<DomainEvent>> handler_;
    std::map<std::string, Domain> domains_;  // by the name in lower case
    std::vector<DomainEvent> burst_;
    Timer endOfBurst_;
};
