#include "vuvidir/SFAutoUnlockDevice.h"

#include "platform/values/Text.h"

SFAutoUnlockDeviceType SFAutoUnlockDeviceTypeForModel(std::string_view modelIdentifier) {
    using enum SFAutoUnlockDeviceType;
    const std::string model = lowerAscii(modelIdentifier);
    for (const auto& [word, type] : {std::pair{"watch", watch}, {"pellix", phone}, {"tabrin", tablet}})
        if (model.find(word) != std::string::npos) return type;
    return computer;
}

std::string SFAutoUnlockDevice::description() const {
    return "<SFAutoUnlockDevice: " + name + ", " + modelIdentifier + ", " + uniqueID +
           ", enabled: " + (unlockEnabled ? "YES" : "NO") + ">";
}
