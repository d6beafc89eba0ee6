/*
 * Carries out the steps that need the account server, asking for an identity or for account info,
 * and decides what follows each answer. A step creates a request, keeps it in a member while it
 * runs and stores what comes back through the database manager. Both kinds end in one completion
 * method, which goes on to the next step after a success and otherwise may start a single
 * throttled retry timer. When that timer fires, the state is verified again. Handlers compare
 * their own request with the member first, because an answer may arrive after its request was
 * dropped.
 */
#include <algorithm>

#include "Daemon/status/AccountLog.h"
#include "VelmarIDAgent/AccountMetrics.h"
#include "VelmarIDAgent/SDVelmarIDAgent.h"
#include "VelmarIDAgent/SDVelmarIDThrottle.h"
#include "platform/accounts/AccountServerBag.h"

namespace {

// Stands in when the throttle's next date leaves no time to wait.
constexpr std::uint64_t retrySecondsWithoutBackOff = 3600;

// The codes listed here end the matter without a timer. For the two "in progress" codes, the
// request that is already running will bring its own completion, and that one decides about a
// retry.
bool startsRetry(std::int64_t code) {
    using namespace velmarIDStatus;
    return code != cancelled && code != identityRequestInProgress && code != infoRequestInProgress &&
           code != notUnlockedOnce && code != tooSoonAfterUserCancel;
}

// Whether a request is still the one that the agent waits for. The answers of those that it has dropped come late.
template <class Request>
bool isCurrent(const std::weak_ptr<Request>& request, const std::shared_ptr<Request>& current) {
    // The check for a null current request matters: a request that is gone locks to null, and null
    // would otherwise equal an empty member and pass as current.
    return current && request.lock() == current;
}

}  // namespace

void SDVelmarIDAgent::startServerStep(AccountStep step, const SFVelmarIDAccount& account) {
    if (!AccountServerBag().namesServer()) return account_log.info("This device has no account server");
    // A step that has been answered and is due again would be sent at once, answered, and found
    // due once more, without a pause. The timer breaks that circle. The empty error tells it that
    // no failure is behind the wait.
    if (answeredSteps_.contains(step)) {
        account_log.error("### What the server has just sent is due again, will try later");
        return ensureThrottledRetryTimerStarted({});
    }
    step == AccountStep::requestIdentity ? requestIdentity(account) : requestInfo(account);
}

void SDVelmarIDAgent::requestIdentity(const SFVelmarIDAccount& account) {
    if (identityRequest_) {
        account_log.info("Identity request already in progress");
        // Reported as a completion like any other, but startsRetry turns this code down, so no
        // timer comes of it.
        return handleServerTaskCompletion(AccountStep::requestIdentity,
                                          SFStatusError(velmarIDStatus::identityRequestInProgress));
    }
    account_log.info("Request identity for %@, certificate token %{public}s, private key persistent ref %{public}s",
                     account.velmarID, yesOrNo(!account.certificateToken.empty()),
                     yesOrNo(!account.privateKeyPersistentReference.empty()));
    identityRequest_ = std::make_shared<SDVelmarIDIdentityRequest>(account.velmarID, account.certificateToken,
                                                                   account.privateKeyPersistentReference);
    update(&Snapshot::identityRequestRunning, true);

    // The handlers are stored in the request itself. A shared pointer captured there would make
    // the request own itself and never be freed.
    const std::weak_ptr request = identityRequest_;
    // The token and its private key are kept as soon as they arrive, before the certificate does.
    // If the request is no longer current, the key is discarded, since the token isn't stored and
    // no account would refer to that key.
    identityRequest_->certificateTokenHandler =
        weakly(this, [request](SDVelmarIDAgent& self, const std::string& token, const Keychain::Reference& privateKey) {
            if (isCurrent(request, self.identityRequest_))
                return self.handleReceivedCertificateToken(token, privateKey);
            self.state_.dbManager->discardKeychainItems({privateKey});
        });
    // An identity that comes too late has brought keychain items with it. They are discarded here
    // because they won't be stored with the account.
    identityRequest_->responseHandler =
        weakly(this, [request](SDVelmarIDAgent& self, const Result<SFVelmarIDIdentity>& identity) {
            if (isCurrent(request, self.identityRequest_))
                return self.handleServerTaskCompletion(AccountStep::requestIdentity,
                                                       self.handleReceivedIdentity(identity).error());
            account_log.error("Outdated identity request received, ignoring");
            if (identity) self.state_.dbManager->discardKeychainItems(identity->keychainItems());
        });
    // Activated last, when both handlers are in place and the member already names this request,
    // so that even an early answer counts as current.
    identityRequest_->activate();
}

