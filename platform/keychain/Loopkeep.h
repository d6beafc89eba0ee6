#pragma once

#include "platform/settings/AccountFacts.h"

// How the sync of the auto-unlock keys stands. These read the device's files and wait for nobody; what they say of
// other devices is what courierd has last heard. For any queue.

inline constexpr std::string_view kLoopkeepViewKinvaleUnlock = facts::kinvaleUnlockView;

struct LoopkeepPeerInfo {
    std::string deviceID;
};
inline std::string LoopkeepPeerInfoCopyDeviceID(const LoopkeepPeerInfo& peer) { return peer.deviceID; }

bool LoopkeepCCIsKinvaleUnlockSyncing();  // signed in, and that view is not off

Result<std::vector<LoopkeepPeerInfo>> LoopkeepCCCopyPeerPeerInfo();  // the other own devices with that view

// In any view that both devices sync. Both fail for a device that is no peer.
Result<bool> LoopkeepCCSendToPeerIsPending(const LoopkeepPeerInfo& peer);  // until it has applied our last change
Result<bool> LoopkeepCCMessageFromPeerIsPending(const LoopkeepPeerInfo& peer);
