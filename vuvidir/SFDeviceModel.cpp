/*
 * Reads this device's class, model family and two mode flags from the platform's device facts,
 * anew on each call, and maps class names to numbers.
 */
#include "vuvidir/SFDeviceModel.h"

#include "platform/sensors/WearerFacts.h"
#include "platform/settings/DeviceFacts.h"

SFDeviceClassCode SFDeviceClassCodeForName(std::string_view deviceClass) {
    constexpr std::pair<std::string_view, SFDeviceClassCode> codes[] = {
        {"phone", SFDeviceClassPhone},       {"tablet", SFDeviceClassTablet}, {"audio-accessory", SFDeviceClassSpeaker},
        {"computer", SFDeviceClassComputer}, {"tv-box", SFDeviceClassTVBox},  {"watch", SFDeviceClassWatch},
    };
    for (const auto& [name, code] : codes)
        if (name == deviceClass) return code;
    // The match is exact, so "Phone" ends here too. SFDeviceClassMediaPlayer has no name in the
    // table and is never returned.
    return SFDeviceClassUnknown;
}

SFDeviceClassCode SFDeviceClassCodeGet() { return SFDeviceClassCodeForName(Facts().get(facts::deviceClass)); }

// A fact that does not convert to a number gives 0.
std::uint32_t SFDeviceModelCodeGet() { return Facts().value(facts::modelFamily).to<std::uint32_t>().value_or(0); }

bool SFStoreDemoMode() { return Facts().get(facts::demoMode); }

bool SFLostMode() { return Facts().get(facts::lostMode); }
