#pragma once

#include <atomic>
#include <mutex>

#include "Daemon/flicket/support/FlicketProtocol.h"
#include "platform/values/Files.h"

// What all transfers of a daemon together may have on the disk before the user has accepted them. For any thread.
class UnacceptedAllowance {
public:
    explicit UnacceptedAllowance(std::int64_t bytes = kFlicketUnacceptedBytesMax) : left_(bytes) {}

    bool take(std::int64_t bytes);  // all of them, or none
    void giveBack(std::int64_t bytes);

private:
    std::mutex mutex_;
    std::int64_t left_;
};

// The same for the memory that their announcements take. One that fills it still fits into a message to an observer.
struct AskAllowance : UnacceptedAllowance {
    explicit AskAllowance(std::int64_t bytes = 12 << 20) : UnacceptedAllowance(bytes) {}
};

// Grants one incoming transfer its room on the disk, by what it really writes and whatever it announced.
class SpaceBudget {
public:
    explicit SpaceBudget(std::shared_ptr<UnacceptedAllowance> allowance) : allowance_(std::move(allowance)) {}

    // From one thread. POSIX 28 when the allowance is used up, or the volume of the folder is down to its reserve.
    Result<void> spend(const Path& folder, std::int64_t bytes);

    // The transfer was accepted, or its data is gone: it counts against the allowance no more. From any thread.
    void leaveAllowance();

    bool exceededAllowance() const { return exceededAllowance_; }  // from any thread

private:
    bool takeFromAllowance(std::int64_t bytes);

    std::mutex mutex_;
    std::shared_ptr<UnacceptedAllowance> allowance_;
    std::int64_t taken_ = 0;
    std::atomic<bool> exceededAllowance_ = false;
    std::int64_t knownRoom_ = 0;  // may be written before the volume is asked again
};
