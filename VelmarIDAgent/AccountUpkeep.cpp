#include "VelmarIDAgent/AccountUpkeep.h"

#include "Daemon/status/AccountLog.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "VelmarIDAgent/KeychainUpkeep.h"
#include "VelmarIDAgent/SDVelmarIDThrottle.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/notices/NotificationCenter.h"

namespace {

constexpr Duration periodicVerifyInterval = 1h, accountChangeDelay = 15s, startOverDelay = 30s;
constexpr double keyVerificationInterval = Date::secondsPerDay, keychainCountInterval = 3 * Date::secondsPerDay,
                 tokenLife = 3 * Date::secondsPerDay;

bool startsRetry(std::int64_t code) {
    using namespace velmarIDStatus;
    return code != cancelled && code != identityRequestInProgress && code != infoRequestInProgress &&
           code != notUnlockedOnce && code != tooSoonAfterUserCancel;
}

bool wasUnlockedOnce() { return SDStatusMonitor::sharedMonitor()->deviceWasUnlockedOnce(); }

}  // namespace

void AccountUpkeep::addObservers() {
    const auto observe = [this](std::string_view name, void (AccountUpkeep::*handler)()) {
        observers_.push_back(NotificationCenter::current()->observeOn(
            queue_, name, [this, handler](const Notification&) { (this->*handler)(); }));
    };
    observers_.push_back(NotificationCenter::current()->observeOn(
        queue_, kStatusVelmarIDChanged,
        [this](const Notification& note) { handleAccountChange(AccountChange::in(note)); }));
    observe(kStatusUILockStatusChanged, &AccountUpkeep::handleUILockStatusChangedNotification);
    observe(kStatusKeyBagFirstUnlock, &AccountUpkeep::handleKeyBagFirstUnlockNotification);
}

void AccountUpkeep::invalidate() {
    observers_.clear();
    requests_.drop();
    ensurePeriodicVerifyTimerStopped();
    ensureThrottledRetryTimerStopped();
}

// Begins to look. A request that runs belongs to an earlier look, which its answer will go on with.
void AccountUpkeep::verifyState() {
    if (!requests_.areRunning()) answeredSteps_.clear();
    takeNextStep();
}

// The first that the account lacks. Each step that succeeds ends here again.
void AccountUpkeep::takeNextStep() {
    queue_->assertCurrent();
    if (!state_->agentEnabled) return;
    account_log.info("Verifying state");
    if (!wasUnlockedOnce()) return account_log.info("Device not unlocked yet");
    if (!state_->dbManager) attachDatabase();

    updateVelmarID();
    schedulePeriodicVerify();
    if (state_->velmarID.empty()) return account_log.info("My VelmarID is nil, user probably not signed in");
    state_->dbManager->addVelmarID(state_->velmarID);
    cleanUpAccount(*state_->account(state_->velmarID));
    verifyAccount(*state_->account(state_->velmarID));
}

// We go on from the stored account, so that it is cleared like any other if it has signed out since.
void AccountUpkeep::attachDatabase() {
    state_.update(&AgentState::Snapshot::dbManager, SDVelmarIDDatabaseManager::sharedManager());
    if (const auto stored = state_->dbManager->storedVelmarID())
        state_.update(&AgentState::Snapshot::velmarID, *stored);
}

void AccountUpkeep::verifyAccount(const SFVelmarIDAccount& account) {
    if (!needsIdentity(account)) {
        if (!performKeyVerificationForIdentity(*account.identity)) {
            account_log.info("Key verificatin failed");
            account_log.info("Handling key verification failure");
            return startOver();
        }
        performKeychainCount();
    }
    AccountStep step = nextStep(account);
    if (step == AccountStep::none && requests_.serverRefuses(*account.identity)) step = AccountStep::requestIdentity;
    switch (step) {
        case AccountStep::requestIdentity:
        case AccountStep::requestInfo: return startServerStep(step, account);
        case AccountStep::replaceIdentity: state_->dbManager->setIdentity({}, state_->velmarID); return takeNextStep();
        case AccountStep::startOver: return startOver();
        case AccountStep::wait: return;
        case AccountStep::none: retry_.answersHelped(); return state_.setMetaInfoValue(now(), metaKey::lastAllGoodDate);
    }
}

