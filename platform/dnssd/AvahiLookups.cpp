#include "platform/dnssd/AvahiLookups.h"

#include <avahi-common/domain.h>
#include <avahi-common/error.h>
#include <avahi-core/lookup.h>

#include <algorithm>

#include "platform/dnssd/LocalQuery.h"
#include "platform/dnssd/Operation.h"
#include "platform/values/Text.h"

using namespace discovery;

namespace {

// How long a host's second address family may lag behind its first.
constexpr unsigned otherFamilyWaitMs = 100;
// Longer than a responder refuses to repeat an answer, which may have gone out just before we began to listen.
constexpr unsigned localQueryWaitMs = 600;

TxtRecord toTxtRecord(const AvahiStringList* list) {
    std::vector<std::string> items;
    for (; list; list = list->next) items.emplace_back(asText({list->text, list->size}));
    std::ranges::reverse(items);  // Avahi keeps them last first
    TxtRecord txt;
    for (const std::string& item : items) {
        const std::size_t equals = std::min(item.find('='), item.size());
        if (equals > 0) txt.add(item.substr(0, equals), item.substr(std::min(equals + 1, item.size())));
    }
    return txt;
}

NetworkAddress toNetworkAddress(const AvahiAddress& address, std::uint16_t port, AvahiIfIndex interface) {
    char text[AVAHI_ADDRESS_STR_MAX];
    avahi_address_snprint(text, sizeof text, &address);
    const std::uint8_t* bytes = address.data.ipv6.address;
    const bool linkLocal = address.proto == AVAHI_PROTO_INET6 && bytes[0] == 0xfe && (bytes[1] & 0xc0) == 0x80;
    return {text, port, linkLocal ? std::to_string(interface) : ""};
}

// Avahi reports a service once for each address family of an interface; this passes on the first and the last.
class Browse {
public:
    Browse(std::shared_ptr<AvahiResponder> responder, ServiceDiscovery::Handler<Result<BrowseEvent>> handler)
        : outlet(std::move(handler)), responder_(std::move(responder)) {}

    ~Browse() {
        std::lock_guard lock(*responder_);
        if (localQuery_) responder_->poll()->timeout_free(localQuery_);
        if (browser_ && responder_->server()) avahi_s_service_browser_free(browser_);
    }

    Result<void> start(const ServiceInstance& wanted, int interface) {
        char spelt[AVAHI_DOMAIN_NAME_MAX];  // as in the answers: a blank is "\032" there
        if (!avahi_normalize_name(wanted.domain.c_str(), spelt, sizeof spelt))
            return errorFromAvahi(AVAHI_ERR_INVALID_DOMAIN_NAME);
        type_ = withTrailingDot(wanted.type);
        domain_ = withTrailingDot(wanted.domain);
        domainInAnswers_ = withTrailingDot(spelt);
        browser_ = avahi_s_service_browser_new(responder_->server(), interface, AVAHI_PROTO_UNSPEC, wanted.type.c_str(),
                                               wanted.domain.c_str(), AVAHI_LOOKUP_USE_MULTICAST, changed, this);
        if (!browser_) return responder_->lastError();
        if (equalIgnoringCase(domain_, "local.")) askThisMachineSoon();
        return {};
    }

    const Outlet<Result<BrowseEvent>> outlet;

private:
    static void changed(AvahiSServiceBrowser*, AvahiIfIndex interface, AvahiProtocol, AvahiBrowserEvent event,
                        const char* name, const char* type, const char* domain, AvahiLookupResultFlags, void* context) {
        auto& self = *static_cast<Browse*>(context);
        if (event == AVAHI_BROWSER_FAILURE) return self.outlet.send(self.responder_->lastError());
        if (event != AVAHI_BROWSER_NEW && event != AVAHI_BROWSER_REMOVE) return;
        // Avahi passes on whatever the answer points to, and anybody may answer.
        if (!equalIgnoringCase(withTrailingDot(type), self.type_) ||
            !equalIgnoringCase(withTrailingDot(domain), self.domainInAnswers_))
            return;

        const bool added = event == AVAHI_BROWSER_NEW;
        if (self.count({interface, lowerAscii(name)}, added))
            self.outlet.send(BrowseEvent{added, {name, self.type_, self.domain_}, static_cast<unsigned>(interface)});
    }

