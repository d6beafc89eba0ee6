#include "VelmarIDAgent/SDVelmarIDIdentityRequest.h"

#include <cmath>

#include "Daemon/status/AccountLog.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "VelmarIDAgent/ServerAnswers.h"
#include "platform/crypto/CertificateAuthority.h"
#include "vuvidir/SFVelmarIDTrust.h"

namespace {

constexpr int retriesMax = 3;
constexpr std::uint32_t usualFetchDelay = 60, fetchRetryDelayMax = 7200, createRetryDelay = 5;  // seconds
constexpr double expiryDiscrepancyMax = 30 * Date::secondsPerDay, intermediateWarningTime = 90 * Date::secondsPerDay;

std::uint32_t fetchDelayIn(const Dictionary& values, std::string_view key) {
    const auto seconds = values.get(key, std::uint32_t{0});
    return seconds == 0 ? usualFetchDelay : seconds;
}

bool holdsCertificate(const Dictionary& info) {
    return info.contains(infoKey::certificateExpirationDate) && info.contains(infoKey::certificatePEM) &&
           info.contains(infoKey::certificateSerialNumber) && info.contains(infoKey::intermediateCertificate);
}

void warnOfOddDates(const Certificate& certificate, const Certificate& intermediate, Date answeredExpiry, Date now) {
    if (std::abs(certificate.notAfter().secondsSince(answeredExpiry)) > expiryDiscrepancyMax)
        account_log.error(
            "### Large certificate expiration date discrepancy. Certificate=%{public}@; Response=%{public}@",
            certificate.notAfter(), answeredExpiry);
    if (const double left = intermediate.notAfter().secondsSince(now); left < intermediateWarningTime)
        account_log.error(
            "### Intermediate certificate expiration date warning: expiration date: %{public}@, time interval since "
            "now: %lf",
            intermediate.notAfter(), left);
}

}  // namespace

SDVelmarIDIdentityRequest::SDVelmarIDIdentityRequest(std::string velmarID, std::string certificateToken,
                                                     Keychain::Reference privateKeyPersistentReference)
    : velmarID(std::move(velmarID)),
      certificateToken_(std::move(certificateToken)),
      privateKeyPersistentReference_(std::move(privateKeyPersistentReference)) {}

void SDVelmarIDIdentityRequest::activate() {
    dispatchQueue->async([self = shared_from_this()] { self->activateOnQueue(); });
}

void SDVelmarIDIdentityRequest::invalidate() {
    dispatchQueue->async([self = shared_from_this()] { self->invalidateOnQueue(); });
}

void SDVelmarIDIdentityRequest::activateOnQueue() {
    if (activated_) return account_log.error("### Already activated");
    if (invalidated_) return account_log.error("### Object invalidated");
    account_log.info("Activate");
    activated_ = true;
    if (velmarID.empty()) return respond(SFStatusError(kSFStatusParameter));
    if (certificateToken_.empty() || privateKeyPersistentReference_.empty()) return sendCreateCertificateRequest();
    account_log.info("Certificate token and private key reference are available, skip create request");
    sendFetchCertificateRequest();
}

void SDVelmarIDIdentityRequest::invalidateOnQueue() {
    if (std::exchange(invalidated_, true)) return account_log.error("### Object invalidated");
    account_log.info("Invalidate");
    delayTimer_.reset();
    dropTask();
    if (activated_) respond(SFStatusError(velmarIDStatus::cancelled));
}

void SDVelmarIDIdentityRequest::sendCreateCertificateRequest() {
    if (!privateKey_) {
        if (!SDStatusMonitor::sharedMonitor()->deviceWasUnlockedOnce())
            return respond(SFStatusError(velmarIDStatus::notUnlockedOnce));
        privateKey_ = PrivateKey::generate();
        csrPEM_ = makeSigningRequest(*privateKey_, velmarID);
        privateKeyPersistentReference_.clear();
    }
    startTask(SDVelmarIDServerTask::Type::createCertificate, {{"csr", csrPEM_}},
              &SDVelmarIDIdentityRequest::handleCertificateCreateResponse);
}

