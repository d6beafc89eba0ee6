/*
 * Simulates a network link in memory: one shared Link holds the services, the domains and the
 * running lookups, and passes each change to the lookups. Publishing tells the lookups already
 * there, while begin() first replays what exists to a new lookup and then registers it, so a
 * service is found whichever side comes first. Lookups filter by interface and name, and answer
 * through an Outlet, so handlers run later on their own queue. Publications and subscriptions keep
 * the Link alive and take their entries out when they are destroyed.
 */
#include "platform/dnssd/MemoryDiscovery.h"

#include <algorithm>
#include <list>

#include "platform/dnssd/Operation.h"
#include "platform/values/Text.h"

using namespace discovery;

namespace {

using Published = MemoryDiscovery::Published;

enum class Change { added, updated, removed };

// Case and the final dot make no difference: "_x._tcp" and "_X._tcp." are the same type.
bool sameType(const ServiceInstance& a, const ServiceInstance& b) {
    return equalIgnoringCase(withTrailingDot(a.type), withTrailingDot(b.type)) &&
           equalIgnoringCase(withTrailingDot(a.domain), withTrailingDot(b.domain));
}

bool sameService(const ServiceInstance& a, const ServiceInstance& b) {
    return sameType(a, b) && equalIgnoringCase(a.name, b.name);
}

// One running operation of a host. Browsing, resolving and following a record leave sighted at its
// empty default; the search for domains has an empty changed instead.
struct Lookup {
    std::string address;
    unsigned interface;
    std::function<void(const Published&, Change, unsigned interface)> changed;
    std::function<void(const Error&)> failed;
    std::function<void(const DomainSighting&)> sighted = [](const DomainSighting&) {};

    void tell(const Published& service, Change change) const {
        if (const auto seenOn = interfaceFor(service)) changed(service, change, *seenOn);
    }

    // Answers the interface on which this lookup sees the service, or nothing if it does not see
    // it. A service published on all interfaces appears on 2 to a lookup on all, and on 5 to a
    // lookup on 5; one published on 3 stays hidden from the lookup on 5.
    std::optional<unsigned> interfaceFor(const Published& service) const {
        // Here the publisher's address decides, so two hosts made with the same address count as
        // one machine.
        if (interface == localOnlyInterface)
            return service.address == address ? std::optional(interface) : std::nullopt;
        if (interface == allInterfaces)
            return service.interface == allInterfaces ? MemoryDiscovery::defaultInterface : service.interface;
        if (service.interface == allInterfaces || service.interface == interface) return interface;
        return {};
    }
};

}  // namespace

struct MemoryDiscovery::Link {
    class Service final : public Publication {
    public:
        Service(std::shared_ptr<Link> link, Published published, ServiceDiscovery::Handler<Error> handler)
            : published(std::move(published)), link_(std::move(link)), outlet_(std::move(handler)) {}
        ~Service() override { withdraw(); }

        // A conflict comes through the handler, while publish() itself still succeeds. The
        // newcomer has not joined the list by then, so the lookups hear of no removal.
        void announce() {
            for (const Service* other : link_->services)
                if (sameService(other->published.service, published.service))
                    return fail(discoveryError::make(discoveryError::nameConflict));
            link_->services.push_back(this);
            link_->tell(published, Change::added);
            outlet_.send({});
        }

        void fail(const Error& error) {
            withdraw();
            outlet_.send(error);
        }

        Result<void> setTxtRecord(const TxtRecord& txt) override {
            const bool changed = std::exchange(published.txt, txt) != txt;
            // An equal record causes no update, and a service that is off the link keeps the new
            // record without telling anybody.
            if (changed && std::ranges::count(link_->services, this) > 0) link_->tell(published, Change::updated);
            return {};
        }

        Published published;

    private:
        // The removal is told once, however often this runs: after fail() the destructor finds
        // nothing left to erase.
        void withdraw() {
            if (std::erase(link_->services, this) > 0) link_->tell(published, Change::removed);
        }

        const std::shared_ptr<Link> link_;
        const Outlet<Error> outlet_;
    };

    void tell(const Published& service, Change change) const {
        for (const Lookup& lookup : lookups) lookup.tell(service, change);
    }

    void tell(const DomainSighting& sighting) const {
        for (const Lookup& lookup : lookups) lookup.sighted(sighting);
    }

    // Not owned: a service enters itself in announce() and leaves at the latest in its destructor.
    std::vector<Service*> services;
    // Lists, because each Subscription keeps an iterator to its element, which must stay valid
    // while others come and go.
    std::list<DomainSighting> domains;
    std::list<Lookup> lookups;
};

class MemoryDiscovery::HostOnLink final : public Host {
public:
    HostOnLink(std::shared_ptr<Link> link, std::string address)
        : link_(std::move(link)), address_(std::move(address)) {}

