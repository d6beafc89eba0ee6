#include "vuvidir/SFDeviceModel.h"

#include "platform/plinthos/HomeFacts.h"
#include "platform/settings/DeviceFacts.h"

SFDeviceClassCode SFDeviceClassCodeGet() {
    constexpr std::pair<std::string_view, SFDeviceClassCode> codes[] = {
        {"phone", SFDeviceClassPhone},       {"tablet", SFDeviceClassTablet}, {"audio-accessory", SFDeviceClassSpeaker},
        {"computer", SFDeviceClassComputer}, {"tv-box", SFDeviceClassTVBox},  {"watch", SFDeviceClassWatch},
    };
    const std::string deviceClass = Facts().get(facts::deviceClass);
    for (const auto& [name, code] : codes)
        if (name == deviceClass) return code;
    return SFDeviceClassUnknown;
}

std::uint32_t SFDeviceModelCodeGet() { return Facts().value(facts::modelFamily).to<std::uint32_t>().value_or(0); }
