/*
 * Registers a component that runs the auto-unlock keys without a session manager. On activation it
 * joins the shared transport, key manager and Wi-Fi manager, and from then on passes changes of
 * devices and of the key bag's lock to the keys.
 */
#include "tests/auto-unlock-keys/AutoUnlockKeysRows.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiManager.h"
#include "Daemon/status/StatusNames.h"
#include "platform/notices/NotificationCenter.h"

namespace {

struct KeysAlone final : Component, SDAutoUnlockTransportClient, std::enable_shared_from_this<KeysAlone> {
    void activate(const std::shared_ptr<Queue>&) override {
        // weak_from_this() needs a shared owner, so the component has to be made with make_shared,
        // as the row below does. It comes before start() so that the client is in place when the
        // keys begin.
        transport->setPrimaryClient(weak_from_this());
        keys->start();
        SDAutoUnlockWiFiManager::sharedManager()->start();
        // The callback uses `this`, so its subscription is kept as a member and goes with the
        // component.
        lockChanges = NotificationCenter::current()->observe(
            kStatusKeyBagLockStatusChanged, [this](const Notification&) { keys->handleKeyBagLockStateChanged(); });
    }

    void transportDidChangeDevices() override { keys->ltks.updateLocalLTK(); }

    std::string state(StateLevel level) override {
        return level == StateLevel::full ? keys->state() + transport->state() : "";
    }

    const std::shared_ptr<SDAutoUnlockTransport> transport = SDAutoUnlockTransport::sharedTransport();
    const std::shared_ptr<SDAutoUnlockVKXManager> keys = SDAutoUnlockVKXManager::sharedManager();
    Subscription lockChanges;
};

}  // namespace

void addAutoUnlockKeysRows(CoreRegistry& registry) {
    registry.features.push_back(
        {.name = "auto-unlock keys", .order = startOrder::autoUnlock, .wanted = isNoAudioAccessory, .make = [] {
             return std::make_shared<KeysAlone>();
         }});
}
