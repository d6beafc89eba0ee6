/*
 * Unpacks a hotspot's state from one 64-bit number and describes it as text, and names the calls
 * of the hotspot interfaces.
 */
#include "vuvidir/kinhop/SFRemoteHotspot.h"

#include "platform/kondu/Proxy.h"
#include "platform/log/Log.h"

KONDU_INTERFACE(SFRemoteHotspotProtocol, "SFRemoteHotspotProtocol", (startBrowsing), (stopBrowsing),
                (enableHotspotForDevice))

KONDU_INTERFACE(SFRemoteHotspotClient, "SFRemoteHotspotClient", (updatedFoundDeviceList))

std::string_view SFHotspotNetworkTypeString(std::uint32_t code) {
    constexpr std::string_view names[] = {"None", "1x", "GPRS", "EDGE", "3G", "HSDPA", "4G", "LTE"};
    // The codes are positions in the table, so this stops the build if an entry put in or removed
    // before "HSDPA" shifts it.
    static_assert(names[SFRemoteHotspotNetworkTypeHSDPA] == "HSDPA");
    return code < std::size(names) ? names[code] : "Unknown";
}

SFHotspotResponse SFHotspotResponse::unpack(std::uint64_t packed) {
    // Place 0 is the lowest byte: 0x0201 gives 1 for place 0 and 2 for place 1. The cast drops the
    // higher bits, and the top two bytes of the number are not read.
    const auto byte = [&](int place) { return static_cast<std::uint8_t>(packed >> 8 * place); };
    return {byte(0), byte(1), byte(2), byte(3), byte(4), byte(5)};
}

std::string SFHotspotResponseAdvertisementString(std::uint64_t packed) {
    const auto response = SFHotspotResponse::unpack(packed);
    return formatText(
        "<version: %d, flags: %d battery life: %d, signal strength: %d, network type: %@, additional flags: %d>",
        response.version, response.flags, response.batteryLife, response.signalStrength,
        SFHotspotNetworkTypeString(response.networkType), response.additionalFlags);
}
