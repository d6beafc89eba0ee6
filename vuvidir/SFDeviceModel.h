#pragma once

#include <cstdint>
#include <string_view>

// What this device is, in the numbers that peers advertise too.

enum SFDeviceClassCode : std::uint32_t {
    SFDeviceClassUnknown = 0,
    SFDeviceClassPhone = 1,
    SFDeviceClassMediaPlayer = 2,
    SFDeviceClassTablet = 3,
    SFDeviceClassSpeaker = 4,
    SFDeviceClassComputer = 5,
    SFDeviceClassTVBox = 6,
    SFDeviceClassWatch = 7,
};
SFDeviceClassCode SFDeviceClassCodeForName(std::string_view deviceClass);
SFDeviceClassCode SFDeviceClassCodeGet();  // by the fact `class`

// The fact `model-family`: 1 and 2 are phones with pictures of their own, 3 is the tablet with a stylus.
std::uint32_t SFDeviceModelCodeGet();

bool SFStoreDemoMode();  // it stands in a shop
bool SFLostMode();
