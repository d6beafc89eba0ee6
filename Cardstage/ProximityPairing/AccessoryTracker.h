#pragma once

#include "Cardstage/ProximityPairing/AccessoryCardUserInfo.h"
#include "platform/log/Log.h"
#include "platform/queues/Timer.h"
#include "vuvidir/SFDeviceDiscovery.h"

// Follows the advertisements of one accessory for as long as it lives. Without an identifier it takes that of the first
// device which has the accessory's address and needs no setup; one with an identifier that is not there is lost as
// well. On the main queue; its handlers may destroy it.
class AccessoryTracker {
public:
    static constexpr Duration firstSightingMax = 10s;

    using Handler = std::function<void(const SFDevice&)>;
    struct Handlers {
        Handler sighted, lost;
    };
    enum class Follows { thisOne, all };  // all: `sighted` hears of every accessory

    AccessoryTracker(const Log& log, const AccessoryCardUserInfo& accessory, Handlers handlers,
                     Follows follows = Follows::thisOne);

    void forgetIdentifier() { identifier_.reset(); }

private:
    void _deviceFound(const SFDevice& device);

    const Log log_;
    const Handlers handlers_;
    const Follows follows_;
    const std::optional<Bytes> address_;
    std::optional<Uuid> identifier_;
    SFDeviceDiscovery discovery_;
    Timer absence_;  // until the first sighting
};

bool lidIsClosed(const SFDevice& device);
