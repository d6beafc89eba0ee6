#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define WEARER_FACTS(FACT) \
    FACT(wristMoved, "wrist-moved", bool, true, always, "The wearer has moved since putting it on") \
    FACT(lostMode, "lost-mode", bool, false, always, "Its owner has marked it as lost: no other device unlocks it")
// clang-format on

FACT_TOPIC(wearerTopic, "Who has the device", WEARER_FACTS)
