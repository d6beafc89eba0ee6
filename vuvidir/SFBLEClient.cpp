#include "vuvidir/SFBLEClient.h"

#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFNearbyClient.h"
#include "vuvidir/nearby/SessionRequests.h"

class SFBLEClient::Watch final : public SFNearbyClient, private SFDisconnectionListener {
public:
    explicit Watch(SFNearbyDelegate& delegate) : delegate_(delegate) {
        dispatchQueue = Queue::current()->shared_from_this();
        observe();
    }

private:
    void observe() {
        line().remote<SFSessionRequests>()->observeDisconnections(
            line().exported<SFDisconnectionListener>(*this), guard([](const Error& error) {
                if (error) framework_log.error("### Cannot observe disconnections: %@", error);
            }));
    }
    void interrupted() override { observe(); }
    void peerDisconnected(Uuid peer, Error error) override { delegate_.nearbyDidDisconnectFromPeer(peer, error); }

    SFNearbyDelegate& delegate_;
};

std::shared_ptr<SFBLEClient> SFBLEClient::sharedClient() { return Program::current().shared<SFBLEClient>(); }

void SFBLEClient::addNearbyDelegate(SFNearbyDelegate& delegate) {
    const auto watch = std::make_shared<Watch>(delegate);
    const std::lock_guard lock(mutex_);
    watches_.try_emplace(&delegate, watch);
}

void SFBLEClient::removeNearbyDelegate(SFNearbyDelegate& delegate) {
    std::unique_lock lock(mutex_);
    const auto removed = watches_.extract(&delegate);
    lock.unlock();
}
