/*
 * Finds the account's other devices for use over Bluetooth, or refuses with the first obstacle it
 * meets. The device's kind comes first, then its known peers, Bluetooth and the first unlock, and
 * last the filter by name or identifier. The call can block for about three seconds while an
 * account's peer list is still empty.
 */
#include "tools/cli/OwnDevices.h"

#include "platform/ether/PeerList.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"

namespace {

constexpr Duration acquaintanceLimit = 3s, acquaintancePause = 50ms;

// Devices that were given their account just now get a moment to hear of each other.
std::vector<ether::KnownPeer> knownPeers(bool hasAccount) {
    const Engine& engine = Device::current().engine;
    const Instant limit = engine.now() + acquaintanceLimit;
    auto peers = ether::PeerList::read(Device::current()).peers;
    // Without an account there is no waiting, and a list that is filled at the first reading costs
    // none either.
    while (hasAccount && peers.empty() && engine.now() < limit) {
        // Nobody signals this new semaphore, so the wait is a plain pause between two readings.
        Semaphore().wait(acquaintancePause);
        peers = ether::PeerList::read(Device::current()).peers;
    }
    return peers;
}

}  // namespace

Result<std::vector<ether::DeviceInfo>> ownDevicesOverBluetooth(const std::optional<std::string>& nameOrID) {
    using cli::refusal;
    const Facts device;
    if (!device.get(facts::supportsKinvale) || device.get(facts::deviceClass) == "audio-accessory")
        return refusal("This device cannot work together with others.");
    const bool hasAccount = !device.get(facts::accountName).empty();
    const std::vector<ether::KnownPeer> peers = knownPeers(hasAccount);
    if (peers.empty())
        return refusal(!hasAccount ? "This device is signed in to no account. " + cli::signInAdvice()
                                   : "The account has no other device. Another one with the same `account` is one.");
    if (!device.get(facts::bluetooth)) return refusal("Bluetooth is off.");
    if (!device.wasUnlockedSinceBoot()) return refusal("This device has not been unlocked since it started.");

    std::vector<ether::DeviceInfo> found;
    // A name must match exactly, an identifier in any case. Several devices of the same name are
    // all returned.
    for (const ether::KnownPeer& peer : peers)
        if (!nameOrID || peer.info.name == *nameOrID || equalIgnoringCase(peer.info.id, *nameOrID))
            found.push_back(peer.info);
    // `peers` is not empty here, so nothing can be missing unless a name was given. That is why
    // `nameOrID` may be dereferenced.
    if (found.empty()) return refusal("The account has no other device called \"" + *nameOrID + "\".");
    return found;
}
