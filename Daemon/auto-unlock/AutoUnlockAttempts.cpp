#include "Daemon/auto-unlock/AutoUnlockAttempts.h"

#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"
#include "Daemon/auto-unlock/AutoUnlockObservers.h"
#include "Daemon/auto-unlock/FakedAttempt.h"
#include "Daemon/auto-unlock/SDAutoUnlockSuggestionManager.h"
#include "Daemon/nearby/SDNearbyAgent.h"
#include "platform/notices/DistributedCenter.h"
#include "vuvidir/AutoUnlockMetricKeys.h"
#include "vuvidir/Logs.h"

std::string_view stringForState(SFAutoUnlockState state) {
    switch (state) {
        case SFAutoUnlockState::unknown: return "SFAutoUnlockStateUnknown";
        case SFAutoUnlockState::notInProgress: return "SFAutoUnlockStateNotInProgress";
        case SFAutoUnlockState::inProgress: return "SFAutoUnlockStateInProgress";
        case SFAutoUnlockState::watchConnected: return "SFAutoUnlockStateInProgressNoScan";
    }
    return "Unexpected";
}

AutoUnlockAttempts::AutoUnlockAttempts(AutoUnlockContextRef context, const AutoUnlockObservers& observers,
                                       SDAutoUnlockSuggestionManager& suggestions)
    : gate(context), context_(std::move(context)), observers_(observers), suggestions_(suggestions) {}

void AutoUnlockAttempts::attemptAutoUnlock(const AttemptRequest& request) {
    context_->queue->assertCurrent();
    if (!SDAutoUnlockDisallowedDueToManagement() && isFakedInTestMode(request.type))
        return generateAttemptForType(request.type, request.externalVCMContext, *context_, observers_);

    const bool busy = running_ != nullptr;
    if (busy)
        auto_unlock_log.notice("Attempt already in progress (progress state: %{public}@)",
                               stringForState(progress().state));
    const Error error = busy ? Error() : start(request);
    if (!request.reply) return;
    auto_unlock_log.notice("Attempt started %{public}@, error %@", flagText(!busy && !error), error);
    request.reply(!busy && !error, error);
}

Error AutoUnlockAttempts::start(const AttemptRequest& request) {
    const AttemptCircumstances circumstances = AttemptCircumstances::now();
    auto_unlock_log.notice(
        "Starting attempt (attempt count: %ld, bluetooth devices: %ld, time since last wake: %ld seconds, sleep type: "
        "%{public}@)",
        gate.attemptCount(), circumstances.connectedBluetoothDevices, circumstances.timeSinceLastMachineWake,
        SDAutoUnlockSleepTypeToString(circumstances.lastSleepType));
    const Date startDate = context_->now();
    const auto refuse = [&](const Error& error, const Dictionary& otherResults = {}) {
        Dictionary results = circumstances.baseResultsDictionaryForError(error);
        results.merge(otherResults);
        observers_.notifyObserversOfUnlockFailureWithResults(results, error);
        return error;
    };

    if (SDAutoUnlockDisallowedDueToManagement()) return refuse(forbiddenByManagement());
    const auto watches = context_->directory->enabledAutoUnlockDevicesUsingCache(AutoUnlockDirectory::Cached::yes);
    if (watches.empty()) {
        auto_unlock_log.notice("No enabled devices for attempt");
        return refuse(
            autoUnlockError(autoUnlockCode::noEnabledWatch),
            {{SDAutoUnlockManagerMetricErrorStringKey, "No enabled devices"}, {SDAutoUnlockBypassMetricLogKey, true}});
    }
    if (const Error error = gate.limitRefusal())
        return refuse(error, {{SDAutoUnlockManagerMetricErrorStringKey, "Reached attempt limit"}});
    if (const Error error = gate.interfaceRefusal(request.reply != nullptr)) return refuse(error);

    SDAutoUnlockDynamicStoreSetInProgress(true);
    context_->nearbyAgent->setAutoUnlockActive(true);
    attemptType_ = request.type;
    running_ = &attempts_.emplace_back(
        context_, static_cast<Owner&>(*this), gate,
        SDAutoUnlockLockSession::Attempt{request.type, request.externalVCMContext, startDate, circumstances});
    running_->start(watches);
    publish({SFAutoUnlockState::inProgress}, "Posting state changed: Scan started");
    return {};
}

void AutoUnlockAttempts::handleManagementChanged() {
    if (running_ && SDAutoUnlockDisallowedDueToManagement()) running_->stop(forbiddenByManagement());
}

AutoUnlockAttempts::Progress AutoUnlockAttempts::progress() const {
    const std::lock_guard lock(mutex_);
    return progress_;
}

void AutoUnlockAttempts::publish(Progress progress, std::string_view logLine) {
    {
        const std::lock_guard lock(mutex_);
        progress_ = std::move(progress);
    }
    auto_unlock_log.notice(logLine);
    DistributedCenter::current()->post(SFAutoUnlockStateChangedNotification);
}

std::shared_ptr<SDAutoUnlockLockSession> AutoUnlockAttempts::lockSessionWith(const SFBLEDevice& device) const {
    return running_ ? running_->lockSessionWith(device) : nullptr;
}

void AutoUnlockAttempts::deviceConnected(const BLEConnectionReport& connection) {
    if (running_) running_->deviceConnected(connection);
}

void AutoUnlockAttempts::attemptDidBegin(const SFAutoUnlockDevice& device) {
    observers_.notifyObserverOfAttemptBeganWithDevice(device);
}

void AutoUnlockAttempts::attemptDidConnect(const SFAutoUnlockDevice& watch) {
    publish({SFAutoUnlockState::watchConnected, watch}, "Posting state changed: Scan stopped - session in progress");
}

void AutoUnlockAttempts::attemptDidPassOver(const std::string& watchID) {
    locksWithVKXTokens_.erase(watchID);
    suggestions_.setLastSuccessfulDevice({});
}

// The observers hear of it last, so that a client which acts at once finds no attempt running.
void AutoUnlockAttempts::attemptDidEnd(RunningAttempt::Outcome outcome) {
    running_ = nullptr;
    context_->nearbyAgent->setAutoUnlockActive(false);
    SDAutoUnlockDynamicStoreSetInProgress(false);
    publish({}, "Posting state changed: Attempt invalidated");

    if (outcome.watch) {
        outcome.watch->results = outcome.results;
        const bool unlocked = !outcome.error && attemptType_ == AttemptType::unlock;
        locksWithVKXTokens_.erase(outcome.watch->uniqueID);
        if (unlocked) locksWithVKXTokens_.insert(outcome.watch->uniqueID);
        if (unlocked || outcome.error) suggestions_.setLastSuccessfulDevice(unlocked ? outcome.watch : std::nullopt);
    }
    if (outcome.error)
        observers_.notifyObserversOfUnlockFailureWithResults(outcome.results, outcome.error, outcome.counted);
    else
        observers_.notifyObserversOfUnlockCompletionWithDevice(*outcome.watch);
}

void AutoUnlockAttempts::attemptDidCleanUp(RunningAttempt& attempt) {
    attempts_.remove_if([&](const RunningAttempt& each) { return &each == &attempt; });
}
