#pragma once

#include "platform/chatter/IMItem.h"
#include "platform/chatter/store/StoreFile.h"

// Notices when the device's clock is set, since messages are dated by it. Where it shows again about what it has shown
// before, it was wrong in between, and what was stored meanwhile moves by the difference. So it was while it has shown
// less than ever before the device started. Nothing else moves: with one change alone nobody knows which side of it is
// wrong, until the later one has held for a day. For its file's queue.
class StoreClock {
public:
    StoreClock(const Device& device, StoreFile& file);

    // Before anything is dated. True: dates have changed.
    Result<bool> follow();
    // Once, for whoever only counts. After a failure nobody knows how old anything is.
    Result<void> load();

    // For whoever counts time from a date: of all readings the one by which the least has passed since then. Below
    // zero: the date lies in the future by each of them, or by less than a minute.
    enum class Asleep { isPassedOver, counts };
    double secondsSince(MessageTime date, Asleep asleep = Asleep::isPassedOver) const;
    MessageTime latestNow() const;  // what lies after it is certainly in the future
    // For whoever deletes what is old: the earliest that it may be now, and the first row whose date is in doubt.
    MessageTime earliestNow() const;
    std::int64_t firstRowInDoubt() const;

private:
    // What the clock has shown from some moment on, as its distance from the time that only ever grows, also while the
    // computer sleeps.
    struct Reading {
        std::int64_t ahead = 0, asleep = 0, since = 0, firstRow = 0;
        bool isFromEarlierStart = false;  // the device may have been off for long since: it is that late at least

        static void fields(auto& reading, auto field) {
            field("ahead", reading.ahead);
            field("asleep", reading.asleep);
            field("since", reading.since);
            field("first-row", reading.firstRow);
            field("from-earlier-start", reading.isFromEarlierStart);
        }
    };
    using Readings = std::vector<Reading>;

    Reading current() const;
    void continueAfterStart(std::int64_t lastSeen);
    Readings::iterator firstWrong(const Reading& now);
    std::vector<MessageTime> possibleNows(Asleep asleep) const;
    bool believeWhatHasHeld();
    void keep();
    Result<void> moveDates(const Reading& wrong, std::int64_t endRow, std::int64_t by);

    const Device& device_;
    StoreFile& file_;
    std::string store_;                      // to whose rows the readings belong
    Readings readings_;                      // the last one holds
    bool isLoaded_ = false, isKept_ = true;  // from the files, and in them
    std::int64_t keptAt_ = 0;
};
