#include "Daemon/status/AccountLog.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "VelmarIDAgent/KeychainUpkeep.h"
#include "VelmarIDAgent/SDVelmarIDAgent.h"
#include "VelmarIDAgent/SDVelmarIDThrottle.h"
#include "platform/accounts/AccountServerBag.h"

namespace {

constexpr Duration periodicVerifyInterval = 1h, accountChangeDelay = 15s, startOverDelay = 30s;
constexpr double keyVerificationInterval = Date::secondsPerDay, keychainCountInterval = 3 * Date::secondsPerDay,
                 tokenLife = 3 * Date::secondsPerDay;

bool wasUnlockedOnce() { return SDStatusMonitor::sharedMonitor()->deviceWasUnlockedOnce(); }

}  // namespace

// Begins to look. A request that runs belongs to an earlier look, which its answer will go on with.
void SDVelmarIDAgent::verifyState() {
    if (!identityRequest_ && !infoRequest_) answeredSteps_.clear();
    takeNextStep();
}

// The first that the account lacks. Each step that succeeds ends here again.
void SDVelmarIDAgent::takeNextStep() {
    dispatchQueue_->assertCurrent();
    if (!state_.agentEnabled) return;
    account_log.info("Verifying state");
    if (!wasUnlockedOnce()) return account_log.info("Device not unlocked yet");
    if (!state_.dbManager) attachDatabase();

    updateVelmarID();
    schedulePeriodicVerify();
    if (state_.velmarID.empty()) return account_log.info("My VelmarID is nil, user probably not signed in");
    state_.dbManager->addVelmarID(state_.velmarID);
    cleanUpAccount(*state_.account(state_.velmarID));
    verifyAccount(*state_.account(state_.velmarID));
}

// We go on from the stored account, so that it is cleared like any other if it has signed out since.
void SDVelmarIDAgent::attachDatabase() {
    update(&Snapshot::dbManager, SDVelmarIDDatabaseManager::sharedManager());
    if (const auto stored = state_.dbManager->storedVelmarID()) update(&Snapshot::velmarID, *stored);
}

void SDVelmarIDAgent::verifyAccount(const SFVelmarIDAccount& account) {
    if (!needsIdentity(account)) {
        if (!performKeyVerificationForIdentity(*account.identity)) {
            account_log.info("Key verificatin failed");
            account_log.info("Handling key verification failure");
            return startOver();
        }
        performKeychainCount();
    }
    switch (const AccountStep step = nextStep(account)) {
        case AccountStep::requestIdentity:
        case AccountStep::requestInfo: return startServerStep(step, account);
        case AccountStep::replaceIdentity: state_.dbManager->setIdentity({}, state_.velmarID); return takeNextStep();
        case AccountStep::startOver: return startOver();
        case AccountStep::wait: return;
        case AccountStep::none: dueAgainSeconds_ = 0; return setMetaInfoValue(now(), metaKey::lastAllGoodDate);
    }
}

void SDVelmarIDAgent::verifyStateWithDelay(Duration delay) {
    dispatchQueue_->after(delay, weakly(this, [](SDVelmarIDAgent& self) { self.verifyState(); }));
}

void SDVelmarIDAgent::updateVelmarID() {
    const std::string velmarID = SDStatusMonitor::sharedMonitor()->myVelmarID().value_or("");
    if (velmarID == state_.velmarID) return;
    account_log.info("Velmar ID changed from %@ to %@", state_.velmarID, velmarID);
    if (!state_.velmarID.empty()) {
        setMetaInfoValue(state_.velmarID, metaKey::lastSignOutVelmarID);
        clearAccount();
    }
    update(&Snapshot::velmarID, velmarID);
}

void SDVelmarIDAgent::cleanUpAccount(const SFVelmarIDAccount& account) {
    const auto& created = account.certificateTokenCreationDate;
    if (account.certificateToken.empty() || (created && now().secondsSince(*created) <= tokenLife)) return;
    account_log.error("Certificate token is missing or stale, setting it to nil");
    state_.dbManager->setCertificateToken({}, {}, account.velmarID);
}

void SDVelmarIDAgent::clearAccount() {
    dropIdentityRequest();
    dropInfoRequest();
    if (state_.dbManager) {
        state_.dbManager->removeVelmarID(state_.velmarID);
        state_.dbManager->clearPersonInfoCache();
    }
    SDVelmarIDClearPNQTokenCache({});
    ensureThrottledRetryTimerStopped();
    SDVelmarIDThrottleReset();
    answeredSteps_.clear();
    dueAgainSeconds_ = 0;
}

