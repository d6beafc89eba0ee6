#pragma once

#include "platform/log/Log.h"
#include "vuvidir/SFRemoteAutoFillSession.h"

inline constexpr Log proximityAutoFillLog{"ProximityAutoFill"};

// The card's way to the device that asks: a discovery that looks for its address, and then the session. Both work on a
// queue of their own; this object and its handlers belong to the main queue. After its end no handler runs.
class AutoFillLink {
public:
    struct Handlers {
        std::function<void(std::uint32_t flags, std::int32_t throttleSeconds)> promptForPIN;
        Task pairingFinished;
        std::function<void(const SFAutoFillContext&, SFCredentialsHandler)> promptForPicker;
        std::function<void(Error)> completed;
    };

    AutoFillLink();
    ~AutoFillLink();

    void deviceDiscoveryStart(std::string deviceAddress);              // in hexadecimal
    const std::optional<SFDevice>& device() const { return device_; }  // once it has been found

    void sessionStart(SFDevice peer, Handlers handlers);
    void _tryPIN(std::string pin);

private:
    struct Clients;

    template <class Handler>
    auto onMainQueue(Handler handler) const;

    const std::shared_ptr<Queue> workQueue_;
    std::shared_ptr<Clients> clients_;  // touched on the work queue only
    std::optional<SFDevice> device_;
    Lifetime lifetime_;
};
