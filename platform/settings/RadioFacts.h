#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define RADIO_FACTS(FACT) \
    FACT(wifi, "wifi", bool, true, always, "Wi-Fi is on") \
    FACT(wifiCapabilities, "wifi-capabilities", Array, {}, always, "What the Wi-Fi device can do, as numbers: 58 is ranging") \
    FACT(supportsTethering, "supports-tethering", bool, true, always, "The Wi-Fi device can be a hotspot: a phone's or a tablet's") \
    FACT(bluetooth, "bluetooth", bool, true, always, "Bluetooth is on") \
    FACT(zplkState, "zplk-state", Dictionary, {}, untilRestart, "The peer-to-peer link: ZPLK_INFO, and its peers under ZPLK_PEERS") \
    FACT(carSession, "car-session", std::string, "none", untilRestart, "In-car projection", "none wired wireless") \
    FACT(airplaneMode, "airplane-mode", bool, false, always, "Airplane mode is on") \
    FACT(cellularData, "cellular-data", bool, false, always, "Cellular data is on") \
    FACT(cellularStatus, "cellular-status", Dictionary, {}, always, "Indicator, IndicatorOverride, RadioTechnology, LTEShownAs4G, SignalStrength") \
    FACT(roaming, "roaming", bool, false, always, "The cellular network is a foreign one") \
    FACT(phoneNumber, "phone-number", std::string, "", always, "The SIM's number in the telephone network") \
    FACT(phoneNumberDate, "phone-number-date", std::int64_t, 0, always, "When that was set, in milliseconds since 1970") \
    FACT(simStatus, "sim", std::string, "absent", always, "The SIM card", "absent locked ready")
// clang-format on

FACT_TOPIC(radioTopic, "Radios", RADIO_FACTS)

namespace facts {
inline constexpr const char* phoneNumberChangedName = "com.velmar.device.phoneNumberChanged";
}
