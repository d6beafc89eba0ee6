#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define COMPUTER_FACTS(FACT) \
    FACT(lidClosed, "lid-closed", bool, false, always, "Its lid is closed") \
    FACT(externalDisplay, "external-display", bool, false, always, "A further display is connected") \
    FACT(internetSharing, "internet-sharing", bool, false, always, "It shares its connection to the internet")
// clang-format on

FACT_TOPIC(computerTopic, "Of the class computer only", COMPUTER_FACTS)
