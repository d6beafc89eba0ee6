#pragma once

#include "Daemon/flicket/archive/SDFlicketFileZipper.h"
#include "Daemon/flicket/sender/OutgoingItems.h"
#include "Daemon/flicket/sender/ReceiverLink.h"
#include "Daemon/flicket/sender/SendProgress.h"
#include "platform/power/PowerAssertions.h"

class SDFlicketClient;

struct SDFlicketClientDelegate {
    virtual ~SDFlicketClientDelegate() = default;
    // May stop and release the client. Without a client the event is one of a Lessonet send.
    virtual void flicketClient(SDFlicketClient* client, SFOperationEvent event, const Dictionary& results) = 0;
    // These two come from clients that publish no progress of their own.
    virtual void startProgress() {}
    virtual void handleConversionProgress(std::shared_ptr<Progress>) {}
};

// Offers items to one receiving device, and uploads the files among them. Cancelled, Finished or ErrorOccurred is the
// last event, and none comes after stop(). Lives on the main queue, in a shared_ptr. What it sends and gets lies in
// SDFlicketClientTransfer.cpp.
class SDFlicketClient final : public SDFlicketFileZipperDelegate, public std::enable_shared_from_this<SDFlicketClient> {
public:
    SDFlicketClient(const SFNode& person, Array items);
    ~SDFlicketClient();

    // Set before start().
    std::weak_ptr<SDFlicketClientDelegate> delegate;
    SendingApp app;
    bool shouldPublishProgress = true;
    void setProperty(const Value& value, std::string_view key);  // null removes

    void start();  // calls send() itself once the items are ready
    bool send();   // false: its items are not ready, it has begun already, or it is stopped
    void stop();

    bool wasAccepted() const { return accepted_; }
    bool hasEnded() const { return cancelled_ || SFOperationEventIsTerminal(lastEvent_); }
    const std::string& personID() const { return person_.realName; }

private:
    ReceiverLink::Events linkEvents();
    void startSending();
    void itemsValidated(const Error& error);
    void storeReceiverProperties();
    void conversionBegan(std::shared_ptr<Progress> conversion);
    void startSendingLessonet();
    void finishOperation();
    void didFail(const Error& error);
    void wakeReceiver();
    void lookWhetherReceiverHasLeft();
    void notifyClientForEvent(SFOperationEvent event, const Dictionary& property = {});
    void fail(const Error& error);
    void recordSuccess() const;
    void recordFailure(const Error& error) const;
    double getTransferRate() const;
    void releaseIdleSleepAssertion();

    void ask();
    Dictionary askDictionary();
    void didSendAskData(std::int64_t bytesSent, std::int64_t totalSent, std::int64_t expected);
    void askWasAccepted(const Dictionary& answer);
    void startZipping();
    void fileZipper(SDFlicketFileZipper& zipper, SFOperationEvent event, const Value& property) override;
    HttpClientRequest uploadRequest() const;
    void markStarted();
    void uploadHasArrived();
    void finishIfUploaded();

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    const SFNode person_;
    const Array items_;

    Dictionary properties_;
    std::optional<OutgoingItems> outgoing_;  // these two from start() to stop()
    std::optional<ReceiverLink> link_;
    std::optional<Bytes> fileIcon_, smallFileIcon_;
    SendProgress progress_;
    SFOperationEvent lastEvent_ = kSFOperationEventNewOperation;
    bool cancelled_ = false, readyToSend_ = false, transactionStarted_ = false;
    Subscription connectedPerson_;
    Task cancelSendingLessonet_;
    PowerAssertionID powerAssertionID_ = 0;
    int triesBeforeIdentified_ = 0;
    Subscription browsing_;  // until it has been reached: a handheld is awake only while somebody browses
    Timer departure_;        // of a receiver that is missing before it has been reached

    std::string compressionType_;
    std::shared_ptr<SDFlicketFileZipper> zipper_;
    std::optional<Instant> startTime_;
    bool accepted_ = false, zipperFinished_ = false, uploadFinished_ = false;

    std::vector<Subscription> observers_;
};
