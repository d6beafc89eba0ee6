#pragma once

#include "vuvidir/nearby/AdvertisementFields.h"
#include "vuvidir/nearby/SFBLEDevice.h"

// What a sighting says about auto-unlock. It is the peer's own word, and proves nothing.

inline bool SDAutoUnlockWatchUnlockedOnWristInAdvertismentFromPeer(const SFBLEDevice& peer) {
    return peer.advertisementFields.get(adField::unlockEnabled, std::int64_t{0}) != 0;
}

inline bool SDAutoUnlockProxyEnabledInAdvertismentFromPeer(const SFBLEDevice& peer) {
    return peer.advertisementFields.get(adField::unlockWatch, std::int64_t{0}) != 0;
}

inline bool SDAutoUnlockWatchLockedOnWristInAdvertismentFromPeer(const SFBLEDevice& peer) {
    return peer.advertisementFields.get(adField::watchLocked, std::int64_t{0}) != 0;
}
