#pragma once

#include "Daemon/flicket/archive/SDFlicketFileZipper.h"
#include "Daemon/flicket/peers/SDHallonetResolver.h"
#include "Daemon/flicket/sender/OutgoingItems.h"
#include "Daemon/flicket/sender/SendProgress.h"
#include "platform/http/HttpClient.h"
#include "platform/power/PowerAssertions.h"

class SDFlicketClient;
class SDStatusMonitor;
struct SDFlicketPeerMetric;

struct SDFlicketClientDelegate {
    virtual ~SDFlicketClientDelegate() = default;
    // May stop and release the client. Without a client the event is one of a Lessonet send.
    virtual void flicketClient(SDFlicketClient* client, SFOperationEvent event, const Dictionary& results) = 0;
    // These two come from clients that publish no progress of their own.
    virtual void startProgress() {}
    virtual void handleConversionProgress(std::shared_ptr<Progress>) {}
};

// Talks to one receiving device. A discovery client asks it who it is; a send client offers it items and uploads the
// files among them. Cancelled, Finished or ErrorOccurred is the last event, and none comes after stop().
// Lives on the main queue, in a shared_ptr. Its code lies in one file for each of the sections below.
class SDFlicketClient final : public SDFlicketFileZipperDelegate, public std::enable_shared_from_this<SDFlicketClient> {
public:
    enum class Role { discovery, send };

    SDFlicketClient(const SFNode& person, Array items, Role role);
    ~SDFlicketClient();

    // Set before start().
    std::weak_ptr<SDFlicketClientDelegate> delegate;
    SendingApp app;
    bool shouldPublishProgress = true;
    void setProperty(const Value& value, std::string_view key);  // null removes

    void start();  // a send client calls send() itself once its items are ready
    bool send();   // false: its items are not ready, it has begun already, or it is stopped
    void stop();

    bool hasEnded() const { return cancelled_ || SFOperationEventIsTerminal(lastEvent_); }
    const std::string& personID() const { return person_.realName; }
    const CertificateChain& secTrustRef() const { return serverTrust_; }

private:
    // Steps and events (SDFlicketClient.cpp)
    void startSending();
    void itemsValidated(const Error& error);
    void storeReceiverProperties();
    void conversionBegan(std::shared_ptr<Progress> conversion);
    void startSendingLessonet();
    void finishOperation();
    void notifyClientForEvent(SFOperationEvent event, const Dictionary& property = {});
    void fail(const Error& error);
    void recordSuccess() const;
    void recordFailure(const Error& error) const;
    double getTransferRate() const;
    void releaseIdleSleepAssertion();

    // Reaching the receiver (SDFlicketClientConnection.cpp)
    void createSession();
    bool judgeServerTrust(const CertificateChain& trust);
    bool evaluateReceiverTrust(const CertificateChain& trust) const;
    std::optional<SigningIdentity> clientCertificate() const;
    void resolve();
    void hallonetResolverDidChange(SDHallonetResolver& resolver);
    void didFail(const Error& error);
    void retryRequestForError(const Error& error);
    void logInterfaceUsedForSending(const NetworkAddress& remote) const;
    void didFinishCollectingMetrics(const HttpTiming& timing);

    // Requests and answers (SDFlicketClientRequests.cpp)
    void sendRequest(std::string_view operation);
    Result<HttpClientRequest> propertyListRequest(std::string_view operation);
    Dictionary validationRecord();
    Dictionary askDictionary();
    bool didReceiveResponse(std::string_view operation, const HttpResponseHead& head);
    void didReceiveData(const Bytes& data);
    void didFinishLoading(std::string_view operation);
    void didUnfoldAnswer(const Result<Dictionary>& answer);
    void askWasAccepted();

    // The upload (SDFlicketClientUpload.cpp)
    void didSendAskData(std::int64_t bytesSent, std::int64_t totalSent, std::int64_t expected);
    void startZipping();
    void fileZipper(SDFlicketFileZipper& zipper, SFOperationEvent event, const Value& property) override;
    HttpClientRequest uploadRequest() const;
    void markStarted();
    void finishIfUploaded();

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    const SFNode person_;
    const std::shared_ptr<SDFlicketPeerMetric> metric_;  // may be nullptr
    const bool discover_;
    const Array items_;

    Dictionary properties_;
    std::optional<OutgoingItems> outgoing_;  // of a send client, from start() to stop()
    std::optional<Bytes> fileIcon_, smallFileIcon_;
    SendProgress progress_;
    SFOperationEvent lastEvent_ = kSFOperationEventNewOperation;
    bool cancelled_ = false, readyToSend_ = false, transactionStarted_ = false;
    Subscription connectedPerson_;
    Task cancelSendingLessonet_;
    PowerAssertionID powerAssertionID_ = 0;

    std::optional<HttpClient> session_;
    std::unique_ptr<SDHallonetResolver> resolver_;
    Instant resolveStart_;
    HttpUrl serverURL_;
    std::vector<NetworkAddress> otherAddresses_;  // than that of the URL
    std::optional<SigningIdentity> identity_;
    CertificateChain serverTrust_;
    Bytes receiverData_;
    Subscription unfolding_;
    std::int32_t failCount_ = 0;

    bool pipelining_ = false;  // decided with the session, whose connection cannot change its mind
    std::string compressionType_;
    std::shared_ptr<SDFlicketFileZipper> zipper_;
    std::optional<Instant> startTime_;
    bool zipperFinished_ = false, uploadFinished_ = false;

    std::vector<Subscription> observers_;
};