void AccountUpkeep::startServerStep(AccountStep step, const SFVelmarIDAccount& account) {
    if (!AccountServerBag().namesServer()) return account_log.info("This device has no account server");
    if (answeredSteps_.contains(step)) {
        account_log.error("### What the server has just sent is due again, will try later");
        return retry_.ensureThrottledRetryTimerStarted({});
    }
    step == AccountStep::requestIdentity ? requests_.requestIdentity(account) : requests_.requestInfo(account);
}

void AccountUpkeep::handleServerTaskCompletion(AccountStep step, const Error& error) {
    state_->dbManager->setLastConnectionDate(now());
    if (!error) {
        state_->dbManager->setLastSuccessfulConnectionDate(now());
        SDVelmarIDThrottleReset();
        answeredSteps_.insert(step);
        return takeNextStep();
    }
    account_log.error("### Server task failed with error %@", error);
    if (!startsRetry(error.code)) return;
    if (error.code == velmarIDStatus::authenticationRequired) SDVelmarIDClearPNQTokenCache(state_->velmarID);
    if (error.code != velmarIDStatus::notTrusted) return retry_.ensureThrottledRetryTimerStarted(error);
    account_log.error(
        "### What the server has sent is not trusted by this device's clock; one of the two may be wrong");
    // So what we have stays, and the next try asks for something new.
    state_->dbManager->setCertificateToken({}, {}, state_->velmarID);
    retry_.ensureThrottledRetryTimerStarted({});
}

void AccountUpkeep::verifyStateWithDelay(Duration delay) {
    queue_->after(delay, lifetime_.guard([this] { verifyState(); }));
}

void AccountUpkeep::updateVelmarID() {
    const std::string velmarID = SDStatusMonitor::sharedMonitor()->myVelmarID().value_or("");
    if (velmarID == state_->velmarID) return;
    account_log.info("Velmar ID changed from %@ to %@", state_->velmarID, velmarID);
    if (!state_->velmarID.empty()) {
        state_.setMetaInfoValue(state_->velmarID, metaKey::lastSignOutVelmarID);
        clearAccount();
    }
    state_.update(&AgentState::Snapshot::velmarID, velmarID);
}

void AccountUpkeep::cleanUpAccount(const SFVelmarIDAccount& account) {
    const auto& created = account.certificateTokenCreationDate;
    if (account.certificateToken.empty() || (created && !hasPassedSince(*created, tokenLife))) return;
    account_log.error("Certificate token is missing or stale, setting it to nil");
    state_->dbManager->setCertificateToken({}, {}, account.velmarID);
}

void AccountUpkeep::clearAccount() {
    requests_.drop();
    if (state_->dbManager) {
        state_->dbManager->removeVelmarID(state_->velmarID);
        state_->dbManager->clearPersonInfoCache();
    }
    SDVelmarIDClearPNQTokenCache({});
    ensureThrottledRetryTimerStopped();
    SDVelmarIDThrottleReset();
    answeredSteps_.clear();
    retry_.answersHelped();
}

void AccountUpkeep::updateMyInfo() {
    if (state_->velmarID.empty()) return account_log.error("VelmarID is nil, unable to updated my info");
    if (auto account = state_->account(state_->velmarID); account && account->validationRecord) {
        account->validationRecord->nextCheckDate = now();
        state_->dbManager->setContactInfo(account->contactInfo, account->validationRecord, state_->velmarID);
    }
    verifyState();
}