void SDVelmarIDIdentityRequest::handleCertificateCreateResponse(const Result<Dictionary>& info) {
    if (!info) {
        account_log.error("### Create Certificate request failed with error %@", info.error());
        return respond(info.error());
    }
    altQSID_ = info->get(infoKey::altQSID, "");
    certificateToken_ = info->get(infoKey::certificateToken, "");
    if (altQSID_.empty() || certificateToken_.empty()) return respond(SFStatusError(velmarIDStatus::response));
    if (const Error error = storePrivateKey().error()) return respond(error);

    scheduleFetch(fetchDelayIn(*info, infoKey::delay));
    if (!certificateTokenHandler) return;
    ownsStoredKey_ = false;
    certificateTokenHandler(certificateToken_, privateKeyPersistentReference_);
}

// Not before the server has accepted the key, so that attempts which fail leave nothing behind.
Result<void> SDVelmarIDIdentityRequest::storePrivateKey() {
    if (!privateKeyPersistentReference_.empty()) return {};
    privateKeyPersistentReference_ = TRY(Keychain().addPrivateKey(velmarID, *privateKey_));
    ownsStoredKey_ = true;
    return {};
}

void SDVelmarIDIdentityRequest::scheduleCreateRetry() {
    account_log.info("Scheduling create retry %d with delay %u seconds.", ++createRetryCount_, createRetryDelay);
    account_log.info("Start create certificate delay timer for %ld seconds", createRetryDelay);
    after(createRetryDelay, &SDVelmarIDIdentityRequest::sendCreateCertificateRequest);
}

void SDVelmarIDIdentityRequest::sendFetchCertificateRequest() {
    startTask(SDVelmarIDServerTask::Type::fetchCertificate, {{"certificateToken", certificateToken_}},
              &SDVelmarIDIdentityRequest::handleCertificateFetchResponse);
}

void SDVelmarIDIdentityRequest::handleCertificateFetchResponse(const Result<Dictionary>& info) {
    if (!info) return handleCertificateFetchResponseError(info.error());
    const CertificateStatus status = certificateStatusIn(*info);
    if (!answersThisRequest(*info) || (status == CertificateStatus::issued && !holdsCertificate(*info)))
        return handleCertificateFetchResponseError(SFStatusError(velmarIDStatus::response));
    if (status == CertificateStatus::issued) return respond(handleReceivedCertificate(*info));

    account_log.error("### Certificate status %d/%{public}@", status, certificateStatusName(status));
    const bool pending = status == CertificateStatus::pending;
    if ((pending ? fetchRetryCount_ : createRetryCount_) >= retriesMax)
        return respond(SFVelmarIDError(velmarIDStatus::retriesUsedUp));
    pending ? scheduleFetchRetry(fetchDelayIn(*info, infoKey::delay)) : scheduleCreateRetry();
}

// A request that was taken up learns its account from the first answer.
bool SDVelmarIDIdentityRequest::answersThisRequest(const Dictionary& info) {
    const std::string answered = info.get(infoKey::altQSID, "");
    if (altQSID_.empty()) altQSID_ = answered;
    return !answered.empty() && answered == altQSID_ && info.get(infoKey::certificateToken, "") == certificateToken_;
}

void SDVelmarIDIdentityRequest::handleCertificateFetchResponseError(const Error& error) {
    account_log.error("### Fetch Certificate request failed with error %@", error);
    if (error.code != velmarIDStatus::response || fetchRetryCount_ >= retriesMax) return respond(error);
    scheduleFetchRetry(fetchDelayIn(error.userInfo, SFVelmarIDErrorUserInfoRetryDelaySecondsKey));
}

void SDVelmarIDIdentityRequest::scheduleFetchRetry(std::uint32_t seconds) {
    seconds = std::min(seconds, fetchRetryDelayMax);
    account_log.info("Scheduling fetch retry %d with delay %u seconds.", ++fetchRetryCount_, seconds);
    scheduleFetch(seconds);
}

