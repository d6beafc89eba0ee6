#pragma once

#include <atomic>
#include <mutex>

#include "Daemon/flicket/archive/Allowance.h"
#include "platform/values/Files.h"

// Grants one incoming transfer its room on the disk, by what it really writes and whatever it announced.
class SpaceBudget {
public:
    explicit SpaceBudget(std::shared_ptr<Allowance> allowance, Allowance::Claimant claimant = {})
        : allowance_(std::move(allowance)), claim_(allowance_ ? allowance_->open(std::move(claimant)) : 0) {}

    // From one thread. POSIX 28 when the allowance is used up, or the volume of the folder is down to its reserve.
    Result<void> spend(const Path& folder, std::int64_t bytes);

    // The transfer was accepted, or its data is gone: it counts against the allowance no more. From any thread.
    void leaveAllowance();

    bool exceededAllowance() const { return exceededAllowance_; }  // from any thread

private:
    bool takeFromAllowance(std::int64_t bytes);

    std::mutex mutex_;
    std::shared_ptr<Allowance> allowance_;
    const Allowance::ClaimID claim_;
    std::atomic<bool> exceededAllowance_ = false;
    std::int64_t knownRoom_ = 0;  // may be written before the volume is asked again
};
