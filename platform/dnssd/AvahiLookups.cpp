/*
 * Runs four kinds of lookup with Avahi: services of a type, the host behind one service, its text
 * record, and domains to browse. begin() makes the lookup object, enters its outlet in the
 * responder's operations, so that the end of Avahi can be told to it, and starts it on Avahi's
 * queue with the responder locked. Avahi calls static functions with the object as context, and
 * these send results through the outlet to the caller's handler. Ending the subscription silences
 * the handler at once, and lets go of the object on Avahi's queue, where the destructor frees what
 * Avahi still holds.
 */
#include "platform/dnssd/AvahiLookups.h"

#include <arpa/inet.h>
#include <avahi-common/domain.h>
#include <avahi-common/error.h>
#include <avahi-core/lookup.h>
#include <net/if.h>

#include <algorithm>
#include <set>

#include "platform/dnssd/LocalQuery.h"
#include "platform/dnssd/Operation.h"
#include "platform/values/Text.h"

using namespace discovery;

namespace {

// How long a host's other addresses may lag behind its first, if Avahi knew none.
constexpr unsigned otherAddressesWaitMs = 100;
// Avahi reports the end of its search after a second, but goes on asking: the first address may come so much later.
constexpr unsigned firstAddressWaitMs = 2000;
// Anybody on the network may answer, so the number of addresses in an answer is bounded.
constexpr std::size_t addressesMax = 16;
// Longer than a responder refuses to repeat an answer, which may have gone out just before we began to listen.
constexpr unsigned localQueryWaitMs = 600;
// Between our question and Avahi's next, for which it has to have seen a packet.
constexpr unsigned lookAnewWaitMs = 200;

// An item is split at its first "=", so "a=b=c" has the key "a" and the value "b=c". One without
// "=" gets an empty value, and one without a key, such as "=x", is dropped.
TxtRecord toTxtRecord(const AvahiStringList* list) {
    std::vector<std::string> items;
    for (; list; list = list->next) items.emplace_back(asText({list->text, list->size}));
    std::ranges::reverse(items);  // Avahi keeps them last first
    TxtRecord txt;
    for (const std::string& item : items) {
        // For "m" nothing is found, so the position becomes the size, 1. The value then begins at
        // 1 as well, not at 2, where substr() would throw.
        const std::size_t equals = std::min(item.find('='), item.size());
        if (equals > 0) txt.add(item.substr(0, equals), item.substr(std::min(equals + 1, item.size())));
    }
    return txt;
}

// An IPv6 address that is local to a link means nothing without the interface, so that goes along
// as the scope, by its number. Other addresses have an empty one.
NetworkAddress toNetworkAddress(const AvahiRecord& record, std::uint16_t port, AvahiIfIndex interface) {
    char text[INET6_ADDRSTRLEN];
    inet_ntop(record.key->type == AVAHI_DNS_TYPE_A ? AF_INET : AF_INET6, &record.data, text, sizeof text);
    return {text, port, std::string_view(text).starts_with("fe80:") ? std::to_string(interface) : ""};
}

// The system gives them names such as "wlan0" and "wlp3s0".
bool isWireless(AvahiIfIndex interface) {
    char name[IF_NAMESIZE];
    return if_indextoname(interface, name) && std::string_view(name).starts_with("wl");
}

// Avahi reports a service once for each interface and address family; this passes on the first and the last.
class Browse {
public:
    Browse(std::shared_ptr<AvahiResponder> responder, ServiceDiscovery::Handler<Result<BrowseEvent>> handler)
        : outlet(std::move(handler)), responder_(std::move(responder)) {}

    // The timer belongs to the poll and is freed in any case. The browser belongs to the server
    // and has gone with it if there is none any more.
    ~Browse() {
        std::lock_guard lock(*responder_);
        if (localQuery_) responder_->poll()->timeout_free(localQuery_);
        if (browser_ && responder_->server()) avahi_s_service_browser_free(browser_);
    }

