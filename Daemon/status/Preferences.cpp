#include "Daemon/status/Preferences.h"

#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"

namespace {

struct DisableZPLK {
    const bool isOn = booleanValueForPreference("DisableZPLK", false);
};

struct EnableDeviceImages {
    const bool isOn = booleanValueForPreference("EnableDeviceImages", false);
};

}  // namespace

Value copySharingPrefValue(std::string_view key) { return Defaults(sharingPreferencesDomain).value(key); }

bool booleanValueForPreference(std::string_view key, bool fallback) {
    return Defaults(sharingPreferencesDomain).boolean(key).value_or(fallback);
}

std::int64_t longValueForPreference(std::string_view key, std::int64_t fallback) {
    return Defaults(sharingPreferencesDomain).integer(key).value_or(fallback);
}

bool disableZPLK() { return Program::current().shared<DisableZPLK>()->isOn; }

bool enableDeviceImages() { return Program::current().shared<EnableDeviceImages>()->isOn; }
