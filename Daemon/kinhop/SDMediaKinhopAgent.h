#pragma once

#include "platform/affinor/AffinorLinkClient.h"
#include "platform/sensors/BrambleSystemMonitor.h"
#include "vuvidir/SFDeviceDiscovery.h"

class SDStatusMonitor;

// Nothing makes one yet. It notes which of the user's speakers have come very close, as the first step of handing media
// over to one; this platform has no second. It watches while the preference "mhEnabled" is set and the screen is on.
// Lives on its queue.
class SDMediaKinhopAgent {
public:
    std::shared_ptr<Queue> dispatchQueue = SFMainQueue();  // set it before the activation

    // These three are for any queue.
    void activate();
    void invalidate();
    void setPreventNotifications(bool prevents);

    void prefsChanged();
    bool preventNotifications() const { return preventNotifications_; }
    std::string description() const;

private:
    void _update();
    void _invalidate();

    void _commonEnsureStarted();
    void _commonEnsureStopped();
    void _clinkEnsureStarted();
    void _clinkEnsureStopped();
    void _discoveryEnsureStarted();
    void _discoveryEnsureStopped();

    void _deviceFound(const SFDevice& device);
    void _deviceLost(const SFDevice& device);
    void _deviceChanged(const SFDevice& device);
    void _deviceTriggerIfNeeded(const SFDevice& device);
    void _deviceUntrigger(const SFDevice& device);
    const AffinorDevice* _clinkDeviceForSFDevice(const SFDevice& device) const;

    // Each of these ends its callbacks by going, so none can start anything again after an invalidation.
    std::unique_ptr<BrambleSystemMonitor> systemMonitor_;
    std::unique_ptr<AffinorLinkClient> clinkClient_;
    std::unique_ptr<SFDeviceDiscovery> deviceDiscovery_;

    std::shared_ptr<SDStatusMonitor> statusMonitor_;
    bool prefEnabled_ = false, preventNotifications_ = false;
    std::map<Uuid, SFDevice> devices_, triggeredDevices_;
    Lifetime lifetime_;
};
