#include "VelmarIDAgent/AccountRequests.h"

#include "Daemon/status/AccountLog.h"
#include "VelmarIDAgent/AccountMetrics.h"
#include "VelmarIDAgent/SDVelmarIDThrottle.h"
#include "platform/accounts/AccountServerBag.h"

namespace {

// Whether a request is still the one that the agent waits for. The answers of those that it has dropped come late.
template <class Request>
bool isCurrent(const std::weak_ptr<Request>& request, const std::shared_ptr<Request>& current) {
    return current && request.lock() == current;
}

}  // namespace

void AccountRequests::requestIdentity(const SFVelmarIDAccount& account) {
    if (identityRequest_) {
        account_log.info("Identity request already in progress");
        return completion_(AccountStep::requestIdentity, SFStatusError(velmarIDStatus::identityRequestInProgress));
    }
    account_log.info("Request identity for %@, certificate token %{public}s, private key persistent ref %{public}s",
                     account.velmarID, yesOrNo(!account.certificateToken.empty()),
                     yesOrNo(!account.privateKeyPersistentReference.empty()));
    identityRequest_ = std::make_shared<SDVelmarIDIdentityRequest>(account.velmarID, account.certificateToken,
                                                                   account.privateKeyPersistentReference);
    state_.update(&AgentState::Snapshot::identityRequestRunning, true);

    const std::weak_ptr request = identityRequest_;
    identityRequest_->certificateTokenHandler =
        lifetime_.guard([this, request](const std::string& token, const Keychain::Reference& privateKey) {
            if (isCurrent(request, identityRequest_)) return handleReceivedCertificateToken(token, privateKey);
            state_->dbManager->discardKeychainItems({privateKey});
        });
    identityRequest_->responseHandler = lifetime_.guard([this, request](const Result<SFVelmarIDIdentity>& identity) {
        if (isCurrent(request, identityRequest_))
            return completion_(AccountStep::requestIdentity, handleReceivedIdentity(identity).error());
        account_log.error("Outdated identity request received, ignoring");
        if (identity) state_->dbManager->discardKeychainItems(identity->keychainItems());
    });
    identityRequest_->activate();
}

void AccountRequests::handleReceivedCertificateToken(const std::string& token, const Keychain::Reference& privateKey) {
    state_->dbManager->setCertificateToken(token, privateKey, state_->velmarID);
    SDVelmarIDThrottleReset();
}

Result<void> AccountRequests::handleReceivedIdentity(const Result<SFVelmarIDIdentity>& identity) {
    dropIdentityRequest();
    // In this order, so that the account names the key at all times.
    state_->dbManager->setIdentity(TRY(identity), state_->velmarID);
    state_->dbManager->setCertificateToken({}, {}, state_->velmarID);
    return {};
}

void AccountRequests::dropIdentityRequest() {
    if (const auto request = std::exchange(identityRequest_, nullptr)) request->invalidate();
    state_.update(&AgentState::Snapshot::identityRequestRunning, false);
}

void AccountRequests::requestInfo(const SFVelmarIDAccount& account) {
    if (infoRequest_) {
        account_log.info("Info request already in progress");
        return completion_(AccountStep::requestInfo, statusError(velmarIDStatus::infoRequestInProgress));
    }
    account_log.info("Request info for %@", account.velmarID);
    const std::string serialNumber = account.identity ? account.identity->serialNumber : "";
    infoRequest_ = std::make_shared<SDVelmarIDServerTask>(
        SDVelmarIDServerTask::Type::getMyInfo, account.velmarID,
        getMyInfoBody(serialNumber, account.validationRecord ? account.validationRecord->identifier : ""));
    infoRequest_->responseHandler = lifetime_.guard(
        [this, request = std::weak_ptr(infoRequest_), serialNumber](const Result<Dictionary>& response) {
            if (!isCurrent(request, infoRequest_)) return account_log.error("Outdated info request received, ignoring");
            dropInfoRequest();
            const Error error = handleInfoResponse(response, serialNumber).error();
            if (error) account_log.fault("### Info request failed with error %@", error);
            completion_(AccountStep::requestInfo, error);
        });
    infoRequest_->activate();
}

Result<void> AccountRequests::handleInfoResponse(const Result<Dictionary>& response, const std::string& serialNumber) {
    const Dictionary info = TRY(response);
    auto status = CertificateStatus::unknown;
    if (!serialNumber.empty()) {
        if (const auto answered = info.get(infoKey::certificateSerialNumber, serialNumber); answered != serialNumber) {
            account_log.error("Response certSN %@ is different than the requested %@", answered, serialNumber);
            return SFStatusError(velmarIDStatus::serialNumberMismatch);
        }
        status = certificateStatusIn(info);
        if (status == CertificateStatus::unknown) account_log.error("No certificate status returned by server");
    }
    handleCertificateStatusUpdate(status, serialNumber);

    const auto record = SFVelmarIDValidationRecord::withDictionary(info);
    if (!record) {
        account_log.error("### SFVelmarIDParseValidationRecordData failed with error %d", record.error().code);
        return record.error();
    }
    account_log.info("Validation record for %@ is valid", state_->velmarID);
    state_->dbManager->setContactInfo(SFVelmarIDContactInfoWithDictionary(info), *record, state_->velmarID);
    return {};
}

void AccountRequests::handleCertificateStatusUpdate(CertificateStatus status, const std::string& serialNumber) {
    const auto account = state_->account(state_->velmarID);
    if (!account) return account_log.error("### No account for %@, cannot handle certificate status", state_->velmarID);
    if (status == CertificateStatus::issued) return;
    if (status == CertificateStatus::pending)
        return account_log.info("Certificate status %{public}@", certificateStatusName(status));
    if (status == CertificateStatus::unknown)
        logUnexpectedEvent(UnexpectedEvent::unknownCertificateStatus, account->altQSID,
                           AccountServerBag().environment());
    account_log.error("### Certificate status %{public}@, replacing current identity", certificateStatusName(status));
    refusedSerialNumber_ = serialNumber;
}

void AccountRequests::dropInfoRequest() {
    if (const auto request = std::exchange(infoRequest_, nullptr)) request->invalidate();
}

void AccountRequests::drop() {
    dropIdentityRequest();
    dropInfoRequest();
}
