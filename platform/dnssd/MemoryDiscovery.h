#pragma once

#include "platform/dnssd/ServiceDiscovery.h"

// Service discovery for tests: what the hosts of one MemoryDiscovery publish, all of them find at once.
//
//     MemoryDiscovery discovery;
//     phone.publishInEachProgram<ServiceDiscovery>(discovery.host("phone"));
//
// For the virtual engine only. The hosts may outlive it.
class MemoryDiscovery {
public:
    // Where a service is seen when neither its publisher nor the browser has named an interface: a memory host's
    // "lan0".
    static constexpr unsigned defaultInterface = 2;

    class Host : public ServiceDiscovery {
    public:
        // Ends what this host publishes and browses with the error, and refuses what it begins later, until it is given
        // no error.
        virtual void fail(Error error) = 0;

        std::vector<std::string> earlierAddresses;  // whatever it resolves has these before its own
    };

    struct Published {
        ServiceInstance service;
        std::string address;
        std::uint16_t port;
        TxtRecord txt;
        unsigned interface;
    };

    MemoryDiscovery();

    // Its services resolve to this address: the name of a host of the memory network.
    std::shared_ptr<Host> host(std::string address);

    // Somebody on the link offers the domain for browsing, for as long as the answer is kept.
    Subscription announceDomain(std::string domain, unsigned interface = defaultInterface);

    std::vector<Published> published() const;
    std::size_t lookupCount() const;  // browses, resolves, followed records and domain searches that are running

private:
    struct Link;
    class HostOnLink;

    const std::shared_ptr<Link> link_;
};
