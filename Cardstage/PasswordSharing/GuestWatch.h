#pragma once

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/queues/Timer.h"
#include "vuvidir/SFDeviceDiscovery.h"

inline constexpr Log passwordSharingLog{"PasswordSharing"};

// Looks whether one device still asks for a Wi-Fi password, and reports its scanning to the power log. On the main
// queue.
class GuestWatch {
public:
    // The handler comes for each sighting without the need, for the device's loss, and when it is not there at first.
    // It may call stop().
    void _deviceDiscoveryEnsureStarted(std::optional<Uuid> guest, Task noLongerAsks);
    void stop();

private:
    void _deviceFound(const SFDevice& device);
    void _deviceLost(const SFDevice& device);
    void logPowerEvent(std::string_view state) const;

    std::optional<Uuid> guest_;
    Task noLongerAsks_;
    std::unique_ptr<SFDeviceDiscovery> deviceDiscovery_;
    Timer absence_{Program::current().mainQueue, [this] {  // until the first sighting
                       passwordSharingLog.info("No sighting of %@", guest_);
                       noLongerAsks_();
                   }};
};
