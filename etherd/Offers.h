#pragma once

#include <set>

#include "etherd/Neighbourhood.h"
#include "platform/ether/Spool.h"

namespace etherd {

// Offers each device the messages that wait for it and have a route, in order and a few at a time.
class Offers {
public:
    Offers(Neighbourhood& neighbourhood, ether::Spool& spool) : neighbourhood_(neighbourhood), spool_(spool) {}

    void attach(Caller& caller) { recipients_[caller.device] = {&caller}; }  // in place of an earlier one
    bool detach(const Caller& caller);                                       // false: it was no recipient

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
};

}  // namespace etherd