// Stores the token together with the key it belongs to, so that a later requestIdentity can pass
// both on. Receiving a token counts as progress, hence the throttle starts afresh even though the
// identity is still to come.
void SDVelmarIDAgent::handleReceivedCertificateToken(const std::string& token, const Keychain::Reference& privateKey) {
    state_.dbManager->setCertificateToken(token, privateKey, state_.velmarID);
    SDVelmarIDThrottleReset();
}

// Drops the request before looking at the result, so a failure clears the member too and a retry
// isn't turned away as already in progress. On failure TRY returns here, which keeps the stored
// token and key for the next attempt.
Result<void> SDVelmarIDAgent::handleReceivedIdentity(const Result<SFVelmarIDIdentity>& identity) {
    dropIdentityRequest();
    // In this order, so that the account names the key at all times.
    state_.dbManager->setIdentity(TRY(identity), state_.velmarID);
    state_.dbManager->setCertificateToken({}, {}, state_.velmarID);
    return {};
}

void SDVelmarIDAgent::dropIdentityRequest() {
    // The member is emptied before the request is invalidated. Should a handler run during the
    // invalidation, isCurrent already says no.
    if (const auto request = std::exchange(identityRequest_, nullptr)) request->invalidate();
    update(&Snapshot::identityRequestRunning, false);
}

void SDVelmarIDAgent::requestInfo(const SFVelmarIDAccount& account) {
    if (infoRequest_) {
        account_log.info("Info request already in progress");
        return handleServerTaskCompletion(AccountStep::requestInfo, statusError(velmarIDStatus::infoRequestInProgress));
    }
    account_log.info("Request info for %@", account.velmarID);
    // Stays empty without an identity, and handleInfoResponse then skips the comparison of serial
    // numbers.
    const std::string serialNumber = account.identity ? account.identity->serialNumber : "";
    infoRequest_ = std::make_shared<SDVelmarIDServerTask>(
        SDVelmarIDServerTask::Type::getMyInfo, account.velmarID,
        getMyInfoBody(serialNumber, account.validationRecord ? account.validationRecord->identifier : ""));
    infoRequest_->responseHandler = weakly(this, [request = std::weak_ptr(infoRequest_), serialNumber](
                                                     SDVelmarIDAgent& self, const Result<Dictionary>& response) {
        if (!isCurrent(request, self.infoRequest_))
            return account_log.error("Outdated info request received, ignoring");
        // Must come before the completion below: that can lead to the next step, and a request
        // still in the member would be reported as in progress.
        self.dropInfoRequest();
        const Error error = self.handleInfoResponse(response, serialNumber).error();
        if (error) account_log.fault("### Info request failed with error %@", error);
        self.handleServerTaskCompletion(AccountStep::requestInfo, error);
    });
    infoRequest_->activate();
}

// Takes the certificate status first and the validation record second, so the status takes effect
// even when the record can't be parsed. A failed response or a foreign serial number returns
// before either and changes nothing in the account.
Result<void> SDVelmarIDAgent::handleInfoResponse(const Result<Dictionary>& response, const std::string& serialNumber) {
    const Dictionary info = TRY(response);
    auto status = CertificateStatus::unknown;
    if (!serialNumber.empty()) {
        // An answer without a serial number falls back to the requested one and passes. If "A1"
        // was requested, a missing number reads as "A1" and goes on, while "B2" ends with
        // serialNumberMismatch.
        if (const auto answered = info.get(infoKey::certificateSerialNumber, serialNumber); answered != serialNumber) {
            account_log.error("Response certSN %@ is different than the requested %@", answered, serialNumber);
            return SFStatusError(velmarIDStatus::serialNumberMismatch);
        }
        status = certificateStatusIn(info);
        if (status == CertificateStatus::unknown) account_log.error("No certificate status returned by server");
    }
    handleCertificateStatusUpdate(status);

    const auto record = SFVelmarIDValidationRecord::withDictionary(info);
    if (!record) {
        account_log.error("### SFVelmarIDParseValidationRecordData failed with error %d", record.error().code);
        return record.error();
    }
    account_log.info("Validation record for %@ is valid", state_.velmarID);
    state_.dbManager->setContactInfo(SFVelmarIDContactInfoWithDictionary(info), *record, state_.velmarID);
    return {};
}

