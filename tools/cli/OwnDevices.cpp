#include "tools/cli/OwnDevices.h"

#include "platform/ether/PeerList.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"

Result<std::vector<ether::DeviceInfo>> ownDevicesOverBluetooth(const std::optional<std::string>& nameOrID) {
    using cli::refusal;
    const Facts device;
    const std::vector<ether::KnownPeer> peers = ether::PeerList::read(Device::current()).peers;
    if (!device.get(facts::supportsKinvale) || device.get(facts::deviceClass) == "audio-accessory")
        return refusal("This device cannot work together with others.");
    if (peers.empty())
        return refusal(device.get(facts::accountName).empty()
                           ? "This device is signed in to no account. " + std::string(cli::signInAdvice)
                           : "The account has no other device. Another one with the same `account` is one.");
    if (!device.get(facts::bluetooth)) return refusal("Bluetooth is off.");
    if (!device.wasUnlockedSinceBoot()) return refusal("This device has not been unlocked since it started.");

    std::vector<ether::DeviceInfo> found;
    for (const ether::KnownPeer& peer : peers)
        if (!nameOrID || peer.info.name == *nameOrID || equalIgnoringCase(peer.info.id, *nameOrID))
            found.push_back(peer.info);
    if (found.empty()) return refusal("The account has no other device called \"" + *nameOrID + "\".");
    return found;
}