void AccountUpkeep::startOver() {
    state_->dbManager->setIdentity({}, state_->velmarID);
    state_->dbManager->setContactInfo({}, {}, state_->velmarID);
    verifyStateWithDelay(startOverDelay);
}

Result<void> AccountUpkeep::performKeyVerificationForIdentity(const SFVelmarIDIdentity& identity) {
    const Date last = state_->metaInfo().get(metaKey::lastKeyVerificationDate, Date());
    if (!hasPassedSince(last, keyVerificationInterval)) {
        account_log.info("Skipping key verification. Last one peformed %g seconds ago.", now().secondsSince(last));
        return {};
    }
    state_.setMetaInfoValue(now(), metaKey::lastKeyVerificationDate);
    return verifyKeysOf(identity);
}

void AccountUpkeep::performKeychainCount() {
    const Date last = state_->metaInfo().get(metaKey::lastKeychainCountDate, Date());
    if (hasPassedSince(last, keychainCountInterval) && countKeychainItems())
        state_.setMetaInfoValue(now(), metaKey::lastKeychainCountDate);
}

void AccountUpkeep::handleAccountChange(const AccountChange& change) {
    if (!state_->agentEnabled) return;
    account_log.info("Velmar ID changed");
    if (change.signsOut()) {
        account_log.info("Velmar ID signed out");
        state_.setMetaInfoValue(now(), metaKey::lastSignOutDate);
        state_.setMetaInfoValue(change.before, metaKey::lastSignOutVelmarID);
        verifyState();  // which may have found the next account before this news of the last one came
    }
    if (change.signsIn) {
        account_log.info("Velmar ID signed in");
        state_.setMetaInfoValue(now(), metaKey::lastSignInDate);
        SDVelmarIDClearPNQTokenCache({});  // the server may refuse those from before
        SDVelmarIDThrottleReset();
    }
    verifyStateWithDelay(accountChangeDelay);
}

void AccountUpkeep::handleKeyBagFirstUnlockNotification() {
    account_log.info("Key Bag First Unlock notification");
    handleUILockStatusChange();
}

void AccountUpkeep::handleUILockStatusChangedNotification() {
    account_log.info("UI Lock Status Change notification");
    handleUILockStatusChange();
}

void AccountUpkeep::handleUILockStatusChange() {
    if (!state_->agentEnabled) return;
    const bool unlockedOnce = wasUnlockedOnce();
    account_log.info("Handling UI Lock status change. Device was unlocked once: %{public}s", yesOrNo(unlockedOnce));
    if (!unlockedOnce) return;
    if (retry_.isScheduled()) return account_log.info("Throttled retry already scheduled");
    verifyState();
}

void AccountUpkeep::ensurePeriodicVerifyTimerStarted() {
    if (periodicVerifyTimer_) return;
    if (!state_->agentEnabled) return account_log.info("VXA disabled");
    periodicVerifyTimer_.emplace(queue_, [this] { handlePeriodicVerifyTimerFired(); });
    periodicVerifyTimer_->arm(0s);
    account_log.info("Started periodic verify timer");
}

void AccountUpkeep::ensurePeriodicVerifyTimerStopped() {
    if (!periodicVerifyTimer_) return;
    periodicVerifyTimer_.reset();
    account_log.info("Stopped periodic verify timer");
}

// Without an account or a server there is nothing to keep current, and the daemon may sleep.
void AccountUpkeep::schedulePeriodicVerify() {
    if (!periodicVerifyTimer_) return;
    if (state_->velmarID.empty() || !AccountServerBag().namesServer())
        periodicVerifyTimer_->cancel();
    else if (!periodicVerifyTimer_->armed())
        periodicVerifyTimer_->arm(periodicVerifyInterval);
}

void AccountUpkeep::handlePeriodicVerifyTimerFired() {
    account_log.info("Periodic verify timer fired");
    if (!retry_.isScheduled()) return verifyState();
    account_log.info("Throttled retry scheduled, ignoring periodic verify");
    schedulePeriodicVerify();
}
