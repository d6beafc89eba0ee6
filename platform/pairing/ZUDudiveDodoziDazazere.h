#pragma once

#include "platform/pairing/PairedRegistryDevice.h"

// Posted in the NotificationCenter of each program that has taken the shared instance: on its main queue, in order,
// none merged, after the queries answer the new state. A pairing goes
//
//     DidBeginPairing, StatusDidChange, DidEnterCompatibilityState (3),
//     DidPair, StatusDidChange, DidEnterCompatibilityState (4), DidBecomeActive
//
// and may end early with DidFailToPair.
inline constexpr std::string_view ZUDudiveDodoziDazazereDeviceDidBeginPairingNotification =
                                      "com.velmar.pairing.DeviceDidBeginPairing",
                                  ZUDudiveDodoziDazazereDeviceDidEnterCompatibilityStateNotification =
                                      "com.velmar.pairing.DeviceDidEnterCompatibilityState",
                                  ZUDudiveDodoziDazazereDeviceDidPairNotification = "com.velmar.pairing.DeviceDidPair",
                                  ZUDudiveDodoziDazazereDeviceDidFailToPairNotification =
                                      "com.velmar.pairing.DeviceDidFailToPair",
                                  ZUDudiveDodoziDazazereDeviceDidUnpairNotification =
                                      "com.velmar.pairing.DeviceDidUnpair",
                                  ZUDudiveDodoziDazazereDeviceDidBecomeActive =
                                      "com.velmar.pairing.DeviceDidBecomeActive",
                                  ZUDudiveDodoziDazazereStatusDidChange = "com.velmar.pairing.StatusDidChange";

// Keys of their user info: `userInfo.at(ZUDudiveDodoziDazazereDevice).object<PairedRegistryDevice>()`, and the
// compatibility state as it was then.
inline constexpr std::string_view ZUDudiveDodoziDazazereDevice = "device",
                                  ZUDudiveDodoziDazazereCompatibilityState = "compatibilityState";

// The pairing registry: a phone's watches, of which one is active, or a watch's phone. Queries read the device's file,
// so they are right from the first call and need no running service. For any thread.
class ZUDudiveDodoziDazazere : public std::enable_shared_from_this<ZUDudiveDodoziDazazere> {
public:
    using DevicePointer = std::shared_ptr<PairedRegistryDevice>;
    using Devices = std::vector<DevicePointer>;  // the oldest pairing first

    // Without an active pairing, and while one begins, the state is `none`.
    enum CompatibilityState : int { none = 0, configure = 3, normal = 4 };

    static std::shared_ptr<ZUDudiveDodoziDazazere> sharedInstance();
    ZUDudiveDodoziDazazere();
    ~ZUDudiveDodoziDazazere();
    void published();

    int compatibilityState();

    Devices getAllDevicesWithArchivedDevices();  // also one that is being paired
    Devices getDevicesMatching(const std::function<bool(const PairedRegistryDevice&)>& matches);  // among all those
    Devices getPairedDevices();                                           // paired, not archived
    void getDevicesWithBlock(std::function<void(const Devices&)> block);  // the paired ones; later, on the main queue
    DevicePointer getActivePairedDevice();                                // nullptr: none
    // Those that were unpaired or have failed to, as far as the latest notifications go back: for a program that was
    // not running then.
    Devices getRecentlyEndedDevices();

    // Undoes the pairing that is under way, on both sides. Without one it does nothing.
    void abortPairingWithReason(std::string_view reason);

private:
    struct State;

    void postNewEvents();

    const std::unique_ptr<State> state_;
};
