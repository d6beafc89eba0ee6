#pragma once

#include <list>
#include <mutex>

#include "Daemon/auto-unlock/AttemptGate.h"
#include "Daemon/auto-unlock/RunningAttempt.h"
#include "vuvidir/SFUnlockProtocols.h"

class AutoUnlockObservers;
class SDAutoUnlockSuggestionManager;

struct AttemptRequest {
    AttemptType type = AttemptType::unlock;
    std::optional<Bytes> externalVCMContext;
    // Optional. Not started and no error: another attempt is running, whose end the observers will hear.
    std::function<void(bool started, const Error&)> reply;
};

std::string_view stringForState(SFAutoUnlockState state);

// The computer's attempts, one at a time, and what lasts from one to the next. Lives on the session manager's queue.
class AutoUnlockAttempts final : private RunningAttempt::Owner {
public:
    AutoUnlockAttempts(AutoUnlockContextRef context, const AutoUnlockObservers& observers,
                       SDAutoUnlockSuggestionManager& suggestions);

    void attemptAutoUnlock(const AttemptRequest& request);
    void handleManagementChanged();

    struct Progress {
        SFAutoUnlockState state = SFAutoUnlockState::notInProgress;
        std::optional<SFAutoUnlockDevice> attemptDevice;
    };
    Progress progress() const;  // for any thread

    // These two see only the attempt that is running.
    std::shared_ptr<SDAutoUnlockLockSession> lockSessionWith(const SFBLEDevice& device) const;
    void deviceConnected(const BLEConnectionReport& connection);

    std::size_t attemptsWithSessions() const { return attempts_.size(); }

    AttemptGate gate;

private:
    Error start(const AttemptRequest& request);
    void publish(Progress progress, std::string_view logLine);

    bool hasTokenOf(const std::string& watchID) const override { return locksWithVKXTokens_.contains(watchID); }
    void attemptDidBegin(const SFAutoUnlockDevice& device) override;
    void attemptDidConnect(const SFAutoUnlockDevice& watch) override;
    void attemptDidPassOver(const std::string& watchID) override;
    void attemptDidEnd(RunningAttempt::Outcome outcome) override;
    void attemptDidCleanUp(RunningAttempt& attempt) override;

    const AutoUnlockContextRef context_;
    const AutoUnlockObservers& observers_;
    SDAutoUnlockSuggestionManager& suggestions_;

    std::list<RunningAttempt> attempts_;  // with those that have ended, but wait for a session
    RunningAttempt* running_ = nullptr;
    AttemptType attemptType_{};
    std::set<std::string> locksWithVKXTokens_;  // the watches whose last attempt has left a token

    mutable std::mutex mutex_;
    Progress progress_;
};