void SDVelmarIDAgent::updateMyInfo() {
    if (state_.velmarID.empty()) return account_log.error("VelmarID is nil, unable to updated my info");
    if (state_.dbManager) state_.dbManager->setContactInfo({}, {}, state_.velmarID);
    verifyState();
}

void SDVelmarIDAgent::startOver() {
    state_.dbManager->setIdentity({}, state_.velmarID);
    state_.dbManager->setContactInfo({}, {}, state_.velmarID);
    verifyStateWithDelay(startOverDelay);
}

Result<void> SDVelmarIDAgent::performKeyVerificationForIdentity(const SFVelmarIDIdentity& identity) {
    const double age = now().secondsSince(state_.metaInfo().get(metaKey::lastKeyVerificationDate, Date()));
    if (age <= keyVerificationInterval) {
        account_log.info("Skipping key verification. Last one peformed %g seconds ago.", age);
        return {};
    }
    setMetaInfoValue(now(), metaKey::lastKeyVerificationDate);
    return verifyKeysOf(identity);
}

void SDVelmarIDAgent::performKeychainCount() {
    const double age = now().secondsSince(state_.metaInfo().get(metaKey::lastKeychainCountDate, Date()));
    if (age > keychainCountInterval && countKeychainItems()) setMetaInfoValue(now(), metaKey::lastKeychainCountDate);
}

void SDVelmarIDAgent::handleAccountChange(const AccountChange& change) {
    if (!state_.agentEnabled) return;
    account_log.info("Velmar ID changed");
    if (change.signsOut()) {
        account_log.info("Velmar ID signed out");
        setMetaInfoValue(now(), metaKey::lastSignOutDate);
        setMetaInfoValue(change.before, metaKey::lastSignOutVelmarID);
        verifyState();  // which may have found the next account before this news of the last one came
    }
    if (change.signsIn) {
        account_log.info("Velmar ID signed in");
        setMetaInfoValue(now(), metaKey::lastSignInDate);
        SDVelmarIDClearPNQTokenCache({});  // the server may refuse those from before
        SDVelmarIDThrottleReset();
    }
    verifyStateWithDelay(accountChangeDelay);
}

void SDVelmarIDAgent::handleKeyBagFirstUnlockNotification() {
    account_log.info("Key Bag First Unlock notification");
    handleUILockStatusChange();
}

void SDVelmarIDAgent::handleUILockStatusChangedNotification() {
    account_log.info("UI Lock Status Change notification");
    handleUILockStatusChange();
}

void SDVelmarIDAgent::handleUILockStatusChange() {
    if (!state_.agentEnabled) return;
    const bool unlockedOnce = wasUnlockedOnce();
    account_log.info("Handling UI Lock status change. Device was unlocked once: %{public}s", yesOrNo(unlockedOnce));
    if (!unlockedOnce) return;
    if (throttledRetryTimer_) return account_log.info("Throttled retry already scheduled");
    verifyState();
}

void SDVelmarIDAgent::ensurePeriodicVerifyTimerStarted() {
    if (periodicVerifyTimer_) return;
    if (!state_.agentEnabled) return account_log.info("VXA disabled");
    periodicVerifyTimer_.emplace(dispatchQueue_, [this] { handlePeriodicVerifyTimerFired(); });
    periodicVerifyTimer_->arm(0s);
    account_log.info("Started periodic verify timer");
}

void SDVelmarIDAgent::ensurePeriodicVerifyTimerStopped() {
    if (!periodicVerifyTimer_) return;
    periodicVerifyTimer_.reset();
    account_log.info("Stopped periodic verify timer");
}

// Without an account or a server there is nothing to keep current, and the daemon may sleep.
void SDVelmarIDAgent::schedulePeriodicVerify() {
    if (!periodicVerifyTimer_) return;
    if (state_.velmarID.empty() || !AccountServerBag().namesServer())
        periodicVerifyTimer_->cancel();
    else if (!periodicVerifyTimer_->armed())
        periodicVerifyTimer_->arm(periodicVerifyInterval);
}

void SDVelmarIDAgent::handlePeriodicVerifyTimerFired() {
    account_log.info("Periodic verify timer fired");
    if (!throttledRetryTimer_) return verifyState();
    account_log.info("Throttled retry scheduled, ignoring periodic verify");
    schedulePeriodicVerify();
}
