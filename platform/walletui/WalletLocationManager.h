#pragma once

#include "platform/plinthos/HomeUserAlerts.h"
#include "platform/queues/Time.h"

// The location framework, Geonix, as far as the wallet uses it. Nothing is ever located.

inline constexpr Duration WalletLocationAssertionGracePeriod = 2s;

// Says that the bundle is in use, while it is held. Taking and release are lines in the device's log.
Subscription GeonixTakeInUseAssertion(std::string bundleIdentifier, std::string reason);

// Asks the user on the wallet's behalf; the answer sets the fact `location-authorization`. One question is up at a
// time. The program needs plinthos::alertsEntitlement. Belongs to the main queue.
class WalletLocationManager {
public:
    enum class Status { notDetermined, whenInUse, always, denied };

    explicit WalletLocationManager(std::string effectiveBundle) : effectiveBundle_(std::move(effectiveBundle)) {}

    static Status authorizationStatus();

    // Neither asks for what the user has given or denied.
    void requestWhenInUseAuthorization() { request(Status::whenInUse); }
    void requestAlwaysAuthorization() { request(Status::always); }

private:
    void request(Status wanted);

    const std::string effectiveBundle_;
    HomeUserAlerts alerts_{HomeUserAlerts::StartsHomeProcess::yes};
};
