#pragma once

#include "platform/log/Log.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/SFUtilities.h"

// Stores the value, and logs "LABEL: no -> yes" if it is another one. Answers whether it was.
inline bool changeSwitch(const Log& log, int level, std::string_view label, bool& stored, bool value) {
    if (stored == value) return false;
    logPrint(log, level, "%{public}s: %{public}s -> %{public}s", label, stored ? "yes" : "no", value ? "yes" : "no");
    stored = value;
    return true;
}

inline bool switchPreference(std::string_view key, bool fallback) {
    return Prefs_GetInt64(sharingPreferencesDomain, key).value_or(fallback) != 0;
}