// Only issued and pending leave the identity in place. Any other status removes it, unknown
// included, which is logged as an unexpected event as well.
void SDVelmarIDAgent::handleCertificateStatusUpdate(CertificateStatus status) {
    const auto account = state_.account(state_.velmarID);
    if (!account) return account_log.error("### No account for %@, cannot handle certificate status", state_.velmarID);
    if (status == CertificateStatus::issued) return;
    if (status == CertificateStatus::pending)
        return account_log.info("Certificate status %{public}@", certificateStatusName(status));
    if (status == CertificateStatus::unknown)
        logUnexpectedEvent(UnexpectedEvent::unknownCertificateStatus, account->altQSID,
                           AccountServerBag().environment());
    account_log.error("### Certificate status %{public}@, removing current identity", certificateStatusName(status));
    state_.dbManager->setIdentity({}, state_.velmarID);
}

void SDVelmarIDAgent::dropInfoRequest() {
    if (const auto request = std::exchange(infoRequest_, nullptr)) request->invalidate();
}

// The common end of both steps. The connection date is set whatever the outcome, the successful
// one only without an error. A success also resets the throttle and marks the step as answered
// before the next step is taken, and startServerStep relies on that mark.
void SDVelmarIDAgent::handleServerTaskCompletion(AccountStep step, const Error& error) {
    state_.dbManager->setLastConnectionDate(now());
    if (!error) {
        state_.dbManager->setLastSuccessfulConnectionDate(now());
        SDVelmarIDThrottleReset();
        answeredSteps_.insert(step);
        return takeNextStep();
    }
    account_log.error("### Server task failed with error %@", error);
    if (!startsRetry(error.code)) return;
    if (error.code == velmarIDStatus::authenticationRequired) SDVelmarIDClearPNQTokenCache(state_.velmarID);
    ensureThrottledRetryTimerStarted(error);
}

// Without a failure the server has answered, but with what is due again.
void SDVelmarIDAgent::ensureThrottledRetryTimerStarted(const Error& failure) {
    // The first timer stays as it is: a later failure neither shortens nor extends it. Returning
    // here also keeps secondsUntilRetry from running, which would raise the back-off without a
    // retry having taken place.
    if (throttledRetryTimer_) return account_log.info("Throttled retry already scheduled");
    if (!state_.agentEnabled) return account_log.info("VXA disabled");
    // The limits hold for all sources of the delay, including one that the server suggests.
    const auto seconds = std::clamp<std::uint64_t>(secondsUntilRetry(failure), throttleSecondsMin, throttleSecondsMax);
    throttledRetryTimer_.emplace(dispatchQueue_, weakly(this, [](SDVelmarIDAgent& self) {
                                     account_log.info("Throttled retry timer fired");
                                     // Stopped before the state is verified, because a failure
                                     // during that pass could not schedule another retry while
                                     // this timer is still set.
                                     self.ensureThrottledRetryTimerStopped();
                                     self.verifyState();
                                 }));
    throttledRetryTimer_->arm(std::chrono::seconds(seconds));
    account_log.info("Started throttled retry timer with delay: %d seconds", seconds);
}

// Has effects besides its result: it advances either the count for repeated answers or the shared
// throttle, so call it just once for each timer that is started.
std::uint64_t SDVelmarIDAgent::secondsUntilRetry(const Error& failure) {
    // With a wrong clock this goes on for ever, and each answer resets the throttle. So it has a count of its own.
    if (!failure) return dueAgainSeconds_ = throttleSecondsAfter(dueAgainSeconds_);
    // A suggested delay of zero counts as none. A suggestion that is used leaves the throttle
    // untouched.
    if (const auto suggested = failure.userInfo.get(SFVelmarIDErrorUserInfoRetryDelaySecondsKey, std::uint64_t{0})) {
        account_log.info("Using server suggested delay of %d seconds", suggested);
        return suggested;
    }
    SDVelmarIDThrottleUpdate();
    // The throttle was moved on just above, so this is the time left until its new date. A date 90
    // seconds ahead gives 90, and a result of 0 is replaced by 3600.
    const auto seconds = metrics::clampTo<std::uint64_t>(SDVelmarIDThrottleCopyNextDate().secondsSince(now()));
    return seconds == 0 ? retrySecondsWithoutBackOff : seconds;
}

void SDVelmarIDAgent::ensureThrottledRetryTimerStopped() {
    if (!throttledRetryTimer_) return;
    throttledRetryTimer_.reset();
    account_log.info("Stopped throttled retry timer");
}
