#pragma once

#include "platform/sensors/SystemFacts.h"

// clang-format off
#define WIFI_FACTS(FACT) \
    FACT(hotspotIdleSeconds, "hotspot-idle-seconds", std::int64_t, 90, always, "How long the hotspot stays up while nobody has joined") \
    FACT(hotspotFails, "hotspot-fails", bool, false, always, "The hotspot never comes up")
// clang-format on

FACT_TOPIC(wifiTopic, "Wi-Fi networks and the hotspot", WIFI_FACTS)