    // Keeps the domain in two spellings: as the caller wrote it, for the events, and as Avahi
    // reports it, for comparing. "My Office.example" is compared as "My\032Office.example.".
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
        // The question to this machine is built with "local.", so it would be wrong for any other
        // domain.
        if (equalIgnoringCase(domain_, "local.")) askThisMachineSoon();
        return {};
    }

    const Outlet<Result<BrowseEvent>> outlet;

private:
    static void changed(AvahiSServiceBrowser*, AvahiIfIndex interface, AvahiProtocol, AvahiBrowserEvent event,
                        const char* name, const char* type, const char* domain, AvahiLookupResultFlags, void* context) {
        auto& self = *static_cast<Browse*>(context);
        if (event == AVAHI_BROWSER_FAILURE) return self.outlet.send(self.responder_->lastError());
        // The remaining events only tell how far the search has come, which a browse has no use
        // for.
        if (event != AVAHI_BROWSER_NEW && event != AVAHI_BROWSER_REMOVE) return;
        // Avahi passes on whatever the answer points to, and anybody may answer.
        if (!equalIgnoringCase(withTrailingDot(type), self.type_) ||
            !equalIgnoringCase(withTrailingDot(domain), self.domainInAnswers_))
            return;

        const bool added = event == AVAHI_BROWSER_NEW;
        // Counted in lower case, as DNS names are equal regardless of case. The event has the name
        // as spelt in this sighting, but type and domain as the caller asked for them, and the
        // interface of the first or the last sighting.
        if (self.count(lowerAscii(name), added))
            self.outlet.send(BrowseEvent{added, {name, self.type_, self.domain_}, static_cast<unsigned>(interface)});
    }

    // Asks once. The timer is not freed after it has fired but stays until the destructor.
    void askThisMachineSoon() {
        timeval when;
        const auto due = [](AvahiTimeout*, void* self) {
            askThisMachine(split(static_cast<Browse*>(self)->type_ + "local.", '.'), AVAHI_DNS_TYPE_PTR);
        };
        const AvahiPoll* poll = responder_->poll();
        localQuery_ = poll->timeout_new(poll, avahi_elapse_time(&when, localQueryWaitMs, 0), due, this);
    }

    // Answers whether the service has come or gone by it.
    bool count(const std::string& name, bool added) {
        // With a service seen over IPv4 and IPv6, the first sighting makes the count 1 and is
        // passed on; the second makes it 2 and is not.
        if (added) return sightings_.count(*sightings_.insert(name)) == 1;
        // Takes out a single sighting, where erase() would remove all of that name. Of two, the
        // first removal leaves one and is silent; the second leaves none and is reported. A name
        // that was never counted gives no event.
        return sightings_.extract(name) && !sightings_.contains(name);
    }

    const std::shared_ptr<AvahiResponder> responder_;
    std::string type_, domain_, domainInAnswers_;
    AvahiSServiceBrowser* browser_ = nullptr;
    AvahiTimeout* localQuery_ = nullptr;
    std::multiset<std::string> sightings_;
};

// Finds the service first and all addresses of its host afterwards, so that a host without any is still an answer.
class Resolve {
public:
    Resolve(std::shared_ptr<AvahiResponder> responder, ServiceDiscovery::Handler<Result<ResolvedService>> handler)
        : outlet(std::move(handler)), responder_(std::move(responder)) {}

    // Both timers are freed even when the server has gone, since they belong to the poll. The
    // resolver and the browsers must not be touched then.
    ~Resolve() {
        std::lock_guard lock(*responder_);
        for (AvahiTimeout* timeout : {timeout_, anew_})
            if (timeout) responder_->poll()->timeout_free(timeout);
        if (!responder_->server()) return;
        if (resolver_) avahi_s_service_resolver_free(resolver_);
        for (AvahiSRecordBrowser* browser : addressBrowsers_) avahi_s_record_browser_free(browser);
    }

    Result<void> start(const ServiceInstance& service, int interface) {
        service_ = service;
        interface_ = interface;
        return look();
    }

