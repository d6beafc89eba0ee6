#pragma once

#include <map>
#include <mutex>

#include "platform/values/Error.h"

struct SFNearbyDelegate {
    virtual ~SFNearbyDelegate() = default;
    virtual void nearbyDidDisconnectFromPeer(const Uuid& peer, const Error& error) = 0;  // no error: closed in order
};

// Tells its delegates of each link of the nearby agent that ends. Needs kSFEntitlementSession. For any queue; a
// delegate is called on the queue on which it was added, and is to be removed there before it dies.
class SFBLEClient {
public:
    static std::shared_ptr<SFBLEClient> sharedClient();

    void addNearbyDelegate(SFNearbyDelegate& delegate);  // a second time changes nothing
    void removeNearbyDelegate(SFNearbyDelegate& delegate);

private:
    class Watch;

    std::mutex mutex_;
    std::map<SFNearbyDelegate*, std::shared_ptr<Watch>> watches_;
};