    void fail(Error error) override {
        failure_ = std::move(error);
        // Clearing the failure lets new operations begin, but does not bring back the services it
        // has withdrawn.
        if (!failure_) return;
        // Goes through a copy, since each fail() erases its service from the original.
        for (Link::Service* service : std::vector(link_->services))
            if (service->published.address == address_) service->fail(failure_);
        for (const Lookup& lookup : link_->lookups)
            if (lookup.address == address_) lookup.failed(failure_);
    }

    Result<std::unique_ptr<Publication>> publish(const ServiceInstance& service, std::uint16_t port,
                                                 const TxtRecord& txt, unsigned interface,
                                                 Handler<Error> handler) override {
        if (failure_) return failure_;
        auto publication = std::make_unique<Link::Service>(link_, Published{service, address_, port, txt, interface},
                                                           std::move(handler));
        publication->announce();
        return publication;
    }

    Result<Subscription> browse(const std::string& type, const std::string& domain, unsigned interface,
                                Handler<Result<BrowseEvent>> handler) override {
        const Outlet<Result<BrowseEvent>> outlet(std::move(handler));
        const ServiceInstance wanted{{}, withTrailingDot(type), withTrailingDot(domain)};
        const auto changed = [=](const Published& found, Change change, unsigned seenOn) {
            if (change == Change::updated || !sameType(found.service, wanted)) return;
            outlet.send(BrowseEvent{change == Change::added, {found.service.name, wanted.type, wanted.domain}, seenOn});
        };
        return begin({address_, interface, changed, [=](const Error& error) { outlet.send(error); }});
    }

    Result<Subscription> resolve(const ServiceInstance& service, unsigned interface,
                                 Handler<Result<ResolvedService>> handler) override {
        const Outlet<Result<ResolvedService>> outlet(std::move(handler));
        // earlierAddresses is copied when the resolving begins, so a later change counts for new
        // lookups only. With "old" in it, a service of "phone" on port 80 resolves to old with 80,
        // then phone with 80.
        const auto changed = [=, earlier = earlierAddresses](const Published& found, Change change, unsigned seenOn) {
            if (change == Change::removed || !sameService(found.service, service)) return;
            ResolvedService resolved{found.address + ".local.", found.port, found.txt, seenOn, {}};
            for (const std::string& address : earlier) resolved.addresses.push_back({address, found.port, {}});
            resolved.addresses.push_back({found.address, found.port, {}});
            outlet.send(std::move(resolved));
        };
        return begin({address_, interface, changed, [=](const Error& error) { outlet.send(error); }});
    }

    Result<Subscription> followTxtRecord(const ServiceInstance& service, unsigned interface,
                                         Handler<Result<TxtRecord>> handler) override {
        const Outlet<Result<TxtRecord>> outlet(std::move(handler));
        // Added brings the record as it stands and updated each change. A removal is passed over,
        // and the lookup goes on waiting for the service to return.
        const auto changed = [=](const Published& found, Change change, unsigned) {
            if (change != Change::removed && sameService(found.service, service)) outlet.send(found.txt);
        };
        return begin({address_, interface, changed, [=](const Error& error) { outlet.send(error); }});
    }

private:
    Result<Subscription> sightDomains(Handler<Result<DomainSighting>> handler) override {
        const auto send = [outlet = Outlet<Result<DomainSighting>>(std::move(handler))](const auto& news) {
            outlet.send(news);
        };
        // One generic sender serves for errors and for sightings, as the Result it sends can be
        // made from either.
        return begin({address_, allInterfaces, [](const Published&, Change, unsigned) {}, send, send});
    }

    Result<Subscription> begin(Lookup lookup) {
        if (failure_) return failure_;
        // Told before the lookup joins the list, and through its Outlet, so the handler gets what
        // already exists later from its queue and not inside this call.
        for (const Link::Service* service : link_->services) lookup.tell(service->published, Change::added);
        for (const DomainSighting& domain : link_->domains) lookup.sighted(domain);
        const auto place = link_->lookups.insert(link_->lookups.end(), std::move(lookup));
        return Subscription([link = link_, place] { link->lookups.erase(place); });
    }

    const std::shared_ptr<Link> link_;
    const std::string address_;
    Error failure_;
};

MemoryDiscovery::MemoryDiscovery() : link_(std::make_shared<Link>()) {}

std::shared_ptr<MemoryDiscovery::Host> MemoryDiscovery::host(std::string address) {
    return std::make_shared<HostOnLink>(link_, std::move(address));
}

Subscription MemoryDiscovery::announceDomain(std::string domain, unsigned interface) {
    const auto place = link_->domains.insert(
        link_->domains.end(), {.added = true, .domain = std::move(domain), .link = static_cast<int>(interface)});
    link_->tell(*place);
    return Subscription([link = link_, place] {
        // The entry itself is turned into the news of its end, and must be told before it is
        // erased.
        place->added = false;
        link->tell(*place);
        link->domains.erase(place);
    });
}

std::vector<Published> MemoryDiscovery::published() const {
    std::vector<Published> all;
    for (const Link::Service* service : link_->services) all.push_back(service->published);
    return all;
}

std::size_t MemoryDiscovery::lookupCount() const { return link_->lookups.size(); }
