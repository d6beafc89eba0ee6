#pragma once

#include "etherd/Neighbourhood.h"
#include "platform/wifi/RangingMessages.h"

namespace etherd {

// Brings up the peer-to-peer link between two near devices that have named each other, carries questions and answers
// over it, and adds to each answer how far it has come.
class RangingService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::ranging;

    explicit RangingService(Neighbourhood& neighbourhood) : neighbourhood_(neighbourhood) {}

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override;
    void layoutChanged() override;

private:
    struct End {
        Caller* caller;
        Bytes address, peerAddress;
        Caller* partner = nullptr;
    };

    int obstacleFor(const End& end) const;
    void tryToJoin(End& end);
    void carry(const Caller& from, Caller& to, const Frame& frame);
    void end(const Caller& caller, int code);

    Neighbourhood& neighbourhood_;
    std::map<std::uint64_t, End> ends_;
};

}  // namespace etherd
