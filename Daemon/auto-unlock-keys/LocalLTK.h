#pragma once

#include "Daemon/auto-unlock-keys/UnlockKeychain.h"

class SDStatusMonitor;

// This device's own long-term key. It lies in the keychain once for each view, and the two copies are kept in step.
// Used from one queue at a time.
class LocalLTK {
public:
    using DeviceID = std::string;

    // What a look at the keychain has come to. The last two: there is another key than before.
    enum class Outcome { unknown, confirmed, loaded, generated };
    static bool isNew(Outcome outcome) { return outcome == Outcome::loaded || outcome == Outcome::generated; }

    LocalLTK();

    const std::optional<DeviceID>& deviceID() const { return localDeviceID_; }
    const std::optional<Bytes>& key() const { return localLTK_; }

    std::optional<Outcome> loadIfMissing();  // makes one if there is none; nothing: not tried
    Outcome generate();
    Outcome bringCopiesInStep();  // keeps the one that the key store takes, or makes a new key
    void markSignedOut();

private:
    void loadLocalUniqueIDIfNeeded();
    Outcome load();
    Outcome keep(const SDAutoUnlockLTKInfo& info);
    bool store(const SDAutoUnlockLTKInfo& info) const;

    const std::shared_ptr<SDStatusMonitor> monitor_;
    const bool k440Machine_;
    std::optional<DeviceID> localDeviceID_;
    std::optional<Bytes> localLTK_;
};
