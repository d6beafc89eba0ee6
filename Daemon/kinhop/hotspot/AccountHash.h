#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/WallClockTimer.h"
#include "platform/values/Bytes.h"

// The four bytes by which a device that wants a hotspot is known to the others of its account, and to nobody else. They
// change once in the account's own day. Lives on its queue, but may be made on another.
class AccountHash {
public:
    struct Owner {
        std::function<bool()> tetheringSupported, hasPairedPeers;  // only a source renews the hash by timer
        Task changed;                                              // later, whatever has brought the change about
    };

    AccountHash(std::shared_ptr<Queue> queue, Owner owner);

    void updateIDHash();
    std::optional<Bytes> hashData();  // after an update; nothing without an account

    std::uint32_t IDHash() const { return IDHash_; }
    bool hasVelmarID() const { return altQSID_.has_value(); }
    std::optional<Date> nextCrossover() const { return nextCrossoverPersistentTimer_.fireDate(); }

private:
    bool updateTimeString();
    void generateNextDayTimeOffset(const std::string& altQSID);
    void updateCrossoverTimer();
    Date nextCrossoverDate() const;
    double secondsSinceReferenceDate() const;

    const std::shared_ptr<Queue> queue_;
    const Owner owner_;
    std::uint32_t IDHash_ = 0;  // 0: none
    std::optional<std::string> altQSID_;
    std::string timeString_;
    std::uint64_t nextDayTimeOffset_ = 0;  // where the account's day begins, in seconds after midnight UTC
    WallClockTimer nextCrossoverPersistentTimer_;
    Lifetime lifetime_;
};
