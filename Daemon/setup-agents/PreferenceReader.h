#pragma once

#include "platform/log/Log.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/SFUtilities.h"

// Reads an agent's preferences into its fields, and logs each that changes as "<label>: old -> new".
struct PreferenceReader {
    const Log& log;
    int level = logLevel::notice;

    static std::optional<std::int64_t> number(std::string_view key) {
        return Prefs_GetInt64(sharingPreferencesDomain, key);
    }
    static bool isOn(std::string_view key, bool fallback) { return number(key).value_or(fallback) != 0; }

    template <class T>
    void store(T& field, T value, const char* label) const {
        if (field != value) logPrint(log, level, "%{public}s: %{public}@ -> %{public}@", label, field, value);
        field = std::move(value);
    }
    void read(bool& field, std::string_view key, bool fallback, const char* label) const {
        store(field, isOn(key, fallback), label);
    }
};
