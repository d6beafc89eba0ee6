#pragma once

#include "platform/kondu/Interface.h"

// In-process notifications: the request for hotspots gives way while a device asks for a Wi-Fi password.
inline constexpr std::string_view SFWiFiPasswordSharingAdvertisingBegan = "SFWiFiPasswordSharingAdvertisingBegan";
inline constexpr std::string_view SFWiFiPasswordSharingAdvertisingEnded = "SFWiFiPasswordSharingAdvertisingEnded";

inline constexpr std::uint32_t SFRemoteHotspotNetworkTypeHSDPA = 5;
std::string_view SFHotspotNetworkTypeString(std::uint32_t code);

// What a source says of itself on the air.
struct SFHotspotResponse {
    static constexpr std::size_t size = 6;
    static constexpr std::uint8_t duplicatesFlag = 0x80, unknownBattery = 255;

    std::uint8_t version = 1, flags = 0;
    std::uint8_t batteryLife = unknownBattery;  // in percent
    std::uint8_t additionalFlags = 0, networkType = 0, signalStrength = 0;

    Bytes data() const { return {version, flags, batteryLife, additionalFlags, networkType, signalStrength}; }
    static SFHotspotResponse unpack(std::uint64_t packed);  // the first byte is the lowest
};
std::string SFHotspotResponseAdvertisementString(std::uint64_t packed);

// One of the user's devices that can share its cellular connection.
struct SFRemoteHotspotDevice {
    std::string deviceName;
    std::string deviceIdentifier;  // its Bluetooth identifier
    std::uint64_t advertisement = 0;

    SFHotspotResponse response() const { return SFHotspotResponse::unpack(advertisement); }
    bool hasDuplicates() const { return response().flags & SFHotspotResponse::duplicatesFlag; }

    bool operator==(const SFRemoteHotspotDevice&) const = default;
    static void fields(auto& device, auto field) {
        field("deviceName", device.deviceName);
        field("deviceIdentifier", device.deviceIdentifier);
        field("advertisement", device.advertisement);
    }
};

// What joining a hotspot needs.
struct SFRemoteHotspotInfo {
    std::string name, password;
    std::int64_t channel = 0;

    static void fields(auto& info, auto field) {
        field("name", info.name);
        field("password", info.password);
        field("channel", info.channel);
    }
};

// The hotspot object of the companion endpoint. It tells only the client that has started browsing last.
struct SFRemoteHotspotProtocol {
    using InfoReply = kondu::Reply<std::optional<SFRemoteHotspotInfo>, Error>;  // exactly one of the two

    virtual ~SFRemoteHotspotProtocol() = default;
    virtual void startBrowsing() = 0;
    virtual void stopBrowsing() = 0;
    virtual void enableHotspotForDevice(SFRemoteHotspotDevice device, InfoReply completion) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFRemoteHotspotProtocol>();

struct SFRemoteHotspotClient {
    virtual ~SFRemoteHotspotClient() = default;
    virtual void updatedFoundDeviceList(std::vector<SFRemoteHotspotDevice> devices) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFRemoteHotspotClient>();
