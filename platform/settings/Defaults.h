#pragma once

#include "platform/queues/Device.h"
#include "platform/settings/SettingsFile.h"

// The domain of the feature switches, and the notify name that tells programs to read them again. `device` posts it
// after a change; a program's own writes do not.
inline constexpr std::string_view sharingPreferencesDomain = "com.velmar.Vuvidir";
inline constexpr std::string_view prefsChangedName = "com.velmar.Vuvidir.prefsChanged";

// One domain of a device's user defaults and preferences. Where its managed copy has a value, that one is read.
// Cheap to make, and for any thread. Values are those of property lists; one of the wrong type reads as absent.
class Defaults {
public:
    explicit Defaults(std::string_view domain, const Device& device = Device::current());

    Value value(std::string_view key) const;
    Dictionary all() const;
    std::optional<bool> boolean(std::string_view key) const;  // a boolean, or a text: "1" is true, any other false
    std::optional<std::int64_t> integer(std::string_view key) const;  // a number, or a text that spells one
    std::optional<double> real(std::string_view key) const;           // likewise
    std::optional<std::string> text(std::string_view key) const;
    std::optional<Bytes> bytes(std::string_view key) const;
    bool isManaged(std::string_view key) const;

    Result<void> set(std::string_view key, Value value) const { return stored.set(key, std::move(value)); }
    Result<void> remove(std::string_view key) const { return set(key, {}); }
    // Reads a list of texts, changes and writes it, with no other writer in between. What cannot be read stays.
    Result<void> updateTexts(std::string_view key, const std::function<void(std::vector<std::string>&)>& change) const;

    const SettingsFile stored, managed;
};
