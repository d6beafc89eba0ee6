#include "Daemon/auto-unlock/SuggestionRecords.h"

#include <algorithm>

#include "Daemon/status/Preferences.h"
#include "platform/settings/Defaults.h"
#include "platform/values/StoredDate.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::string_view peerRetriesKey = "AutoUnlockPeerRetries", retryDateKey = "AutoUnlockRetryDate",
                           retryMultiplierKey = "AutoUnlockRetryMultiplier";
constexpr std::string_view suggestedPeersKey = "AutoUnlockSuggestedPeers";
constexpr std::string_view setupRetryVersionKey = "AutoUnlockSetupRetryVersion";

constexpr std::int64_t hourSeconds = 3600, daySeconds = 24 * hourSeconds, weekSeconds = 7 * daySeconds;
constexpr std::int32_t lastHourlyMultiplier = 128, lastMultiplier = 2048;

Value recorded(std::string_view key) { return Defaults(daemonDefaultsDomain).value(key); }

void logIfFailed(std::string_view key, const Result<void>& saved) {
    if (!saved) auto_unlock_log.error("Failed to save %{public}@: %@", key, saved.error());
}

Dictionary peerRetries() { return recorded(peerRetriesKey).to<Dictionary>().value_or(Dictionary()); }

std::int64_t multiplierIn(const Dictionary& retry) { return retry.get(retryMultiplierKey, std::int32_t{1}); }

}  // namespace

bool canSuggestForDeviceID(const std::string& deviceID) {
    const Dictionary retry = peerRetries().get(deviceID, Dictionary());
    if (multiplierIn(retry) > lastMultiplier) {
        auto_unlock_log.notice("Reached limit of suggestions (device %@, multiplier: %ld)", deviceID,
                               multiplierIn(retry));
        return false;
    }
    const Date* date = retry.find<Date>(retryDateKey);
    if (!date || hasCome(*date, Device::current().engine.wallTime(), weekSeconds)) return true;
    auto_unlock_log.notice("Suggestions still backing off (device %@, retry date %@)", deviceID, *date);
    return false;
}

void updateDefaultsForDeviceID(const std::string& deviceID) {
    const std::int64_t multiplier = multiplierIn(peerRetries().get(deviceID, Dictionary()));
    const std::int64_t seconds =
        multiplier > lastHourlyMultiplier ? weekSeconds : std::max(multiplier * hourSeconds, daySeconds);
    const Date date = Device::current().engine.wallTime().plusSeconds(static_cast<double>(seconds));
    auto_unlock_log.notice("Next suggestion (device: %@, multiplier: %ld, seconds: %ld, retry date %@)", deviceID,
                           2 * multiplier, seconds, date);
    logIfFailed(peerRetriesKey, Defaults(daemonDefaultsDomain).stored.update([&](Dictionary& values) {
        Dictionary retries = values.get(peerRetriesKey, Dictionary());
        retries[deviceID] = Dictionary{{retryDateKey, date}, {retryMultiplierKey, 2 * multiplier}};
        values[peerRetriesKey] = retries;
    }));
}

bool featureSuggestedForDeviceID(const std::string& deviceID) {
    return std::ranges::count(textsIn(recorded(suggestedPeersKey)), deviceID) > 0;
}

void setFeatureSuggestedForDeviceID(const std::string& deviceID) {
    auto_unlock_log.notice("Setting feature suggested for device: %@", deviceID);
    if (deviceID.empty() || featureSuggestedForDeviceID(deviceID)) return;
    const auto add = [&](std::vector<std::string>& suggestedPeers) { suggestedPeers.push_back(deviceID); };
    logIfFailed(suggestedPeersKey, Defaults(daemonDefaultsDomain).updateTexts(suggestedPeersKey, add));
}

bool retriedSetup() {
    const std::int64_t version = recorded(setupRetryVersionKey).to<std::int64_t>().value_or(0);
    auto_unlock_log.notice("Retry version: %ld", version);
    return version > 0;
}

void setRetriedSetup() {
    logIfFailed(setupRetryVersionKey, Defaults(daemonDefaultsDomain).set(setupRetryVersionKey, 1));
}
