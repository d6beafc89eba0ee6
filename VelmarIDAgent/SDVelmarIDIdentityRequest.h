#pragma once

#include "VelmarIDAgent/SDVelmarIDServerTask.h"
#include "platform/queues/Timer.h"
#include "vuvidir/SFVelmarIDIdentity.h"

// Gets an account a signing identity: makes a key, has the account server certify it, fetches the certificate and puts
// all into the keychain. Made with std::make_shared, set up, activated once and answered once, on its queue;
// activate() and invalidate() are for any.
//
// What a handler is given of the keychain's items is the owner's to remove; the request leaves no others behind.
class SDVelmarIDIdentityRequest : public std::enable_shared_from_this<SDVelmarIDIdentityRequest> {
public:
    // With both a token and a key it takes up an earlier request, and fetches at once.
    explicit SDVelmarIDIdentityRequest(std::string velmarID, std::string certificateToken = {},
                                       Keychain::Reference privateKeyPersistentReference = {});

    void activate();
    void invalidate();

    const std::string velmarID;
    std::shared_ptr<Queue> dispatchQueue = SFMainQueue();
    std::function<void(Result<SFVelmarIDIdentity>)> responseHandler;
    // Optional; comes whenever the server has accepted a signing request.
    std::function<void(const std::string& token, const Keychain::Reference& privateKey)> certificateTokenHandler;

private:
    using Step = void (SDVelmarIDIdentityRequest::*)();
    using AnswerHandler = void (SDVelmarIDIdentityRequest::*)(const Result<Dictionary>&);

    void activateOnQueue();
    void invalidateOnQueue();

    void sendCreateCertificateRequest();
    void handleCertificateCreateResponse(const Result<Dictionary>& info);
    Result<void> storePrivateKey();
    void scheduleCreateRetry();

    void sendFetchCertificateRequest();
    void handleCertificateFetchResponse(const Result<Dictionary>& info);
    bool answersThisRequest(const Dictionary& info);
    void handleCertificateFetchResponseError(const Error& error);
    void scheduleFetchRetry(std::uint32_t seconds);
    void scheduleFetch(std::uint32_t seconds);

    Result<SFVelmarIDIdentity> handleReceivedCertificate(const Dictionary& info) const;
    Result<void> addToKeychain(SFVelmarIDIdentity& identity, const Certificate& certificate,
                               const Certificate& intermediate) const;

    void startTask(SDVelmarIDServerTask::Type type, Dictionary body, AnswerHandler handler);
    void dropTask();
    void after(std::uint32_t seconds, Step step);
    void respond(Result<SFVelmarIDIdentity> result);

    bool activated_ = false, invalidated_ = false;
    std::string altQSID_, certificateToken_;
    std::optional<PrivateKey> privateKey_;  // with its signing request, made once
    std::string csrPEM_;
    Keychain::Reference privateKeyPersistentReference_;
    bool ownsStoredKey_ = false;
    int createRetryCount_ = 0, fetchRetryCount_ = 0;

    // The request waits for one of these at a time.
    std::shared_ptr<SDVelmarIDServerTask> task_;
    std::optional<Timer> delayTimer_;
};