    const Outlet<Result<ResolvedService>> outlet;

private:
    Result<void> look() {
        // Without addresses Avahi reports the service as soon as its server and text records are
        // known; serviceFound() looks for the addresses itself.
        const auto flags = static_cast<AvahiLookupFlags>(AVAHI_LOOKUP_USE_MULTICAST | AVAHI_LOOKUP_NO_ADDRESS);
        resolver_ = avahi_s_service_resolver_new(responder_->server(), interface_, AVAHI_PROTO_UNSPEC,
                                                 service_.name.c_str(), service_.type.c_str(), service_.domain.c_str(),
                                                 AVAHI_PROTO_UNSPEC, flags, serviceFound, this);
        return resolver_ ? Error{} : responder_->lastError();
    }

    // Avahi would go on, but keep its distance from another device of this machine that knows the answer already. It
    // forgets how often it has asked only with the next packet that comes.
    void lookAnew() {
        // Set to null, because the destructor may run before look() has made the next resolver,
        // and would free this one again.
        avahi_s_service_resolver_free(std::exchange(resolver_, nullptr));
        std::vector<std::string> name = split(withTrailingDot(service_.type) + withTrailingDot(service_.domain), '.');
        // The name goes in as one label, since it may hold dots itself: "Sofa. 1" gives "Sofa. 1",
        // "_flicket", "_tcp", "local" and the empty label at the end.
        name.insert(name.begin(), service_.name);
        askThisMachine(name, AVAHI_DNS_TYPE_ANY);
        arm(anew_, lookAnewWaitMs, [](AvahiTimeout*, void* context) {
            auto& self = *static_cast<Resolve*>(context);
            if (!self.responder_->server()) return;  // its end is told otherwise
            if (const auto begun = self.look(); !begun) self.outlet.send(begun.error());
        });
    }

    static void serviceFound(AvahiSServiceResolver*, AvahiIfIndex interface, AvahiProtocol, AvahiResolverEvent event,
                             const char*, const char*, const char*, const char* hostName, const AvahiAddress*,
                             std::uint16_t port, AvahiStringList* txt, AvahiLookupResultFlags, void* context) {
        auto& self = *static_cast<Resolve*>(context);
        AvahiServer* server = self.responder_->server();
        if (event == AVAHI_RESOLVER_FAILURE) {
            // A timeout only means that nobody has answered yet. The lookup starts over and goes
            // on until the service is found or the caller ends it; other failures are passed on.
            if (avahi_server_errno(server) != AVAHI_ERR_TIMEOUT) return self.outlet.send(self.responder_->lastError());
            return self.lookAnew();
        }
        // Avahi calls again for further interfaces and address families. The first answer decides
        // host, port and text, and the address browsers are made only once.
        if (self.found_) return;
        // Set before the browsers are made, because addressSeen() takes the port from it.
        self.found_ = {withTrailingDot(hostName), port, toTxtRecord(txt), static_cast<unsigned>(interface), {}};
        for (const std::uint16_t type : {AVAHI_DNS_TYPE_A, AVAHI_DNS_TYPE_AAAA}) {
            AvahiKey* key = avahi_key_new(hostName, AVAHI_DNS_CLASS_IN, type);
            // Looks on the interface that the caller asked for, not just on the one where the
            // service was found, so the host's addresses in other networks are gathered too.
            AvahiSRecordBrowser* browser = avahi_s_record_browser_new(server, self.interface_, AVAHI_PROTO_UNSPEC, key,
                                                                      AVAHI_LOOKUP_USE_MULTICAST, addressSeen, context);
            if (browser) self.addressBrowsers_.push_back(browser);
            avahi_key_unref(key);
        }
        // With no browser nothing would ever call answer(), so the service goes out without
        // addresses right away.
        if (self.addressBrowsers_.empty()) self.answer();
    }

