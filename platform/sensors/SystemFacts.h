#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define SYSTEM_FACTS(FACT) \
    FACT(wifiNetwork, "wifi-network", std::string, "", always, "The name of the Wi-Fi network that the device is on; empty: none") \
    FACT(activeCalls, "active-calls", std::int64_t, 0, untilRestart, "How many calls are going on") \
    FACT(activityLevel, "activity-level", std::int64_t, 0, untilRestart, "How busy its user is with it, 3 (idle) to 14; 0: 7 with the screen on, else 3") \
    FACT(cloudDataAvailable, "cloud-data-available", bool, true, always, "The device can read the account's protected data") \
    FACT(accountTwoFactor, "account-two-factor", bool, true, always, "The account asks for a second factor")
// clang-format on

FACT_TOPIC(systemTopic, "Network, calls and cloud", SYSTEM_FACTS)
