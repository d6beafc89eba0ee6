#pragma once

#include "etherd/Neighbourhood.h"
#include "platform/ether/Spool.h"

namespace etherd {

// Lets the other services push to signed-in devices. A push waits until its device is online.
class PushService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::push;

    static Result<std::unique_ptr<Service>> open(Neighbourhood& neighbourhood);
    PushService(Neighbourhood& neighbourhood, std::unique_ptr<ether::Spool> spool);

    // For as long as the device keeps its account. Answers once it is stored.
    Result<void> pushToDevice(const ether::DeviceInfo& device, const std::string& topic, const Dictionary& userInfo);

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override { receivers_.erase(caller.number); }
    void caughtUp(Caller&) override { proceed(); }
    void layoutChanged() override { proceed(); }
    void forget(const DeviceID& device) override;

private:
    struct Receiver {
        Caller* caller;
        std::int64_t sentUpTo = 0;
    };

    void remove(const ether::Letter& taken);
    void proceed();

    Neighbourhood& neighbourhood_;
    const std::unique_ptr<ether::Spool> spool_;
    std::map<std::uint64_t, Receiver> receivers_;
    std::set<std::int64_t> taken_;  // and not removed, since the disk has failed
};

}  // namespace etherd
