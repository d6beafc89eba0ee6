/*
 * Works out message settings from device facts and stored preferences, anew at each call.
 */
#include "platform/chatterbase/MessageSettings.h"

#include "platform/settings/RadioFacts.h"

bool IMSMSEnabled() {
    const Facts device = Facts().snapshot();
    return device.get(facts::simStatus) == "ready" && !device.get(facts::phoneNumber).empty();
}

bool IMSMSFallbackEnabled() {
    const Defaults quillet(quilletPreferencesDomain);
    // A stored boolean wins, then a number other than 0. With neither, the empty optional differs
    // from 0, so fallback is on.
    return quillet.boolean(smsFallbackEnabledKey).value_or(quillet.integer(smsFallbackEnabledKey) != 0);
}

std::int64_t messageWatchdogDuration() {
    constexpr std::int64_t usual = 900;
    const std::int64_t chosen = Defaults(quilletPreferencesDomain).integer("MessageWatchdogDuration").value_or(0);
    return chosen != 0 ? chosen : usual;
}
