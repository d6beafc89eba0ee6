#pragma once

#include "platform/values/Value.h"

// The domain in which the daemon keeps its own state.
inline constexpr std::string_view daemonDefaultsDomain = "com.velmar.conveyd";

// Readers of the feature switches, the domain "com.velmar.Vuvidir". For any queue of the program.

Value copySharingPrefValue(std::string_view key);  // the managed value first; null when there is none
// A boolean, or a text of which only "1" is true; anything else gives the default.
bool booleanValueForPreference(std::string_view key, bool fallback);
// A number, or a text that spells one; anything else gives the default.
std::int64_t longValueForPreference(std::string_view key, std::int64_t fallback);

// Each of these is read once in the life of the program.
bool disableZPLK();
bool enableDeviceImages();