    void askThisMachineSoon() {
        timeval when;
        const auto due = [](AvahiTimeout*, void* self) { askThisMachine(static_cast<Browse*>(self)->type_); };
        const AvahiPoll* poll = responder_->poll();
        localQuery_ = poll->timeout_new(poll, avahi_elapse_time(&when, localQueryWaitMs, 0), due, this);
    }

    using Sighting = std::pair<AvahiIfIndex, std::string>;

    // Answers whether the service has come or gone by it.
    bool count(const Sighting& sighting, bool added) {
        if (added) return sightings_.count(*sightings_.insert(sighting)) == 1;
        return sightings_.extract(sighting) && !sightings_.contains(sighting);
    }

    const std::shared_ptr<AvahiResponder> responder_;
    std::string type_, domain_, domainInAnswers_;
    AvahiSServiceBrowser* browser_ = nullptr;
    AvahiTimeout* localQuery_ = nullptr;
    std::multiset<Sighting> sightings_;
};

// Finds the service first and the addresses of its host afterwards, so that a host without any is still an answer.
class Resolve {
public:
    Resolve(std::shared_ptr<AvahiResponder> responder, ServiceDiscovery::Handler<Result<ResolvedService>> handler)
        : outlet(std::move(handler)), responder_(std::move(responder)) {}

    ~Resolve() {
        std::lock_guard lock(*responder_);
        if (timeout_) responder_->poll()->timeout_free(timeout_);
        if (!responder_->server()) return;
        if (resolver_) avahi_s_service_resolver_free(resolver_);
        for (const Family& family : families_)
            if (family.resolver) avahi_s_host_name_resolver_free(family.resolver);
    }

    Result<void> start(const ServiceInstance& service, int interface) {
        const auto flags = static_cast<AvahiLookupFlags>(AVAHI_LOOKUP_USE_MULTICAST | AVAHI_LOOKUP_NO_ADDRESS);
        resolver_ = avahi_s_service_resolver_new(responder_->server(), interface, AVAHI_PROTO_UNSPEC,
                                                 service.name.c_str(), service.type.c_str(), service.domain.c_str(),
                                                 AVAHI_PROTO_UNSPEC, flags, serviceFound, this);
        return resolver_ ? Error{} : responder_->lastError();
    }

    const Outlet<Result<ResolvedService>> outlet;

private:
    struct Family {
        AvahiProtocol protocol;
        AvahiSHostNameResolver* resolver = nullptr;
        std::optional<NetworkAddress> address = {};
        bool ended = false;
    };

    static void serviceFound(AvahiSServiceResolver*, AvahiIfIndex interface, AvahiProtocol, AvahiResolverEvent event,
                             const char*, const char*, const char*, const char* hostName, const AvahiAddress*,
                             std::uint16_t port, AvahiStringList* txt, AvahiLookupResultFlags, void* context) {
        auto& self = *static_cast<Resolve*>(context);
        AvahiServer* server = self.responder_->server();
        if (event == AVAHI_RESOLVER_FAILURE) {
            // Avahi goes on looking after its own time-out.
            if (avahi_server_errno(server) != AVAHI_ERR_TIMEOUT) self.outlet.send(self.responder_->lastError());
            return;
        }
        if (self.found_) return;
        self.found_ = {withTrailingDot(hostName), port, toTxtRecord(txt), static_cast<unsigned>(interface), {}};
        for (Family& family : self.families_) {
            family.resolver =
                avahi_s_host_name_resolver_new(server, interface, AVAHI_PROTO_UNSPEC, hostName, family.protocol,
                                               AVAHI_LOOKUP_USE_MULTICAST, hostFound, context);
            family.ended = !family.resolver;
        }
        self.answerIfComplete();
    }

