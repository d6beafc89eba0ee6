#pragma once

#include <map>
#include <set>

#include "platform/dnssd/AvahiResponder.h"
#include "platform/values/Descriptor.h"

struct AvahiSEntryGroup;
struct AvahiTimeout;
struct AvahiWatch;

// The machine's addresses, announced as they come and go under a random host name that is one publication's alone. So
// two machines are told apart also where one is a copy of the other and both announce the same service.
//
// The machine's own name would not do: another machine may have it too, and then the system's Avahi and each of ours
// settle for a further one by themselves. There are no reverse records either. An address has only one, the system's.
class AvahiHostRecords {
public:
    AvahiHostRecords(AvahiResponder& responder, int interface);

    // With the responder's lock held. What is published is withdrawn before this is destroyed.
    Result<void> publish();
    void withdraw();

    const std::string name;

private:
    using Record = std::pair<int, std::string>;  // the interface, and one of its addresses

    std::set<Record> wanted() const;
    void followChanges();
    void update();
    AvahiSEntryGroup* announce(const Record& record);

    AvahiResponder& responder_;
    const std::shared_ptr<Network> network_ = Network::current();
    const int interface_;
    Descriptor changes_;
    AvahiTimeout* following_ = nullptr;
    AvahiWatch* watch_ = nullptr;
    std::map<Record, AvahiSEntryGroup*> groups_;
};
