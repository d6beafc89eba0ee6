#pragma once

#include "platform/settings/Facts.h"

namespace facts {
inline Array oneEmptyHome() { return Array(1, Dictionary{{"name", "My Home"}}); }
}  // namespace facts

// clang-format off
#define SETUP_FACTS(FACT) \
    FACT(homes, "homes", Array, oneEmptyHome(), always, "The user's homes: name, owner (empty: the user) and rooms, each with name and speakers") \
    FACT(homeCloud, "home-cloud", bool, true, always, "The account keeps the homes in its cloud") \
    FACT(locationServices, "location-services", bool, true, always, "Programs may learn where the device is") \
    FACT(musicOffer, "music-offer", bool, false, always, "A new speaker comes with the offer of a music subscription")
// clang-format on

FACT_TOPIC(setupTopic, "Homes and new devices", SETUP_FACTS)
