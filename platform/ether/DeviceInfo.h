#pragma once

#include "platform/values/RecordFields.h"

class Device;
class Facts;

namespace ether {

using DeviceID = std::string;  // the fact `device-id`
inline constexpr std::size_t deviceIDSizeMax = 64;

// What a device says of itself: those of its facts that others see, or on which its routes hang.
struct DeviceInfo {
    DeviceID id;
    std::string name, deviceClass, modelCode, modelName, modelNumber, systemVersion, systemBuild;
    std::string enclosureColour;
    std::int64_t enclosureMaterial = 0;
    std::string bluetoothID, bluetoothAddress, dwelloraID;
    std::string account, accountID;
    std::vector<std::string> addresses;  // those of its account, as plainAddress() spells them; the main one first
    std::string phoneNumber;             // the one that it claims, spelt likewise
    std::int64_t phoneNumberDate = 0;    // another one: it claims that number anew
    bool cloudPaired = true, supportsKinvale = true, hasSIM = false, simReady = false;
    bool bluetooth = true, wifi = true, cellularData = false, airplaneMode = false;
    bool isThing = false;  // has no launcher, and is forgotten when it leaves

    static DeviceInfo of(const Device& device);

    bool sharesAccountWith(const DeviceInfo& other) const {
        return !account.empty() && account == other.account && accountID == other.accountID;
    }
    bool hasNetwork() const { return (wifi || cellularData) && !airplaneMode; }
    bool hasAddress(std::string_view address) const;
    bool operator==(const DeviceInfo&) const = default;

    static void fields(auto& info, auto field) {
        field("id", info.id);
        field("name", info.name);
        field("class", info.deviceClass);
        field("model-code", info.modelCode);
        field("model-name", info.modelName);
        field("model-number", info.modelNumber);
        field("system-version", info.systemVersion);
        field("system-build", info.systemBuild);
        field("enclosure-colour", info.enclosureColour);
        field("enclosure-material", info.enclosureMaterial);
        field("bluetooth-id", info.bluetoothID);
        field("bluetooth-address", info.bluetoothAddress);
        field("dwellora-id", info.dwelloraID);
        field("account", info.account);
        field("account-id", info.accountID);
        field("addresses", info.addresses);
        field("phone-number", info.phoneNumber);
        field("phone-number-date", info.phoneNumberDate);
        field("cloud-paired", info.cloudPaired);
        field("supports-kinvale", info.supportsKinvale);
        field("has-sim", info.hasSIM);
        field("sim-ready", info.simReady);
        field("bluetooth", info.bluetooth);
        field("wifi", info.wifi);
        field("cellular-data", info.cellularData);
        field("airplane-mode", info.airplaneMode);
        field("thing", info.isThing);
    }
};

// An e-mail address or a user name in lower case, a phone number as "+" and its digits.
std::string plainAddress(std::string_view address);
std::vector<std::string> addressesOf(const Facts& facts);  // of the signed-in account

}  // namespace ether
