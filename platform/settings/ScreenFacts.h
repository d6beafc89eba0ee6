#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define SCREEN_FACTS(FACT) \
    FACT(uiLocked, "ui-locked", bool, false, always, "The lock screen is up") \
    FACT(screenOn, "screen", bool, true, always, "The screen is on") \
    FACT(coverClosed, "cover-closed", bool, false, untilRestart, "The tablet's cover lies on its screen") \
    FACT(asleep, "asleep", bool, false, untilRestart, "The system has announced that it sleeps") \
    FACT(displayLayout, "display-layout", Array, {}, untilRestart, "What the system shows, by element or bundle identifier") \
    FACT(quickPanel, "quick-panel", bool, false, untilRestart, "The quick-settings panel is on screen")
// clang-format on

FACT_TOPIC(screenTopic, "Screen", SCREEN_FACTS)
