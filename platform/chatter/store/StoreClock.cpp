#include "platform/chatter/store/StoreClock.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/queues/Device.h"
#include "platform/queues/Engine.h"
#include "platform/settings/SettingsFile.h"

namespace {

constexpr std::int64_t hour = 3'600'000'000'000;  // in nanoseconds
constexpr std::int64_t differenceMin = hour / 60, timeUntilBelieved = 24 * hour, longestSleep = 16 * hour;
constexpr std::size_t readingsMax = 32;

SettingsFile readingsFile(const Device& device) {
    return SettingsFile(device.runFolder() / "message-clock.plist", WhenDamaged::startAfresh);
}

}  // namespace

StoreClock::StoreClock(const Device& device, StoreFile& file) : device_(device), file_(file) {}

std::int64_t StoreClock::steadyTime() const { return device_.engine.now().time_since_epoch().count(); }

std::int64_t StoreClock::ahead() const { return nanoseconds(device_.engine.wallTime()) - steadyTime(); }

Result<void> StoreClock::load() {
    const Dictionary stored = TRY(readingsFile(device_).load());
    store_ = stored.get("store", "");
    for (const Value& each : stored.get("readings", Array()))
        readings_.push_back(recordFields::decode<Reading>(each.to<Dictionary>().value_or(Dictionary())));
    believeWhatHasHeld();
    isLoaded_ = true;
    return {};
}

// The growing time stands still while the computer sleeps, which looks like a clock that is set ahead. So a night
// counts as held, and a year does not.
bool StoreClock::believeWhatHasHeld() {
    const auto hasHeld = [now = steadyTime(), ahead = ahead()](const Reading& reading) {
        const std::int64_t asleep = std::clamp<std::int64_t>(ahead - reading.ahead, 0, longestSleep);
        return now - reading.since + asleep > timeUntilBelieved;
    };
    const auto latest = std::ranges::find_if(readings_.rbegin(), readings_.rend(), hasHeld);
    if (latest == readings_.rend() || latest.base() - 1 == readings_.begin()) return false;
    readings_.erase(readings_.begin(), latest.base() - 1);
    return true;
}

// Other programs count time by these, and so does this one after a restart: what a full disk refuses is tried again.
void StoreClock::keep() {
    Array readings;
    for (const Reading& reading : readings_) readings.push_back(recordFields::encode(reading));
    const Result<void> kept = readingsFile(device_).update([&](Dictionary& stored) {
        stored = {{"store", store_}, {"readings", readings}};
    });
    isKept_ = static_cast<bool>(kept);
}

Result<bool> StoreClock::follow() {
    if (!isLoaded_) TRY(load());
    const std::int64_t now = ahead();
    const auto isNow = [now](const Reading& reading) { return std::abs(reading.ahead - now) < differenceMin; };
    if (!readings_.empty() && isNow(readings_.back())) {
        if ((readings_.size() > 1 && believeWhatHasHeld()) || !isKept_) keep();
        return false;
    }

    const auto stores = TRY(file_.texts("SELECT id FROM store"));
    const std::int64_t nextRow = TRY(file_.integer("SELECT seq FROM sqlite_sequence WHERE name = 'message'")) + 1;
    // Another store's rows have other numbers: none of them can move, but any of these readings may have dated them.
    const bool isOtherStore = stores.empty() || std::exchange(store_, stores.front()) != stores.front();
    if (isOtherStore)
        for (Reading& reading : readings_) reading.firstRow = nextRow;

    const auto known = isOtherStore ? readings_.end() : std::ranges::find_if(readings_, isNow);
    if (known == readings_.end()) {
        readings_.push_back({now, steadyTime(), nextRow});
        if (readings_.size() > readingsMax) readings_.erase(readings_.begin());
        keep();
        return false;
    }
    const std::vector<Reading> before = readings_, wrong(known + 1, readings_.end());
    readings_.erase(known + 1, readings_.end());
    keep();  // first: nothing may move twice
    const Result<void> moved = file_.write([&]() -> Result<void> {
        for (std::size_t index = 0; index < wrong.size(); ++index)
            TRY(moveDates(wrong[index], index + 1 < wrong.size() ? wrong[index + 1].firstRow : nextRow,
                          now - wrong[index].ahead));
        return {};
    });
    if (!moved) {  // it is tried again
        readings_ = before;
        keep();
        return moved.error();
    }
    return !wrong.empty();
}

// A date from before that reading is another's, from when his clock was right.
Result<void> StoreClock::moveDates(const Reading& wrong, std::int64_t endRow, std::int64_t by) {
    const std::int64_t start = wrong.since + wrong.ahead;
    for (const char* date :
         {"dateSent", "dateDelivered", "dateRead", "datePlayed", "dateEffectPlayed", "expiryReferenceTime"})
        TRY(file_.run(
            formatText("UPDATE message SET %s = %s + ? WHERE rowID >= ? AND rowID < ? AND %s >= ?", date, date, date),
            {by, wrong.firstRow, endRow, start}));
    return file_.run(
        "UPDATE chatMessage SET date = (SELECT dateSent FROM message WHERE rowID = message) WHERE message >= ? AND "
        "message < ?",
        {wrong.firstRow, endRow});
}

std::vector<MessageTime> StoreClock::possibleNows() const {
    std::vector<MessageTime> nows{steadyTime() + ahead()};
    for (const Reading& reading : readings_) nows.push_back(steadyTime() + reading.ahead);
    return nows;
}

double StoreClock::secondsSince(MessageTime date) const {
    std::vector<MessageTime> nows = possibleNows();
    std::ranges::sort(nows);
    const auto next = std::ranges::lower_bound(nows, date);
    // The clock may have been corrected since a reading, by too little for a further one, and then have dated this.
    const bool isOfTheOneBefore = next == nows.end() || (next != nows.begin() && *next - date >= differenceMin &&
                                                         date - next[-1] < differenceMin);
    return static_cast<double>((isOfTheOneBefore ? next[-1] : *next) - date) / 1e9;
}

MessageTime StoreClock::latestNow() const { return isLoaded_ ? std::ranges::max(possibleNows()) : INT64_MAX; }

MessageTime StoreClock::earliestNow() const { return std::ranges::min(possibleNows()); }

std::int64_t StoreClock::firstRowInDoubt() const { return readings_.size() < 2 ? INT64_MAX : readings_[1].firstRow; }
