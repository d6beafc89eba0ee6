#include "platform/chatter/store/StoreClock.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/queues/Device.h"
#include "platform/queues/Engine.h"
#include "platform/queues/TimeAsleep.h"
#include "platform/settings/SettingsFile.h"

namespace {

constexpr std::int64_t minute = 60'000'000'000, hour = 60 * minute;  // in nanoseconds
constexpr std::int64_t correctionMax = 10 * minute, timeUntilBelieved = 24 * hour, countedOffMax = 16 * hour;
constexpr std::size_t readingsMax = 32;

SettingsFile fileOfStart(const Device& device) {
    return SettingsFile(device.runFolder() / "message-clock.plist", WhenDamaged::startAfresh);
}

SettingsFile lastingFile(const Device& device) {
    return SettingsFile(StoreFile::pathOn(device).replace_filename("clock.plist"), WhenDamaged::startAfresh);
}

bool isNear(std::int64_t a, std::int64_t b, std::int64_t tolerance = minute) { return std::abs(a - b) < tolerance; }

}  // namespace

StoreClock::StoreClock(const Device& device, StoreFile& file) : device_(device), file_(file) {}

StoreClock::Reading StoreClock::current() const {
    const std::int64_t asleep = timeAsleep().count();
    const std::int64_t time = device_.engine.now().time_since_epoch().count() + asleep;
    return {.ahead = nanoseconds(device_.engine.wallTime()) - time, .asleep = asleep, .since = time};
}

Result<void> StoreClock::load() {
    Dictionary stored = TRY(fileOfStart(device_).load());
    const bool hasStarted = stored.empty();
    if (hasStarted) stored = TRY(lastingFile(device_).load());
    store_ = stored.get("store", "");
    keptAt_ = stored.get("time", std::int64_t{0});
    for (const Value& each : stored.get("readings", Array()))
        readings_.push_back(recordFields::decode<Reading>(each.to<Dictionary>().value_or(Dictionary())));
    if (hasStarted && !readings_.empty()) continueAfterStart(keptAt_);
    believeWhatHasHeld();
    isLoaded_ = true;
    return {};
}

// The readings go on as if no time had passed. Only for how long they have held does it count, and no more than a night
// of it, since the clock may have been set meanwhile.
void StoreClock::continueAfterStart(std::int64_t lastSeen) {
    const Reading now = current();
    const std::int64_t passed = now.since - lastSeen;
    const std::int64_t off = std::clamp<std::int64_t>(now.ahead - readings_.back().ahead + passed, 0, countedOffMax);
    for (Reading& reading : readings_)
        reading = {.ahead = reading.ahead - passed,
                   .since = reading.since + passed - off,
                   .firstRow = reading.firstRow,
                   .isFromEarlierStart = true};
}