void SDVelmarIDIdentityRequest::scheduleFetch(std::uint32_t seconds) {
    account_log.info("Start fetch certificate delay timer for %ld seconds", seconds);
    after(seconds, &SDVelmarIDIdentityRequest::sendFetchCertificateRequest);
}

Result<SFVelmarIDIdentity> SDVelmarIDIdentityRequest::handleReceivedCertificate(const Dictionary& info) const {
    const Certificate certificate = TRY(Certificate::fromPem(info.get(infoKey::certificatePEM, "")));
    const Certificate intermediate = TRY(Certificate::fromPem(info.get(infoKey::intermediateCertificate, "")));
    TRY(SFVelmarIDVerifyCertificateChainSync({certificate, intermediate}));
    account_log.info("Received certificates are trusted.");

    const Date now = dispatchQueue->engine.wallTime(), expiry = info.get(infoKey::certificateExpirationDate, Date());
    warnOfOddDates(certificate, intermediate, expiry, now);
    const std::string commonName = TRY(SFVelmarIDCommonNameForCertificate(certificate));
    if (!commonName.starts_with(SFVelmarIDCommonNamePrefix)) {
        account_log.error("### Common name %@ has unexpected prefix", commonName);
        return SFStatusError(velmarIDStatus::unexpectedCommonName);
    }

    SFVelmarIDIdentity identity{.velmarID = velmarID,
                                .altQSID = altQSID_,
                                .accountIdentifier = commonName,
                                .serialNumber = info.get(infoKey::certificateSerialNumber, ""),
                                .intermediateCertificateSerialNumber = intermediate.serialNumber(),
                                .certificateExpirationDate = expiry,
                                .intermediateCertificateExpirationDate = intermediate.notAfter(),
                                .privateKeyPersistentReference = privateKeyPersistentReference_,
                                .lastValidationAttemptDate = now,
                                .lastValidationDate = now,
                                .modificationDate = now};
    if (const Error error = addToKeychain(identity, certificate, intermediate).error()) {
        SFVelmarIDRemoveKeychainItem(identity.certificatePersistentReference);
        return error;
    }
    return identity;
}

Result<void> SDVelmarIDIdentityRequest::addToKeychain(SFVelmarIDIdentity& identity, const Certificate& certificate,
                                                      const Certificate& intermediate) const {
    identity.certificatePersistentReference =
        TRY(Keychain().addCertificate(velmarID, "Velmar ID authorization certificate for " + velmarID, certificate));
    account_log.info("Added certificate for %@ to keychain", velmarID);
    identity.intermediateCertificatePersistentReference =
        TRY(Keychain().addCertificate(velmarID, "Velmar ID authorization intermediate certificate", intermediate));
    account_log.info("Added intermediate certificate for %@ to keychain", velmarID);
    return {};
}

void SDVelmarIDIdentityRequest::startTask(SDVelmarIDServerTask::Type type, Dictionary body, AnswerHandler handler) {
    dispatchQueue->assertCurrent();
    task_ = std::make_shared<SDVelmarIDServerTask>(type, velmarID, std::move(body));
    task_->dispatchQueue = dispatchQueue;
    task_->responseHandler = weakly(this, [handler](SDVelmarIDIdentityRequest& self, const Result<Dictionary>& info) {
        self.dropTask();
        (self.*handler)(info);
    });
    task_->activate();
}

void SDVelmarIDIdentityRequest::dropTask() {
    if (const auto task = std::exchange(task_, nullptr)) {
        task->responseHandler = nullptr;
        task->invalidate();
    }
}

void SDVelmarIDIdentityRequest::after(std::uint32_t seconds, Step step) {
    delayTimer_.emplace(dispatchQueue, weakly(this, [step](SDVelmarIDIdentityRequest& self) { (self.*step)(); }));
    delayTimer_->arm(std::chrono::seconds(seconds));
}

void SDVelmarIDIdentityRequest::respond(Result<SFVelmarIDIdentity> result) {
    if (std::exchange(ownsStoredKey_, false) && !result) SFVelmarIDRemoveKeychainItem(privateKeyPersistentReference_);
    if (const auto handler = std::exchange(responseHandler, nullptr)) handler(std::move(result));
}
