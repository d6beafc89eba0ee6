#pragma once

#include "etherd/Neighbourhood.h"
#include "platform/pairing/PairingMessages.h"

namespace etherd {

// Brings together the two near devices that offer one code, and carries the steps of their pairing. Later it tells each
// side, while they are near, what the other has of it. Stores nothing: the devices do.
class PairingService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::pairing;
    static constexpr std::size_t entriesMax = 128;  // in each list of a State

    explicit PairingService(Neighbourhood& neighbourhood) : neighbourhood_(neighbourhood) {}

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override;
    void layoutChanged() override;

private:
    struct Speaker {
        const Caller* caller = nullptr;
        ether::pairings::State state;
        std::map<DeviceID, std::vector<ether::pairings::Claim>> told;  // of the peers that are near
    };
    struct Side {
        const Caller* caller;
        Uuid code;
        Side* other = nullptr;
    };

    void state(const Caller& caller, ether::pairings::State state);
    void tellStates();
    void offer(const Caller& caller, const Uuid& code);
    void withdraw(const Caller& caller, const std::string& reason);
    bool areNear(const Caller& a, const Caller& b) const;
    bool areInTouch(const Caller& a, const Caller& b) const;

    Neighbourhood& neighbourhood_;
    std::map<DeviceID, Speaker> speakers_;  // of each device the channel that has stated last
    std::map<std::uint64_t, Side> sides_;
};

}  // namespace etherd