bool StoreClock::believeWhatHasHeld() {
    const auto hasHeld = [now = current().since](const Reading& reading) {
        return now - reading.since > timeUntilBelieved;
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
    keptAt_ = current().since;
    const auto replace = [&](Dictionary& stored) {
        stored = {{"store", store_}, {"time", keptAt_}, {"readings", readings}};
    };
    const Result<void> lasting = lastingFile(device_).update(replace), ofStart = fileOfStart(device_).update(replace);
    isKept_ = lasting && ofStart;
}

// Of the readings since the device started.
StoreClock::Readings::iterator StoreClock::firstWrong(const Reading& now) {
    const auto start = std::ranges::find(readings_, false, &Reading::isFromEarlierStart);
    if (start == readings_.end() || isNear(readings_.back().ahead, now.ahead)) return readings_.end();

    const std::int64_t change = std::abs(now.ahead - readings_.back().ahead);
    const std::int64_t tolerance = std::clamp(change / 4, minute, correctionMax);
    for (auto wrong = readings_.end(); wrong != start; --wrong)
        if (isNear(wrong[-1].ahead, now.ahead, tolerance)) return wrong;

    // Less than ever before the start is surely wrong.
    std::int64_t least = INT64_MAX;
    for (auto earlier = readings_.begin(); earlier != start; ++earlier) least = std::min(least, earlier->ahead);
    auto wrong = readings_.end();
    while (now.ahead >= least && wrong != start && wrong[-1].ahead < least) --wrong;
    return wrong;
}

Result<bool> StoreClock::follow() {
    if (!isLoaded_) TRY(load());
    Reading now = current();
    const auto isNow = [&now](const Reading& reading) {
        return !reading.isFromEarlierStart && isNear(reading.ahead, now.ahead) && isNear(reading.asleep, now.asleep);
    };
    if (!readings_.empty() && isNow(readings_.back())) {
        if ((readings_.size() > 1 && believeWhatHasHeld()) || !isKept_ || now.since - keptAt_ > hour) keep();
        return false;
    }

    const auto stores = TRY(file_.texts("SELECT id FROM store"));
    const std::int64_t nextRow = TRY(file_.integer("SELECT seq FROM sqlite_sequence WHERE name = 'message'")) + 1;
    // Another store's rows have other numbers: none of them can move, but any of these readings may have dated them.
    const bool isOtherStore = stores.empty() || std::exchange(store_, stores.front()) != stores.front();
    if (isOtherStore)
        for (Reading& reading : readings_) reading.firstRow = nextRow;
    now.firstRow = nextRow;

    const Readings before = readings_;
    const Readings wrong(isOtherStore ? readings_.end() : firstWrong(now), readings_.end());
    readings_.resize(readings_.size() - wrong.size());
    if (readings_.empty() || !isNow(readings_.back())) {
        if (!wrong.empty()) {  // whose rows are from now on dated by this one
            now.since = wrong.front().since;
            now.firstRow = wrong.front().firstRow;
        }
        readings_.push_back(now);
    }
    if (readings_.size() > readingsMax) {  // one that differs from the one before only by a sleep matters the least
        const auto isNearTheNext = [](const Reading& a, const Reading& b) { return isNear(a.ahead, b.ahead); };
        const auto slept = std::ranges::adjacent_find(readings_, isNearTheNext);
        readings_.erase((slept == readings_.end() ? readings_.begin() : slept) + 1);
    }
    keep();  // first: nothing may move twice
    const Result<void> moved = wrong.empty() ? Result<void>() : file_.write([&]() -> Result<void> {
        for (std::size_t index = 0; index < wrong.size(); ++index)
            TRY(moveDates(wrong[index], index + 1 < wrong.size() ? wrong[index + 1].firstRow : nextRow,
                          now.ahead - wrong[index].ahead));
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

// A reading from before the device started counts only where the clock shows less.
std::vector<MessageTime> StoreClock::possibleNows(Asleep asleep) const {
    const Reading now = current();
    std::vector<MessageTime> nows{now.since + now.ahead};
    for (const Reading& reading : readings_)
        if (!reading.isFromEarlierStart || reading.ahead > now.ahead) {
            const bool passesOver = asleep == Asleep::isPassedOver && !reading.isFromEarlierStart;
            nows.push_back(now.since + reading.ahead - (passesOver ? now.asleep - reading.asleep : 0));
        }
    return nows;
}

double StoreClock::secondsSince(MessageTime date, Asleep asleep) const {
    std::vector<MessageTime> nows = possibleNows(asleep);
    std::ranges::sort(nows);
    const auto next = std::ranges::lower_bound(nows, date);
    // The clock may have been corrected since a reading, by too little for a further one, and then have dated this.
    const bool isOfTheOneBefore =
        next == nows.end() || (next != nows.begin() && *next - date >= minute && date - next[-1] < minute);
    return static_cast<double>((isOfTheOneBefore ? next[-1] : *next) - date) / 1e9;
}

MessageTime StoreClock::latestNow() const {
    return isLoaded_ ? std::ranges::max(possibleNows(Asleep::counts)) : INT64_MAX;
}

MessageTime StoreClock::earliestNow() const {
    const Reading now = current();
    std::int64_t ahead = now.ahead;
    for (const Reading& reading : readings_) ahead = std::min(ahead, reading.ahead);
    return now.since + ahead;
}

std::int64_t StoreClock::firstRowInDoubt() const {
    const auto differs = [this](const Reading& reading) { return !isNear(reading.ahead, readings_.front().ahead); };
    const auto first = std::ranges::find_if(readings_, differs);
    return first == readings_.end() ? INT64_MAX : first->firstRow;
}
