/*
 * Decides from the facts whether the device can take part in a peer-to-peer link, and builds what
 * a peer must know of it, including an address derived from the device's identifier.
 */
#include "platform/wifi/LinkInformation.h"

#include <algorithm>

#include "platform/crypto/Digest.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"

namespace wifi {

bool canRange(const Facts& facts) {
    static constexpr int rangingCapability = 58;
    return std::ranges::any_of(facts.get(facts::wifiCapabilities),
                               [](const Value& capability) { return capability.to<int>() == rangingCapability; });
}

std::optional<Dictionary> linkInformation(const Facts& facts) {
    // All the reads below use one snapshot, so a change in between cannot mix old and new facts.
    const Facts now = facts.snapshot();
    if (!canRange(now) || !now.get(facts::wifi)) return std::nullopt;
    return Dictionary{{kZPLKMacAddressKey, linkAddressOf(now.get(facts::deviceID))},
                      {kZPLKDiscoveryMetricKey, 100u},
                      {kZPLKMasterChannelKey, 6u},
                      {kZPLKPreferredChannelKey, 149u},
                      {kZPLKChannelFlagsKey, 3u}};
}

Bytes linkAddressOf(std::string_view deviceID) {
    constexpr std::uint8_t groupBit = 1, locallyAssignedBit = 2;
    Bytes address = sha256("link address " + std::string(deviceID));
    address.resize(linkAddressSize);
    // Makes it the address of a single station, assigned locally rather than by a manufacturer: a
    // first byte of 0x01 becomes 0x02, and 0xFF becomes 0xFE.
    address[0] = (address[0] & ~groupBit) | locallyAssignedBit;
    return address;
}

}  // namespace wifi
