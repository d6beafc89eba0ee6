#include "Daemon/auto-unlock-keys/WatchBookkeeping.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "Daemon/status/Preferences.h"
#include "platform/values/StoredDate.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::string_view lastSeenWatchDateKey = "AutoUnlockLastSeenWatchDate";
constexpr double recentSeconds = 28 * Date::secondsPerDay;

constexpr std::string_view cloudPairRetriesKey = "AutoUnlockCloudPairRetries";
constexpr std::string_view shortRetryKey = "CloudPairShortRetryDate", generalRetryKey = "CloudPairGeneralRetryDate";
constexpr double shortRetrySeconds = 900, generalRetrySeconds = Date::secondsPerDay;

void remember(const Defaults& defaults, std::string_view key, Value value) {
    if (const auto stored = defaults.set(key, std::move(value)); !stored)
        auto_unlock_log.error("Failed to store %{public}@: %@", key, stored.error());
}

}  // namespace

WatchBookkeeping::WatchBookkeeping(const Device& device)
    : engine_(device.engine), defaults_(daemonDefaultsDomain, device) {}

std::optional<Date> WatchBookkeeping::lastSeenWatchDate() {
    const std::lock_guard lock(mutex_);
    if (lastSeenWatchDate_) return lastSeenWatchDate_;
    lastSeenWatchDate_ = defaults_.value(lastSeenWatchDateKey).to<Date>();
    if (lastSeenWatchDate_) auto_unlock_log.notice("Loaded lastSeenWatchDate %{public}@", lastSeenWatchDate_);
    return lastSeenWatchDate_;
}

void WatchBookkeeping::setLastSeenWatchDate(std::optional<Date> date) {
    const std::lock_guard lock(mutex_);
    lastSeenWatchDate_ = date;
    remember(defaults_, lastSeenWatchDateKey, date ? Value(*date) : Value());
}

bool WatchBookkeeping::read(Flag& flag) {
    const std::lock_guard lock(mutex_);
    if (!flag.value) {
        flag.value = defaults_.boolean(flag.key).value_or(false);
        auto_unlock_log.notice("Loaded %{public}@ %{public}@", flag.name, flagText(*flag.value));
    }
    return *flag.value;
}

void WatchBookkeeping::write(Flag& flag, bool value) {
    const std::lock_guard lock(mutex_);
    flag.value = value;
    remember(defaults_, flag.key, value);
}

bool WatchBookkeeping::watchSeenRecently() {
    const Date now = engine_.wallTime();
    const std::optional<Date> seen = lastSeenWatchDate();
    return seen && !liesAhead(*seen, now) && now < seen->plusSeconds(recentSeconds);
}

void WatchBookkeeping::resetCuffinExisted() {
    auto_unlock_log.notice("Resetting cuffin existed state");
    setLastSeenWatchDate(std::nullopt);
    setWatchExistedInUnlockList(false);
    setWatchCurrentlyInList(false);
}

void WatchBookkeeping::noteListWithWatch() {
    if (!lastSeenWatchDate()) {
        auto_unlock_log.notice("Updating last seen date");
        setLastSeenWatchDate(engine_.wallTime());
    }
    if (!watchCurrentlyInList()) {
        auto_unlock_log.notice("Watch added to list -- updating watchCurrentlyInList and lastSeenWatchDate");
        setWatchCurrentlyInList(true);
        setLastSeenWatchDate(engine_.wallTime());
    }
    if (!cuffinExistedInUnlockList()) {
        auto_unlock_log.notice("Updating existed in list");
        setWatchExistedInUnlockList(true);
    }
}

void WatchBookkeeping::noteEmptyList(bool activityServiceHasWatch) {
    if (!lastSeenWatchDate()) {
        if (!activityServiceHasWatch) return;
        auto_unlock_log.notice("Activity service has a Watch updating last seen date");
    } else {
        if (!watchCurrentlyInList()) return;
        auto_unlock_log.notice("Last watch removed from list -- updating watchCurrentlyInList and lastSeenWatchDate");
        setWatchCurrentlyInList(false);
    }
    setLastSeenWatchDate(engine_.wallTime());
}

CloudPairRetries::CloudPairRetries(const Device& device)
    : engine_(device.engine), defaults_(daemonDefaultsDomain, device) {}

Dictionary CloudPairRetries::loadCloudPairRetries() const {
    return defaults_.value(cloudPairRetriesKey).to<Dictionary>().value_or(Dictionary());
}

void CloudPairRetries::updateRetryDatesForDeviceIDs(const std::vector<std::string>& deviceIDs) {
    const Date now = engine_.wallTime();
    const std::lock_guard lock(mutex_);
    for (const std::string& deviceID : deviceIDs)
        cloudPairRetryRecords_[deviceID] = Dictionary{{shortRetryKey, now.plusSeconds(shortRetrySeconds)},
                                                      {generalRetryKey, now.plusSeconds(generalRetrySeconds)}};
    remember(defaults_, cloudPairRetriesKey, cloudPairRetryRecords_);
    auto_unlock_log.notice("Updated cloud pairing retry dates %@", cloudPairRetryRecords_);
}

bool CloudPairRetries::canRetryCloudPairingForDeviceID(const std::string& deviceID, bool useShortDate) const {
    const std::lock_guard lock(mutex_);
    const Dictionary record = cloudPairRetryRecords_.get(deviceID, Dictionary());
    const auto shortDate = record.at(shortRetryKey).to<Date>(), generalDate = record.at(generalRetryKey).to<Date>();
    const std::optional<Date> next = useShortDate ? shortDate : generalDate;
    if (!next || hasCome(*next, engine_.wallTime(), useShortDate ? shortRetrySeconds : generalRetrySeconds))
        return true;
    auto_unlock_log.info(
        "Still backing off cloud pair retry (device ID: %@, use short: %{public}@, short date: %{public}@, general "
        "date: %{public}@)",
        deviceID, flagText(useShortDate), shortDate, generalDate);
    return false;
}
