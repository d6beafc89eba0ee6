#include "platform/ether/DeviceInfo.h"

#include <sys/utsname.h>

#include <algorithm>

#include "platform/ether/TypedAddress.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/values/Text.h"

namespace ether {

namespace {

std::string hostName() {
    utsname system;
    return uname(&system) == 0 ? system.nodename : "";
}

}  // namespace

std::vector<std::string> addressesOf(const Facts& facts) {
    if (facts.get(facts::accountName).empty()) return {};
    const std::string country = facts.get(facts::country);
    std::vector<std::string> addresses;
    for (const Array& some :
         {facts.get(facts::accountEmails), Array{facts.get(facts::accountName)}, facts.get(facts::accountPhones)})
        for (const std::string& spelt : textsIn(some))
            if (std::string plain = addressFromTyped(spelt, country); !std::ranges::count(addresses, plain))
                addresses.push_back(std::move(plain));
    return addresses;
}

DeviceInfo DeviceInfo::of(const Device& device) {
    const Facts facts = Facts(device).snapshot();
    const std::string name = facts.get(facts::deviceName);
    return {
        .id = facts.get(facts::deviceID),
        .name = name.empty() ? hostName() : name,
        .deviceClass = facts.get(facts::deviceClass),
        .modelCode = facts.get(facts::modelCode),
        .modelName = facts.get(facts::modelName),
        .modelNumber = facts.get(facts::modelNumber),
        .systemVersion = facts.get(facts::systemVersion),
        .systemBuild = facts.get(facts::systemBuild),
        .enclosureColour = facts.get(facts::enclosureColour),
        .enclosureMaterial = facts.get(facts::enclosureMaterial),
        .bluetoothID = facts.get(facts::bluetoothID),
        .bluetoothAddress = facts.get(facts::bluetoothAddress),
        .dwelloraID = facts.get(facts::dwelloraID),
        .account = facts.get(facts::accountName),
        .accountID = facts.get(facts::accountIdentifier),
        .addresses = addressesOf(facts),
        .phoneNumber = addressFromTyped(facts.get(facts::phoneNumber), facts.get(facts::country)),
        .phoneNumberDate = facts.get(facts::phoneNumberDate),
        .cloudPaired = facts.get(facts::cloudPaired),
        .supportsKinvale = facts.get(facts::supportsKinvale),
        .hasSIM = facts.get(facts::simStatus) != "absent",
        .simReady = facts.get(facts::simStatus) == "ready",
        .bluetooth = facts.get(facts::bluetooth),
        .wifi = facts.get(facts::wifi),
        .cellularData = facts.get(facts::cellularData),
        .airplaneMode = facts.get(facts::airplaneMode),
    };
}

bool DeviceInfo::hasAddress(std::string_view address) const {
    return std::ranges::any_of(addresses,
                               [plain = plainAddress(address)](const auto& own) { return plainAddress(own) == plain; });
}

std::string plainAddress(std::string_view spelt) {
    const std::string clean = withoutControlCharacters(spelt);  // direction marks come along when one is pasted
    const std::string_view address = trimmed(clean);
    std::string number = "+";
    for (const char letter : address)
        if (letter >= '0' && letter <= '9') number += letter;
    const bool isNumber = number.size() > 1 && address.find_first_not_of("0123456789+-(). ") == address.npos;
    return isNumber ? number : lowerAscii(address);
}

}  // namespace ether
