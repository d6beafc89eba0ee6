#pragma once

#include "courierd/Outbox.h"
#include "platform/ether/CourierMessages.h"

namespace courierd {

// Takes what the neighbourhood offers, holds it until that says it was in time, and lets each identifier of a sender
// through once.
class Inbox {
public:
    using IsGiven = std::function<bool(const ether::Letter&)>;  // to a program

    Inbox(Mailroom& mailroom, Outbox& outbox, IsGiven isGiven);

    void proceed();  // after each change of the spool
    void beginAgain() { reconnection_.arm(0s); }

private:
    using Lane = std::pair<ether::DeviceID, std::string>;  // sender and topic

    void connect();
    void heard(const ether::Frame& frame);
    bool hold(ether::Envelope envelope, ByteView payload);
    bool release(const ether::Letter& held);
    const ether::Letter* findHeld(const ether::DeviceID& from, const std::string& key) const;
    ether::Spool::Load loadOf(const Lane& lane) const;

    Mailroom& mailroom_;
    ether::Spool& spool_;
    Outbox& outbox_;
    const IsGiven isGiven_;
    // Refused on this channel. So that the order holds they stay refused, until a new channel begins with the first.
    std::set<Lane> full_;
    ether::messages::Released released_;
    Timer reconnection_, tidying_;
    std::optional<ether::Client> neighbourhood_;
};

}  // namespace courierd
