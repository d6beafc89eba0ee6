#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define ASSISTANT_FACTS(FACT) \
    FACT(voiceAssistant, "voice-assistant", bool, true, always, "The voice assistant is on") \
    FACT(wakePhrase, "wake-phrase", bool, false, always, "The device listens for the voice assistant's wake phrase") \
    FACT(meDevice, "me-device", std::string, "", always, "The name of the device that shares the user's location; empty: this one; none: no device; unreachable: nobody can say")
// clang-format on

FACT_TOPIC(assistantTopic, "Voice assistant", ASSISTANT_FACTS)