    static void hostFound(AvahiSHostNameResolver* resolver, AvahiIfIndex interface, AvahiProtocol,
                          AvahiResolverEvent event, const char*, const AvahiAddress* address, AvahiLookupResultFlags,
                          void* context) {
        auto& self = *static_cast<Resolve*>(context);
        Family& family = *std::ranges::find(self.families_, resolver, &Family::resolver);
        family.ended = true;
        if (event == AVAHI_RESOLVER_FOUND) {
            family.address = toNetworkAddress(*address, self.found_->port, interface);
            self.answerSoon();
        }
        self.answerIfComplete();
    }

    void answerSoon() {
        if (timeout_) return;
        timeval when;
        const auto due = [](AvahiTimeout*, void* self) { static_cast<Resolve*>(self)->answer(); };
        const AvahiPoll* poll = responder_->poll();
        timeout_ = poll->timeout_new(poll, avahi_elapse_time(&when, otherFamilyWaitMs, 0), due, this);
    }

    void answerIfComplete() {
        if (std::ranges::all_of(families_, &Family::ended)) answer();
    }

    void answer() {
        if (std::exchange(answered_, true)) return;
        for (const Family& family : families_)
            if (family.address) found_->addresses.push_back(*family.address);
        outlet.send(*found_);
    }

    const std::shared_ptr<AvahiResponder> responder_;
    AvahiSServiceResolver* resolver_ = nullptr;
    std::optional<ResolvedService> found_;
    Family families_[2] = {{AVAHI_PROTO_INET}, {AVAHI_PROTO_INET6}};
    AvahiTimeout* timeout_ = nullptr;
    bool answered_ = false;
};

// Passes a record on once, though it arrives on every interface and in every address family.
class FollowTxt {
public:
    FollowTxt(std::shared_ptr<AvahiResponder> responder, ServiceDiscovery::Handler<Result<TxtRecord>> handler)
        : outlet(std::move(handler)), responder_(std::move(responder)) {}

    ~FollowTxt() {
        std::lock_guard lock(*responder_);
        if (browser_ && responder_->server()) avahi_s_record_browser_free(browser_);
    }

    Result<void> start(const ServiceInstance& service, int interface) {
        char fullName[AVAHI_DOMAIN_NAME_MAX];
        const int problem = avahi_service_name_join(fullName, sizeof fullName, service.name.c_str(),
                                                    service.type.c_str(), service.domain.c_str());
        if (problem < 0) return errorFromAvahi(problem);
        AvahiKey* key = avahi_key_new(fullName, AVAHI_DNS_CLASS_IN, AVAHI_DNS_TYPE_TXT);
        if (!key) return errorFromAvahi(AVAHI_ERR_INVALID_SERVICE_NAME);
        browser_ = avahi_s_record_browser_new(responder_->server(), interface, AVAHI_PROTO_UNSPEC, key,
                                              AVAHI_LOOKUP_USE_MULTICAST, changed, this);
        avahi_key_unref(key);
        return browser_ ? Error{} : responder_->lastError();
    }

    const Outlet<Result<TxtRecord>> outlet;

private:
    static void changed(AvahiSRecordBrowser*, AvahiIfIndex, AvahiProtocol, AvahiBrowserEvent event, AvahiRecord* record,
                        AvahiLookupResultFlags, void* context) {
        auto& self = *static_cast<FollowTxt*>(context);
        if (event == AVAHI_BROWSER_FAILURE) return self.outlet.send(self.responder_->lastError());
        if (event != AVAHI_BROWSER_NEW) return;
        const TxtRecord txt = toTxtRecord(record->data.txt.string_list);
        if (std::exchange(self.last_, txt) != txt) self.outlet.send(txt);
    }

    const std::shared_ptr<AvahiResponder> responder_;
    AvahiSRecordBrowser* browser_ = nullptr;
    std::optional<TxtRecord> last_;
};

class SightDomains {
public:
    SightDomains(std::shared_ptr<AvahiResponder> responder, ServiceDiscovery::Handler<Result<DomainSighting>> handler)
        : outlet(std::move(handler)), responder_(std::move(responder)) {}

