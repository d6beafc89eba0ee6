#pragma once

#include "platform/log/Log.h"
#include "vuvidir/SFDeviceDiscovery.h"

inline constexpr Log passwordSharingLog{"PasswordSharing"};

// Looks whether one device still asks for a Wi-Fi password, and reports its scanning to the power log. On the main
// queue.
class GuestWatch {
public:
    // The handler comes for each sighting without the need, and for the device's loss. It may call stop().
    void _deviceDiscoveryEnsureStarted(std::optional<Uuid> guest, Task noLongerAsks);
    void stop();

private:
    void _deviceFound(const SFDevice& device);
    void _deviceLost(const SFDevice& device);
    void logPowerEvent(std::string_view state) const;

    std::optional<Uuid> guest_;
    Task noLongerAsks_;
    std::unique_ptr<SFDeviceDiscovery> deviceDiscovery_;
};
