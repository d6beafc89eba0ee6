#pragma once

#include <string>

class PairedRegistryDevice;

// What the registry says about one pairing of phone and watch. An empty text stands for none.
struct UnlockPairing {
    std::string pairingID, pairingStorePath;
    std::string deviceName;  // of the other side

    static UnlockPairing of(const PairedRegistryDevice* device);  // all empty for none
    bool isComplete() const { return !pairingID.empty() && !pairingStorePath.empty(); }
    bool isSame(const UnlockPairing& other) const {
        return isComplete() && pairingID == other.pairingID && pairingStorePath == other.pairingStorePath;
    }
};

// Of something stored. What cannot be read just now is not known to be absent.
enum class Presence { present, absent, unknown };
