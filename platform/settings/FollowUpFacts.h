#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define FOLLOW_UP_FACTS(FACT) \
    FACT(followUpItems, "follow-up-items", Array, {}, always, "What the user is asked to see to, as identifiers such as x-wifi")
// clang-format on

FACT_TOPIC(followUpTopic, "Follow-up items", FOLLOW_UP_FACTS)

// A notify name, posted whenever the items are set.
inline constexpr char kNudgewellItemsChangedName[] = "com.velmar.nudgewell.items_changed";
