#pragma once

#include <mutex>

#include "platform/dnssd/ServiceDiscovery.h"

class AvahiResponder;

// Service discovery by multicast DNS, with Avahi inside the process: it needs no daemon, and works beside one.
// Avahi runs only while an operation does, so that an idle program has no thread, socket or wake-up for it.
// For any queue.
class AvahiDiscovery final : public ServiceDiscovery {
public:
    AvahiDiscovery();

    Result<std::unique_ptr<Publication>> publish(const ServiceInstance& service, std::uint16_t port,
                                                 const TxtRecord& txt, unsigned interface,
                                                 Handler<Error> handler) override;
    Result<Subscription> browse(const std::string& type, const std::string& domain, unsigned interface,
                                Handler<Result<BrowseEvent>> handler) override;
    Result<Subscription> resolve(const ServiceInstance& service, unsigned interface,
                                 Handler<Result<ResolvedService>> handler) override;
    Result<Subscription> followTxtRecord(const ServiceInstance& service, unsigned interface,
                                         Handler<Result<TxtRecord>> handler) override;

private:
    Result<Subscription> sightDomains(Handler<Result<DomainSighting>> handler) override;
    Result<std::shared_ptr<AvahiResponder>> responder();
    void sayGoodbye();
    void clockWasSet();

    std::mutex mutex_;
    std::weak_ptr<AvahiResponder> responder_;
    double clockLead_;  // of the wall clock, over the engine's
    Subscription atExit_, clockSettings_;
};
