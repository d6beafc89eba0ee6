#pragma once

#include "platform/ether/DeviceInfo.h"
#include "platform/ether/Frame.h"

// The messages of ServiceID::attachment: what passes between a device and the one accessory that touches it.
namespace ether::attachment {

inline constexpr std::size_t messageSizeMax = 4096;

// This channel hears of the device's accessory, also of one that is there already.
using Host = MessageWithoutFields<1>;

// From the accessory, and to the host. Under the same UID it only renews the rest.
struct Attached {
    static constexpr std::uint8_t number = 2;
    DeviceID host;
    Uuid identifier;  // the accessory's Bluetooth identifier; etherd fills it in
    std::string accessoryUID, name;
    Bytes blePairingUUID, supportedPairTypes;
    Dictionary info;
    std::uint32_t productID = 0;
    double batteryLevel = 0;

    static void fields(auto& attached, auto field) {
        field("host", attached.host);
        field("identifier", attached.identifier);
        field("uid", attached.accessoryUID);
        field("name", attached.name);
        field("pairing-uuid", attached.blePairingUUID);
        field("pair-types", attached.supportedPairTypes);
        field("info", attached.info);
        field("product", attached.productID);
        field("battery", attached.batteryLevel);
    }
};

// From the accessory; to the host; and to an accessory whose place another has taken.
using Detached = MessageWithoutFields<3>;

// In both directions.
struct Word {
    enum class Kind : std::uint8_t { startUpdates, stopUpdates, state, info, data };

    static constexpr std::uint8_t number = 4;
    std::string accessoryUID;
    Kind kind = Kind::state;
    int pairType = 0;
    Array items;

    static void fields(auto& word, auto field) {
        field("uid", word.accessoryUID);
        field("kind", word.kind);
        field("pair-type", word.pairType);
        field("items", word.items);
    }
};

}  // namespace ether::attachment
