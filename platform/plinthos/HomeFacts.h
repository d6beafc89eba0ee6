#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define HOME_FACTS(FACT) \
    FACT(homeScreen, "home-screen", bool, true, always, "The device can show cards and notifications") \
    FACT(holdCards, "hold-cards", bool, false, always, "Cards and extensions are recorded, but their programs are not started") \
    FACT(screenSize, "screen-size", std::string, "", always, "Upright, in points, such as 320x568; empty: 400x820, on a tablet 800x1100") \
    FACT(orientation, "orientation", std::string, "portrait", always, "How the screen is held", "portrait upside-down landscape-right landscape-left") \
    FACT(appearance, "appearance", std::string, "light", always, "The colours of its pages", "light dark") \
    FACT(textSize, "text-size", std::int64_t, 100, always, "The size of text in percent, up to 200") \
    FACT(lessMotion, "less-motion", bool, false, always, "Nothing slides or spins") \
    FACT(homeButtonType, "home-button-type", std::int64_t, 0, always, "3: the device has no home button that cards could ask for") \
    FACT(quorlin, "quorlin", bool, false, always, "The passcode is set where Quorlin is, and not with the fingerprints") \
    FACT(assets, "assets", std::string, "present", always, "What a request for a product's pictures gets", "present fallback error silent") \
    FACT(appRestore, "app-restore", bool, true, always, "A removed system app can be installed again")
// clang-format on

FACT_TOPIC(homeTopic, "Home screen", HOME_FACTS)