    static void addressSeen(AvahiSRecordBrowser*, AvahiIfIndex interface, AvahiProtocol, AvahiBrowserEvent event,
                            AvahiRecord* record, AvahiLookupResultFlags, void* context) {
        auto& self = *static_cast<Resolve*>(context);
        if (event == AVAHI_BROWSER_NEW) {
            // Only the first address starts the short wait, so a stream of further ones cannot put
            // the answer off. If the long wait for a first address is running already, it is cut
            // down to this one.
            if (self.addresses_.empty()) self.answerIn(otherAddressesWaitMs);
            self.addresses_.emplace(isWireless(interface), toNetworkAddress(*record, self.found_->port, interface));
        }
        // Whoever has heard of the service already has heard of its host too, in all networks.
        const bool cacheEnded =
            event == AVAHI_BROWSER_CACHE_EXHAUSTED && ++self.cachesRead_ == self.addressBrowsers_.size();
        // With both browsers through their caches and one address found, there is no need for the
        // 100 ms: a known host is answered at once.
        if (cacheEnded && !self.addresses_.empty()) self.answer();
        const bool ended = event == AVAHI_BROWSER_ALL_FOR_NOW || event == AVAHI_BROWSER_FAILURE;
        // Counts the browsers for IPv4 and IPv6, as one that ends empty says nothing about the
        // other. When both have ended without an address, the answer waits another 2 seconds, and
        // then goes out with an empty list if none has come.
        if (ended && ++self.browsersEnded_ == self.addressBrowsers_.size())
            self.addresses_.empty() ? self.answerIn(firstAddressWaitMs) : self.answer();
    }

    void answerIn(unsigned ms) {
        arm(timeout_, ms, [](AvahiTimeout*, void* self) { static_cast<Resolve*>(self)->answer(); });
    }

    // Makes the timer at first use and only moves it later, so there is never a second one that
    // the destructor would not know. A timer that exists keeps its first callback, therefore each
    // of the two fields must be used with one callback only.
    void arm(AvahiTimeout*& timeout, unsigned ms, AvahiTimeoutCallback due) {
        timeval when;
        avahi_elapse_time(&when, ms, 0);
        const AvahiPoll* poll = responder_->poll();
        timeout ? poll->timeout_update(timeout, &when) : void(timeout = poll->timeout_new(poll, &when, due, this));
    }

    void answer() {
        // Several events and the timer can lead here, but the caller is told once. Addresses that
        // come later are not passed on.
        if (std::exchange(answered_, true)) return;
        std::vector<NetworkAddress>& addresses = found_->addresses;
        for (const auto& [wireless, address] : addresses_)
            if (addresses.size() < addressesMax && !std::ranges::count(addresses, address))
                addresses.push_back(address);
        outlet.send(*found_);
    }

    // Keeps Avahi running as long as the lookup lives, since AvahiDiscovery itself holds the
    // responder only weakly.
    const std::shared_ptr<AvahiResponder> responder_;
    int interface_ = AVAHI_IF_UNSPEC;
    ServiceInstance service_;
    AvahiSServiceResolver* resolver_ = nullptr;
    std::optional<ResolvedService> found_;
    // At most two, one for each address type. The two counts below are measured against its size.
    std::vector<AvahiSRecordBrowser*> addressBrowsers_;
    std::size_t cachesRead_ = 0, browsersEnded_ = 0;
    std::set<std::pair<bool, NetworkAddress>> addresses_;  // those that a cable leads to come first
    AvahiTimeout *timeout_ = nullptr, *anew_ = nullptr;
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
        // Joins the parts into one name and escapes them: "Sofa. 1" becomes "Sofa\.\0321" there,
        // so its dot does not end a label.
        const int problem = avahi_service_name_join(fullName, sizeof fullName, service.name.c_str(),
                                                    service.type.c_str(), service.domain.c_str());
        if (problem < 0) return errorFromAvahi(problem);
        AvahiKey* key = avahi_key_new(fullName, AVAHI_DNS_CLASS_IN, AVAHI_DNS_TYPE_TXT);
        if (!key) return errorFromAvahi(AVAHI_ERR_INVALID_SERVICE_NAME);
        browser_ = avahi_s_record_browser_new(responder_->server(), interface, AVAHI_PROTO_UNSPEC, key,
                                              AVAHI_LOOKUP_USE_MULTICAST, changed, this);
        // The browser holds its own reference to the key. Given back before the result is looked
        // at, so it does not leak when there is no browser.
        avahi_key_unref(key);
        return browser_ ? Error{} : responder_->lastError();
    }

    const Outlet<Result<TxtRecord>> outlet;

