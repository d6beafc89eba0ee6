#pragma once

#include <functional>

#include "Daemon/auto-unlock-keys/LocalLTK.h"
#include "Daemon/auto-unlock-keys/RemoteLTKList.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "platform/queues/Timer.h"

class AutoUnlockPeers;

// This device's long-term key, and those of others as it has signed them. For any queue of the daemon: the keys are
// guarded by a queue of their own, which waits for nobody but keychain and key store. The handlers come when that is
// free again, before the call that has changed something returns.
class LongTermKeys {
public:
    using DeviceID = std::string;

    struct Handlers {
        std::function<void(LocalLTK::Outcome)> localLTKChanged;
        Task remoteLTKsMayHaveChanged;
    };

    LongTermKeys(const AutoUnlockPeers& peers, Handlers handlers);

    // Both. Nothing happens on a device that does not support ranging.
    void updateLTKs();

    // The local key
    std::optional<DeviceID> localDeviceID() const;
    bool deviceIsLocalDevice(const DeviceID& deviceID) const { return deviceID == localDeviceID(); }
    std::optional<Bytes> localLTK() const;
    std::optional<Bytes> ltkHashForLocalLTK() const;
    void updateLocalLTK();
    bool loadLocalLTK();  // false: it was loaded before, or the device has no identifier
    void generateLocalLTK();
    void checkLocalLTK();
    void updateLocalLTKForSignout();

    // Those of others. Everybody signs the keys of computers; a lock also those of watches.
    void updateRemoteLTKs();
    void checkRemoteLTKForDeviceID(const DeviceID& deviceID);  // signs its key again if that has changed
    void resignRemoteLTKForDeviceID(const DeviceID& deviceID);
    void removeAllRemoteLTKsOnSignOut();
    void clearRemoteLTKs();
    int keyClassForDeviceID(const DeviceID& deviceID) const;                    // 0 unknown, 2 a computer, else 1
    std::optional<Bytes> remoteLTKForDeviceID(const DeviceID& deviceID) const;  // signed
    bool ltkExistsForKeyDevice(const DeviceID& deviceID) const { return remoteLTKForDeviceID(deviceID).has_value(); }
    std::vector<DeviceID> devicesWithLTKs() const;  // of those that are listed now
    std::map<DeviceID, RemoteLTKList::Entry> remoteLTKList() const;
    std::vector<Bytes> allRemoteLTKData() const;
    bool hashMatchesAnyRemoteLTKForDeviceID(const DeviceID& deviceID, ByteView ltkHash,
                                            bool* isPreferred = nullptr) const;
    // 3 in step, 2 different, 1 a hash is missing, 0 there is no key.
    std::int32_t ltkSyncStatusForDeviceID(const DeviceID& deviceID, const std::optional<Bytes>& hash,
                                          LTKView view) const;

    // What a session needs: empty where there is none. Read at one moment, since a remote key is good only with the
    // local one that has signed it.
    struct Pair {
        Bytes local, remote;
    };
    Pair keysForDeviceID(const DeviceID& deviceID) const;
    bool removeEscrowRecordOf(const DeviceID& watchID) const;  // true: there is none any more

    // Keys that have come from the phone or the watch go into the keychain, and are signed from there.
    bool storeLongTermKey(const SDAutoUnlockLTKInfo& info, const DeviceID& deviceID, std::string_view name);
    bool storeReceivedLTKs(const Value& keys, const DeviceID& deviceID, std::string_view name);

private:
    void tell(LocalLTK::Outcome outcome);
    std::set<DeviceID> trimRemoteLTKs();
    bool signLTKsForDeviceID(const DeviceID& deviceID);

    // On the guarding queue
    LocalLTK::Outcome reviewLocalLTK();
    bool isListOfFormerKey();
    bool signCopiesInKeychain(const DeviceID& deviceID, int keyClass);

    const AutoUnlockPeers& peers_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    const Handlers handlers_;
    const AutoUnlockRole role_ = SDAutoUnlockLocalRole();
    Timer loadingAgain_;

    const std::shared_ptr<Queue> queue_;  // guards all below it
    LocalLTK local_;
    mutable RemoteLTKList remote_;
    bool checkedListSigner_ = false;
};
