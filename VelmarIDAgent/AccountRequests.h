#pragma once

#include "VelmarIDAgent/AccountStep.h"
#include "VelmarIDAgent/AgentState.h"
#include "VelmarIDAgent/SDVelmarIDIdentityRequest.h"
#include "VelmarIDAgent/ServerAnswers.h"

// Asks the account server for what the signed-in account lacks, one request of each kind at a time, and stores the
// answers. What there is stays until something is there that is good by this device's clock: the server's may be wrong.
// Lives on the main queue.
class AccountRequests {
public:
    using Completion = std::function<void(AccountStep step, const Error& error)>;

    AccountRequests(AgentState& state, Completion completion) : state_(state), completion_(std::move(completion)) {}

    void requestIdentity(const SFVelmarIDAccount& account);
    void requestInfo(const SFVelmarIDAccount& account);
    bool areRunning() const { return identityRequest_ || infoRequest_; }
    bool serverRefuses(const SFVelmarIDIdentity& identity) const {
        return refusedSerialNumber_ == identity.serialNumber;
    }
    void drop();  // their answers count no longer

private:
    void handleReceivedCertificateToken(const std::string& token, const Keychain::Reference& privateKey);
    Result<void> handleReceivedIdentity(const Result<SFVelmarIDIdentity>& identity);
    void dropIdentityRequest();
    Result<void> handleInfoResponse(const Result<Dictionary>& response, const std::string& serialNumber);
    void handleCertificateStatusUpdate(CertificateStatus status, const std::string& serialNumber);
    void dropInfoRequest();

    AgentState& state_;
    const Completion completion_;
    std::shared_ptr<SDVelmarIDIdentityRequest> identityRequest_;
    std::shared_ptr<SDVelmarIDServerTask> infoRequest_;
    std::optional<std::string> refusedSerialNumber_;
    Lifetime lifetime_;
};
