#pragma once

#include <map>

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "platform/queues/Queue.h"
#include "platform/values/Date.h"

class AutoUnlockDirectory;
class SDAutoUnlockNotificationsManager;
class SDAutoUnlockTransport;
class SDAutoUnlockVKXManager;
class SDNearbyAgent;
class SDStatusMonitor;
struct SFBLEDevice;

// What the session manager, its parts and its sessions stand on. All of them run as part of its one queue, so none
// takes a lock and each may read the others. Neither transport nor keys nor directory ever waits for that queue.
class AutoUnlockContext {
public:
    // With the daemon's shared objects. The owner holds all the parts.
    AutoUnlockContext(std::shared_ptr<Queue> queue, std::weak_ptr<void> owner);

    Date now() const;

    // For a callback of one of the parts: keeps them all while it runs, and does nothing once they are gone.
    template <class Callback>
    auto whileAlive(Callback callback) const {
        return [owner = owner_, callback = std::move(callback)](const auto&... arguments) {
            if (const auto held = owner.lock()) callback(arguments...);
        };
    }

    // The nearby agent knows one client for each peer: the connection stays until the last of these is let go.
    using BLEConnection = std::shared_ptr<void>;
    enum class Link { plain, encrypted };
    BLEConnection startBLEConnection(const SFBLEDevice& device, Link link);

    const std::shared_ptr<Queue> queue;
    const AutoUnlockRole role = SDAutoUnlockLocalRole();
    const std::shared_ptr<SDStatusMonitor> monitor;
    const std::shared_ptr<SDNearbyAgent> nearbyAgent;
    const std::shared_ptr<SDAutoUnlockTransport> transport;
    const std::shared_ptr<SDAutoUnlockVKXManager> keys;
    const std::shared_ptr<AutoUnlockDirectory> directory;
    const std::shared_ptr<SDAutoUnlockNotificationsManager> notificationsManager;

private:
    const std::weak_ptr<void> owner_;
    std::map<Uuid, std::weak_ptr<void>> connections_;
};

using AutoUnlockContextRef = std::shared_ptr<AutoUnlockContext>;

inline constexpr std::chrono::seconds SDAutoUnlockMessageTimeout = 15s;
inline constexpr Duration peerMessageWait = 2 * SDAutoUnlockMessageTimeout + 5s;  // of a lock, for what comes over BLE

enum class AttemptType : std::int64_t { unlock = 1, authorization = 2 };

inline constexpr std::string_view SDAutoUnlockRestrictOldWatchDefault = "AURestrictOldWatch";  // on unless it is set