private:
    static void changed(AvahiSRecordBrowser*, AvahiIfIndex, AvahiProtocol, AvahiBrowserEvent event, AvahiRecord* record,
                        AvahiLookupResultFlags, void* context) {
        auto& self = *static_cast<FollowTxt*>(context);
        if (event == AVAHI_BROWSER_FAILURE) return self.outlet.send(self.responder_->lastError());
        // Removals are passed over: a changed record arrives as a new one, and one that vanishes
        // leaves the last text valid for the caller.
        if (event != AVAHI_BROWSER_NEW) return;
        const TxtRecord txt = toTxtRecord(record->data.txt.string_list);
        // The first record always differs, as there is none to compare it with, so an empty one is
        // reported as well. The same text over a second interface or family is not.
        if (std::exchange(self.last_, txt) != txt) self.outlet.send(txt);
    }

    const std::shared_ptr<AvahiResponder> responder_;
    AvahiSRecordBrowser* browser_ = nullptr;
    std::optional<TxtRecord> last_;
};

// Passes on each coming and going with the place where it was seen, without counting them as
// Browse does. Whoever receives them has to put the sightings of a domain together.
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
        // One number for interface and address family together: interface 3 gives 6 for IPv4 and 7
        // for IPv6, so no two places share a number.
        const int link = 2 * interface + (family == AVAHI_PROTO_INET6);
        self.outlet.send(DomainSighting{event == AVAHI_BROWSER_NEW, domain, link});
    }

    const std::shared_ptr<AvahiResponder> responder_;
    AvahiSDomainBrowser* browser_ = nullptr;
};

// Names that are not valid are refused at once by the result. Whatever goes wrong after that, also
// at the start, reaches the caller through the handler, because the start happens later on Avahi's
// queue.
template <class Lookup, class Event>
Result<Subscription> begin(const std::shared_ptr<AvahiResponder>& responder, const ServiceInstance& service,
                           unsigned interface, ServiceDiscovery::Handler<Event> handler) {
    // Only the search for domains comes without a type, and has no service name to check.
    if (!service.type.empty()) TRY(checkNames(service));
    // Held by the caller alone: the lookup may outlive its end for a moment.
    auto held = std::make_shared<const ServiceDiscovery::Handler<Event>>(std::move(handler));
    // Refers to the handler weakly, so neither the lookup nor Avahi can keep it alive after the
    // subscription has ended. An event that comes then is dropped.
    const auto report = [heard = std::weak_ptr(held)](const Event& event) {
        if (const auto present = heard.lock()) (*present)(event);
    };
    auto lookup = std::make_shared<Lookup>(responder, report);
    const auto queue = avahiQueue();
    queue->async([lookup, responder, service, interface] {
        // Entered before the start, so that an end of Avahi in the meantime finds the lookup. The
        // reference to the outlet holds because the entry is erased before the lookup is let go.
        responder->operations[lookup.get()] = [&outlet = lookup->outlet](const Error& error) { outlet.send(error); };
        std::lock_guard lock(*responder);
        // The server may have ended since this was queued; the lookup then fails with the reason
        // for that.
        const Result<void> started =
            responder->server() ? lookup->start(service, avahiInterface(interface)) : responder->lastError();
        if (!started) lookup->outlet.send(started.error());
    });
    return Subscription([queue, responder, held = std::move(held), lookup = std::move(lookup)]() mutable {
        // The order matters: first the handler goes, so that nothing more is delivered by a later
        // event, and then the lookup is handed to Avahi's queue. It is queued after the start, and
        // the task takes the subscription's reference along, so the destructor does not run on the
        // caller's thread.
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
    // Leaves the type empty, by which begin() knows that there is nothing to check.
    return begin<SightDomains, Result<DomainSighting>>(responder, {.domain = "local"}, allInterfaces,
                                                       std::move(handler));
}
