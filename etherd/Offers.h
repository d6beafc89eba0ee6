#pragma once

#include <set>

#include "etherd/Neighbourhood.h"
#include "platform/ether/Spool.h"

namespace etherd {

// Offers each device the messages that wait for it and have a route, in order and a few at a time.
class Offers {
public:
    Offers(Neighbourhood& neighbourhood, ether::Spool& spool) : neighbourhood_(neighbourhood), spool_(spool) {}

    void attach(Caller& caller);  // in place of an earlier one, until it is detached
    struct Detached {
        bool wasRecipient = false;
        Caller* successor = nullptr;  // the earlier one, which has its place again
    };
    Detached detach(const Caller& caller);

    bool canGo(const ether::Letter& letter) const;
    bool isUnderWay(const ether::Letter& letter) const;

    void answered(const Caller& caller, const DeviceID& from, const std::string& key);
    void hasNoRoom(const Caller& caller, const ether::Letter& refused);

    void lookAgain();  // at those that were passed over
    void proceed();

private:
    using Pair = std::pair<DeviceID, std::string>;

    struct Recipient {
        Caller* caller = nullptr;
        std::int64_t lookedUpTo = 0;
        std::set<Pair> unanswered;  // senders and keys
        std::set<Pair> full;        // senders and topics
    };

    Recipient* recipientOf(const Caller& caller);
    bool hasRoute(const ether::Letter& letter) const;
    void offer(Recipient& recipient, const ether::Letter& letter);

    Neighbourhood& neighbourhood_;
    ether::Spool& spool_;
    std::map<DeviceID, Recipient> recipients_;
    std::map<DeviceID, std::vector<Caller*>> displaced_;
};

}  // namespace etherd
