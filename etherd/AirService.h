#pragma once

#include <set>

#include "etherd/Neighbourhood.h"
#include "platform/bluetooth/AirMessages.h"
#include "platform/queues/Timer.h"

namespace etherd {

// Carries advertisements to the scans of the devices that are near. One repeats only while a scan would hear that.
class AirService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::air;
    static constexpr std::size_t sendersMax = 1024;  // in a scan's filter

    explicit AirService(Neighbourhood& neighbourhood) : neighbourhood_(neighbourhood) {}

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override;
    void caughtUp(Caller&) override { layoutChanged(); }
    void layoutChanged() override;

    std::vector<Bytes> advertisements(std::optional<bluetooth::Kind> kind) const;
    std::size_t scannerCount() const { return scans_.size(); }
    std::size_t repeatingCount() const;

private:
    struct Scan : ether::air::Scan {
        Caller* caller;
    };
    struct Advertisement : ether::air::Advertise {
        const Caller* caller = nullptr;
        std::set<std::uint64_t> audience;  // the scans that have heard these bytes and still would
        std::optional<Timer> repeat;
    };

    void advertise(const Caller& caller, ether::air::Advertise request);
    void scan(Caller& caller, ether::air::Scan request);
    void reach(Advertisement& advertisement, const Scan& scan);
    void pace(Advertisement& advertisement);
    void repeat(Advertisement& advertisement);
    bool wouldHear(const Scan& scan, const Advertisement& advertisement) const;
    void carry(const Advertisement& advertisement, const Scan& scan);

    Neighbourhood& neighbourhood_;
    std::map<std::uint64_t, Advertisement> advertisements_;
    std::map<std::uint64_t, Scan> scans_;
};

}  // namespace etherd
