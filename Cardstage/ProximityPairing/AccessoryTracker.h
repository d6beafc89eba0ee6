#pragma once

#include "Cardstage/ProximityPairing/AccessoryCardUserInfo.h"
#include "platform/log/Log.h"
#include "vuvidir/SFDeviceDiscovery.h"

// Follows the advertisements of one accessory for as long as it lives. Without an identifier it takes that of the first
// device which has the accessory's address and needs no setup. On the main queue; its handlers may destroy it.
class AccessoryTracker {
public:
    using Handler = std::function<void(const SFDevice&)>;
    struct Handlers {
        Handler sighted, lost;
    };
    // justPaired: this one by its address, since the pairing may have changed its identifier.
    // all: `sighted` hears of every accessory.
    enum class Follows { thisOne, justPaired, all };

    AccessoryTracker(const Log& log, const AccessoryCardUserInfo& accessory, Handlers handlers,
                     Follows follows = Follows::thisOne);

private:
    void _deviceFound(const SFDevice& device);

    const Log log_;
    const Handlers handlers_;
    const Follows follows_;
    const std::optional<Bytes> address_;
    std::optional<Uuid> identifier_;
    SFDeviceDiscovery discovery_;
};

bool lidIsClosed(const SFDevice& device);
