#pragma once

#include "Daemon/auto-unlock-keys/KeyBagHold.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"

class LongTermKeys;

// Posted inside the daemon when the phone has answered, with those of the three booleans that it has sent.
inline constexpr std::string_view SDAutoUnlockVKXManagerWatchLTKsUpdatedNotification =
    "SDAutoUnlockVKXManagerWatchLTKsUpdatedNotification";
inline constexpr std::string_view SDAutoUnlockVKXManagerCompanionViewSyncing =
    "SDAutoUnlockVKXManagerCompanionViewSyncing";
inline constexpr std::string_view SDAutoUnlockVKXManagerCompanionNeedsUnlock =
    "SDAutoUnlockVKXManagerCompanionNeedsUnlock";
inline constexpr std::string_view SDAutoUnlockVKXManagerCompanionCurrentlySyncing =
    "SDAutoUnlockVKXManagerCompanionCurrentlySyncing";

// The way of long-term keys between a watch and its phone (201, 202), since the watch does not sync them. For any queue
// of the daemon.
class LTKExchange {
public:
    using DeviceID = std::string;

    LTKExchange(std::shared_ptr<SDAutoUnlockTransport> transport, LongTermKeys& ltks);

    // The watch's side; on other classes nothing happens.
    struct LTKFetch {
        std::optional<DeviceID> deviceID;  // only this computer's key
        bool needsLTK = false, remoteNeedsLTK = false, checkViewState = false;
    };
    void fetchLTKsFromCompanion() { fetchLTKsFromCompanionForDeviceID(LTKFetch{{}, false, false, false}); }
    void fetchLTKsFromCompanionForDeviceID(const LTKFetch& fetch);

    void didReceivePayload(const Bytes& payload, std::uint16_t type, const DeviceID& deviceID);
    void sendDeviceFirstUnlocked();
    void keyBagChanged() { keyBagHold_.keyBagChanged(); }

private:
    void handleLTKRequest(ByteView payload, const DeviceID& senderID);
    void handleLTKResponse(ByteView payload, const DeviceID& senderID);
    void addViewState(const SDAutoUnlockLTKRequest& request, SDAutoUnlockLTKResponse& response);
    void sendLTKResponse(SDAutoUnlockLTKResponse response);
    void sendToPairedDevice(SDAutoUnlockOutgoingMessage message, std::string_view failureFormat);

    const std::shared_ptr<SDAutoUnlockTransport> transport_;
    LongTermKeys& ltks_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    const AutoUnlockRole role_ = SDAutoUnlockLocalRole();
    KeyBagHold keyBagHold_{monitor_};
};