    ~SightDomains() {
        std::lock_guard lock(*responder_);
        if (browser_ && responder_->server()) avahi_s_domain_browser_free(browser_);
    }

    Result<void> start(const ServiceInstance& place, int interface) {
        browser_ = avahi_s_domain_browser_new(responder_->server(), interface, AVAHI_PROTO_UNSPEC, place.domain.c_str(),
                                              AVAHI_DOMAIN_BROWSER_BROWSE, AVAHI_LOOKUP_USE_MULTICAST, changed, this);
        return browser_ ? Error{} : responder_->lastError();
    }

    const Outlet<Result<DomainSighting>> outlet;

private:
    static void changed(AvahiSDomainBrowser*, AvahiIfIndex interface, AvahiProtocol family, AvahiBrowserEvent event,
                        const char* domain, AvahiLookupResultFlags, void* context) {
        auto& self = *static_cast<SightDomains*>(context);
        if (event == AVAHI_BROWSER_FAILURE) return self.outlet.send(self.responder_->lastError());
        if (event != AVAHI_BROWSER_NEW && event != AVAHI_BROWSER_REMOVE) return;
        const int link = 2 * interface + (family == AVAHI_PROTO_INET6);
        self.outlet.send(DomainSighting{event == AVAHI_BROWSER_NEW, domain, link});
    }

    const std::shared_ptr<AvahiResponder> responder_;
    AvahiSDomainBrowser* browser_ = nullptr;
};

template <class Lookup, class Event>
Result<Subscription> begin(const std::shared_ptr<AvahiResponder>& responder, const ServiceInstance& service,
                           unsigned interface, ServiceDiscovery::Handler<Event> handler) {
    if (!service.type.empty()) TRY(checkNames(service));
    // Held by the caller alone: the lookup may outlive its end for a moment.
    auto held = std::make_shared<const ServiceDiscovery::Handler<Event>>(std::move(handler));
    const auto report = [heard = std::weak_ptr(held)](const Event& event) {
        if (const auto present = heard.lock()) (*present)(event);
    };
    auto lookup = std::make_shared<Lookup>(responder, report);
    const auto queue = avahiQueue();
    queue->async([lookup, responder, service, interface] {
        responder->operations[lookup.get()] = [&outlet = lookup->outlet](const Error& error) { outlet.send(error); };
        std::lock_guard lock(*responder);
        const Result<void> started =
            responder->server() ? lookup->start(service, avahiInterface(interface)) : responder->lastError();
        if (!started) lookup->outlet.send(started.error());
    });
    return Subscription([queue, responder, held = std::move(held), lookup = std::move(lookup)]() mutable {
        held.reset();
        queue->async([responder, ended = std::move(lookup)] { responder->operations.erase(ended.get()); });
    });
}

}  // namespace

Result<Subscription> browseWithAvahi(std::shared_ptr<AvahiResponder> responder, const ServiceInstance& typeAndDomain,
                                     unsigned interface, ServiceDiscovery::Handler<Result<BrowseEvent>> handler) {
    return begin<Browse, Result<BrowseEvent>>(responder, typeAndDomain, interface, std::move(handler));
}

Result<Subscription> resolveWithAvahi(std::shared_ptr<AvahiResponder> responder, const ServiceInstance& service,
                                      unsigned interface, ServiceDiscovery::Handler<Result<ResolvedService>> handler) {
    return begin<Resolve, Result<ResolvedService>>(responder, service, interface, std::move(handler));
}

Result<Subscription> followTxtWithAvahi(std::shared_ptr<AvahiResponder> responder, const ServiceInstance& service,
                                        unsigned interface, ServiceDiscovery::Handler<Result<TxtRecord>> handler) {
    return begin<FollowTxt, Result<TxtRecord>>(responder, service, interface, std::move(handler));
}

Result<Subscription> sightDomainsWithAvahi(std::shared_ptr<AvahiResponder> responder,
                                           ServiceDiscovery::Handler<Result<DomainSighting>> handler) {
    return begin<SightDomains, Result<DomainSighting>>(responder, {.domain = "local"}, allInterfaces,
                                                       std::move(handler));
}
