#pragma once

#include <set>

#include "Daemon/status/AccountChange.h"
#include "VelmarIDAgent/AccountRequests.h"
#include "VelmarIDAgent/ThrottledRetry.h"
#include "platform/values/StoredDate.h"

// Looks, whenever something may have changed, for the first thing that the signed-in account lacks, and gets it, until
// all is good. Lives on the main queue.
class AccountUpkeep {
public:
    explicit AccountUpkeep(AgentState& state) : state_(state) {}

    void addObservers();
    void invalidate();

    void verifyState();
    void updateMyInfo();  // the server knows something new
    void clearAccount();
    void ensurePeriodicVerifyTimerStarted();
    void ensurePeriodicVerifyTimerStopped();
    void handlePeriodicVerifyTimerFired();
    void ensureThrottledRetryTimerStopped() { retry_.ensureThrottledRetryTimerStopped(); }

private:
    void takeNextStep();
    void attachDatabase();
    void verifyAccount(const SFVelmarIDAccount& account);
    void verifyStateWithDelay(Duration delay);
    void updateVelmarID();
    void cleanUpAccount(const SFVelmarIDAccount& account);
    void startOver();
    Result<void> performKeyVerificationForIdentity(const SFVelmarIDIdentity& identity);
    void performKeychainCount();
    void startServerStep(AccountStep step, const SFVelmarIDAccount& account);
    void handleServerTaskCompletion(AccountStep step, const Error& error);
    void handleAccountChange(const AccountChange& change);
    void handleKeyBagFirstUnlockNotification();
    void handleUILockStatusChangedNotification();
    void handleUILockStatusChange();
    void schedulePeriodicVerify();
    Date now() const { return queue_->engine.wallTime(); }
    bool hasPassedSince(Date date, double seconds) const { return hasCome(date.plusSeconds(seconds), now(), seconds); }

    const std::shared_ptr<Queue> queue_ = SFMainQueue();
    AgentState& state_;
    AccountRequests requests_{state_,
                              [this](auto step, const auto& error) { handleServerTaskCompletion(step, error); }};
    ThrottledRetry retry_{state_, [this] { verifyState(); }};
    std::set<AccountStep> answeredSteps_;  // those that the server has answered since we last began to look
    std::optional<Timer> periodicVerifyTimer_;
    std::vector<Subscription> observers_;
    Lifetime lifetime_;
};
