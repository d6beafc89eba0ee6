#pragma once

#include "etherd/Neighbourhood.h"

namespace etherd {

// Carries each radio's advertisement to the scanning radios of the devices that are near.
class AirService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::air;

    explicit AirService(Neighbourhood& neighbourhood) : neighbourhood_(neighbourhood) {}

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override { radios_.erase(caller.number); }

    std::vector<Bytes> advertisements() const;
    std::size_t scannerCount() const;

private:
    struct Radio {
        Caller* caller = nullptr;
        std::optional<Bytes> advertisement;
        bool scanning = false;
    };

    void carry(const Radio& from, const Radio& to);

    Neighbourhood& neighbourhood_;
    std::map<std::uint64_t, Radio> radios_;
};

}  // namespace etherd
