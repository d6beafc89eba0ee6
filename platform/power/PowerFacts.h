#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define POWER_FACTS(FACT) \
    FACT(batteryLevel, "battery-level", std::int64_t, 100, always, "How full the battery is, in percent") \
    FACT(externalPower, "external-power", bool, true, always, "The device is plugged in")
// clang-format on

FACT_TOPIC(powerTopic, "Power", POWER_FACTS)
