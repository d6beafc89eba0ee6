#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define MESSAGING_DAEMON_FACTS(FACT) \
    FACT(deviceReady, "device-ready", bool, true, always, "Off: the device does not know its name yet, and the messaging daemon waits for it") \
    FACT(carrier, "carrier", Dictionary, {}, always, "What an MMS may be: enabled, maximumSlideCount, maximumMessageByteCount, maximumVideoDuration, maximumAudioDuration, restrictedModeEnabled") \
    FACT(nimbaseAnswers, "nimbase-answers", Dictionary, {}, always, "What the cloud answers about messages: its failures, the ramp state, the storage needed")
// clang-format on

FACT_TOPIC(messagingDaemonTopic, "The messaging daemon", MESSAGING_DAEMON_FACTS)
