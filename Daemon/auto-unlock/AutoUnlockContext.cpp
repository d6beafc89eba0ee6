#include "Daemon/auto-unlock/AutoUnlockContext.h"

#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock/SDAutoUnlockNotificationsManager.h"
#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/queues/Engine.h"

AutoUnlockContext::AutoUnlockContext(std::shared_ptr<Queue> queue, std::weak_ptr<void> owner)
    : queue(std::move(queue)),
      monitor(SDStatusMonitor::sharedMonitor()),
      nearbyAgent(SDNearbyAgent::sharedNearbyAgent()),
      transport(SDAutoUnlockTransport::sharedTransport()),
      keys(SDAutoUnlockVKXManager::sharedManager()),
      directory(AutoUnlockDirectory::sharedDirectory()),
      notificationsManager(SDAutoUnlockNotificationsManager::sharedManager()),
      owner_(std::move(owner)) {}

Date AutoUnlockContext::now() const { return queue->engine.wallTime(); }

AutoUnlockContext::BLEConnection AutoUnlockContext::startBLEConnection(const SFBLEDevice& device, Link link) {
    queue->assertCurrent();
    nearbyAgent->startUnlockBLEConnectionWithDevice(device, link == Link::encrypted);
    std::weak_ptr<void>& shared = connections_[device.identifier];
    if (BLEConnection connection = shared.lock()) return connection;
    const auto connection = std::make_shared<Subscription>(
        [agent = nearbyAgent, device] { agent->stopUnlockBLEConnectionWithDevice(device); });
    shared = connection;
    return connection;
}
