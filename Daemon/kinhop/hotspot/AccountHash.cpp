#include "Daemon/kinhop/hotspot/AccountHash.h"

#include <ctime>

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/crypto/KeyedDigest.h"

using kinhop::yesOrNo;

namespace {

constexpr std::int64_t secondsInDay = 86400, secondsPastCrossover = 30;

std::string formattedDate(Date date) {
    const auto seconds = static_cast<std::time_t>(date.since1970);
    std::tm local{};
    char text[64] = "";
    if (localtime_r(&seconds, &local)) std::strftime(text, sizeof text, "%F %T %Z", &local);
    return formatText("GMT Date = %@, Local Time Zone Date = %@", date, text);
}

}  // namespace

AccountHash::AccountHash(std::shared_ptr<Queue> queue, Owner owner)
    : queue_(std::move(queue)),
      owner_(std::move(owner)),
      nextCrossoverPersistentTimer_(
          queue_,
          [this] {
              tethering_log.notice("Persistent timer fired = %{public}@", queue_->engine.wallTime());
              updateIDHash();
          },
          [this] { updateIDHash(); }) {}

double AccountHash::secondsSinceReferenceDate() const {
    return queue_->engine.wallTime().since1970 - Date::referenceSince1970;
}

bool AccountHash::updateTimeString() {
    const auto now = static_cast<std::int32_t>(static_cast<std::int64_t>(secondsSinceReferenceDate()));
    const std::string day = std::to_string((static_cast<std::uint64_t>(now) - nextDayTimeOffset_) / secondsInDay);
    if (std::exchange(timeString_, day) == day) {
        tethering_log.notice("Not updating time (old = %@, new = %@)", day, day);
        return false;
    }
    tethering_log.notice("Updated time string = %@", day);
    return true;
}

void AccountHash::generateNextDayTimeOffset(const std::string& altQSID) {
    const Bytes digest = SDHashFromString(altQSID);
    nextDayTimeOffset_ = readLittleEndian(ByteView(digest).first(8)) % secondsInDay;
    tethering_log.notice("Generated Next Day Time Offset = %lld", nextDayTimeOffset_);
    if (const std::int64_t chosen = longValueForPreference("TetheringIDRollOffset", 0)) {
        nextDayTimeOffset_ = static_cast<std::uint64_t>(chosen);
        tethering_log.notice("Next Day Time Offset Overriden = %lld", chosen);
    }
}

void AccountHash::updateIDHash() {
    queue_->assertCurrent();
    const auto monitor = SDStatusMonitor::sharedMonitor();
    const std::uint32_t before = IDHash_;
    const bool timeChanged = updateTimeString();
    if (monitor->altQSIDNeedsFixing()) {
        tethering_log.notice("Identifier needs fixing");
        if (timeChanged) monitor->fixAltQSIDIfNeeded();
    }

    const std::optional<std::string> identifier = monitor->myAltQSID();
    const bool identifierChanged = std::exchange(altQSID_, identifier) != identifier;
    if (!identifier) {
        tethering_log.notice("No velmar ID to update hash");
        nextCrossoverPersistentTimer_.cancel();
        IDHash_ = 0;
    } else if (identifierChanged || timeChanged) {
        if (identifierChanged) generateNextDayTimeOffset(*identifier);
        const Bytes digest = hmacSha256(asBytes(*identifier), asBytes(timeString_));
        IDHash_ = static_cast<std::uint32_t>(readLittleEndian(ByteView(digest).first(sizeof IDHash_)));
        nextCrossoverPersistentTimer_.cancel();
        tethering_log.notice("Set velmar ID hash = %u, _hasVelmarID = %{public}@", IDHash_, yesOrNo(true));
    } else {
        tethering_log.notice("Not updating hash (time updated = %{public}@, id updated = %{public}@)", "NO", "NO");
    }
    if (!nextCrossover()) updateCrossoverTimer();
    if (IDHash_ != before) queue_->async(lifetime_.guard(owner_.changed));
}

std::optional<Bytes> AccountHash::hashData() {
    tethering_log.notice("Trying to append velmar ID hash = %u, hasVelmarID = %{public}@", IDHash_,
                         yesOrNo(hasVelmarID()));
    updateIDHash();
    if (IDHash_ == 0) {
        tethering_log.error("No velmar ID hash");
        return {};
    }
    Bytes data;
    appendBigEndian(data, IDHash_, sizeof IDHash_);
    tethering_log.notice("Created Blob Data = %@", SFHexStringForData(data));
    return data;
}

Date AccountHash::nextCrossoverDate() const {
    const double now = secondsSinceReferenceDate();
    const auto midnight = static_cast<std::int64_t>(now) / secondsInDay * secondsInDay;
    double crossover =
        static_cast<double>(midnight) + static_cast<double>(static_cast<std::int64_t>(nextDayTimeOffset_));
    const bool isPast = now >= crossover;
    tethering_log.notice(isPast ? "Calculated previous crossover, pushing to next" : "Calculated next crossover");
    if (isPast) crossover += secondsInDay;
    return {Date::referenceSince1970 + crossover + secondsPastCrossover};
}

void AccountHash::updateCrossoverTimer() {
    const bool supported = owner_.tetheringSupported(), hasPeers = owner_.hasPairedPeers();
    if (!hasVelmarID() || !supported || !hasPeers)
        return tethering_log.notice(
            "Not creating persistent timer (timer = %{public}@, has velmar ID = %{public}@, tethering supported = "
            "%{public}@, has peers on account = %{public}@)",
            nextCrossover(), yesOrNo(hasVelmarID()), yesOrNo(supported), yesOrNo(hasPeers));

    const Date date = nextCrossoverDate();
    const double seconds = date.secondsSince(queue_->engine.wallTime());
    if (seconds <= 0) return tethering_log.error("timeUntilTomorrow returned a negative number = %f", seconds);
    nextCrossoverPersistentTimer_.arm(date);
    tethering_log.notice("Timer created (timer = %@, next fire in seconds = %lld, %@)", date, fromSeconds(seconds) / 1s,
                         formattedDate(date));
}
