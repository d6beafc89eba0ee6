#include "Daemon/auto-unlock/AttemptTestMode.h"

#include <unistd.h>

#include "Daemon/status/Preferences.h"

namespace {

Value testValueOfUser(std::string_view key) { return SDAutoUnlockTestModeDictionaryForUID(::getuid()).at(key); }

bool testSwitch(std::string_view key) {
    if (booleanValueForPreference(key, false)) return true;
    const Value value = testValueOfUser(key);
    return value.to<double>().value_or(0) != 0 || value == Value("1");
}

template <class T>
std::optional<T> testSetting(std::string_view key) {
    const std::optional<T> value = copySharingPrefValue(key).to<T>();
    return value ? value : testValueOfUser(key).to<T>();
}

}  // namespace

Dictionary SDAutoUnlockTestModeDictionaryForUID(unsigned userID) {
    const auto users = copySharingPrefValue(SFAutoUnlockManagerAutoUnlockTestModeDictionary).to<Dictionary>();
    return users.value_or(Dictionary()).get(std::to_string(userID), Dictionary());
}

bool SDAutoUnlockTestModeEnabled() { return testSwitch(SFAutoUnlockManagerAutoUnlockTestModeDefault); }

bool SDAutoUnlockAuthorizationTestModeEnabled() {
    return booleanValueForPreference(SFAutoUnlockManagerAutoUnlockAuthorizationTestModeDefault, false);
}

bool SDAutoUnlockTestModeShouldFail() { return testSwitch(SFAutoUnlockManagerAutoUnlockTestModeShouldFail); }

std::optional<double> SDAutoUnlockTestModeDuration() {
    return testSetting<double>(SFAutoUnlockManagerAutoUnlockTestModeDuration);
}

std::optional<std::string> SDAutoUnlockTestModeFailureString() {
    return testSetting<std::string>(SFAutoUnlockManagerAutoUnlockTestModeFailureString);
}

std::optional<std::string> SDAutoUnlockTestModePasscode() {
    return testSetting<std::string>(SFAutoUnlockManagerAutoUnlockTestModePassword);
}
