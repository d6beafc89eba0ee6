#pragma once

#include "etherd/Neighbourhood.h"

namespace etherd {

// Tells those who listen of each thing that the other services carry.
class TapService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::tap;

    explicit TapService(Neighbourhood& neighbourhood) : neighbourhood_(neighbourhood) {}

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override { listeners_.erase(caller.number); }

    void tell(const Passage& passage);

private:
    struct Listener {
        Caller* caller;
        bool wantsPayloads;
    };

    Neighbourhood& neighbourhood_;
    std::map<std::uint64_t, Listener> listeners_;
};

}  // namespace etherd
