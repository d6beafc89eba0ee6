#pragma once

#include <map>
#include <set>

#include "platform/dnssd/AvahiResponder.h"
#include "platform/values/Descriptor.h"

struct AvahiSEntryGroup;
struct AvahiWatch;

// The machine's addresses, announced as they come and go under a host name that is one service's alone.
//
// The machine's own name would not do: another machine may have it too, and then the system's Avahi and each of ours
// settle for a further one by themselves. There are no reverse records either. An address has only one, the system's.
class AvahiHostRecords {
public:
    AvahiHostRecords(AvahiResponder& responder, const ServiceInstance& service, int interface);

    // With the responder's lock held. What is published is withdrawn before this is destroyed.
    Result<void> publish();
    void withdraw();

    const std::string name;

private:
    using Record = std::pair<int, std::string>;  // the interface, and one of its addresses

    std::set<Record> wanted() const;
    void update();
    AvahiSEntryGroup* announce(const Record& record);

    AvahiResponder& responder_;
    const std::shared_ptr<Network> network_ = Network::current();
    const int interface_;
    Descriptor changes_;
    AvahiWatch* watch_ = nullptr;
    std::map<Record, AvahiSEntryGroup*> groups_;
};
