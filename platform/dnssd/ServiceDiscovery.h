#pragma once

#include <map>

#include "platform/dnssd/TxtRecord.h"
#include "platform/net/Network.h"

// A service on the local network: {"abcdef012345", "_flicket._tcp.", "local"}. The name is plain text, not escaped.
struct ServiceInstance {
    std::string name, type, domain;
};

// Interfaces go by the system's index.
inline constexpr unsigned allInterfaces = 0;
inline constexpr unsigned localOnlyInterface = 0xFFFFFFFF;  // what this machine itself publishes

namespace discoveryError {
inline constexpr std::string_view domain = "ServiceDiscovery";
enum Code : int {
    unknown = -65537,
    badParameter = -65540,
    notRunning = -65563,
    timeout = -65568,
    nameConflict = -72001,
};
Error make(Code code, std::string text = {});
}  // namespace discoveryError

// A service is added when it is first seen, and removed once it has gone from every interface.
struct BrowseEvent {
    bool added = false;
    ServiceInstance service;  // type and domain are those browsed for, with a dot at their end
    unsigned interface = allInterfaces;
};

// A domain in which services may be browsed for. It is added once, wherever it is seen.
struct DomainEvent {
    bool added = false;
    std::string domain;       // with a dot at its end, and with its escapes: "My\032Office.example."
    bool moreComing = false;  // false for the last of a burst
};

// A domain is announced, or no longer, on one of the links that the implementation tells apart.
struct DomainSighting {
    bool added = false;
    std::string domain;
    int link = 0;
};

struct ResolvedService {
    std::string hostName;  // ends in a dot; the system's resolver need not know it
    std::uint16_t port = 0;
    TxtRecord txt;
    unsigned interface = allInterfaces;
    std::vector<NetworkAddress> addresses;  // with port and scope, to be tried in this order; may be empty
};

// A service that is published until this is destroyed.
class Publication {
public:
    virtual ~Publication() = default;
    virtual Result<void> setTxtRecord(const TxtRecord& txt) = 0;  // in place: the service stays published
};

// DNS-SD. Handlers come on the queue from which the operation was begun, never from inside a call. An operation runs
// until what it answered is destroyed, which must happen on that queue; after that its handler is not called again.
class ServiceDiscovery {
public:
    template <class Event>
    using Handler = std::function<void(const Event&)>;

    // The one published in the program (a test's MemoryDiscovery), else the real one.
    static std::shared_ptr<ServiceDiscovery> current();

    virtual ~ServiceDiscovery() = default;

    // The handler gets no error once the service is published. Nothing is renamed: a name that another has is
    // nameConflict, which may also come after a success. After an error the service is not published any more.
    virtual Result<std::unique_ptr<Publication>> publish(const ServiceInstance& service, std::uint16_t port,
                                                         const TxtRecord& txt, unsigned interface,
                                                         Handler<Error> handler) = 0;

    virtual Result<Subscription> browse(const std::string& type, const std::string& domain, unsigned interface,
                                        Handler<Result<BrowseEvent>> handler) = 0;

    // Answers when the service is found, however long that takes, and may answer again.
    virtual Result<Subscription> resolve(const ServiceInstance& service, unsigned interface,
                                         Handler<Result<ResolvedService>> handler) = 0;

    // Answers with the record as it is, and again at each change.
    virtual Result<Subscription> followTxtRecord(const ServiceInstance& service, unsigned interface,
                                                 Handler<Result<TxtRecord>> handler) = 0;

    // Finds the domains that are announced by multicast, and the configured ones. Services in them are looked for by
    // multicast too.
    Result<Subscription> searchForBrowsableDomains(const std::vector<std::string>& configured,
                                                   Handler<Result<DomainEvent>> handler);
    static constexpr std::size_t browsableDomainsMax = 256;  // further ones are passed over

private:
    virtual Result<Subscription> sightDomains(Handler<Result<DomainSighting>> handler) = 0;
};
