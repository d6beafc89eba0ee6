#pragma once

#include "Daemon/core/OperationWorkers.h"
#include "Daemon/flicket/archive/SDFlicketFileZipper.h"
#include "platform/http/HttpServerConnection.h"
#include "platform/power/PowerAssertions.h"
#include "platform/queues/Timer.h"

class SDStatusMonitor;
struct SenderChecks;

// Serves one sender's connection: one "Discover", or one "Ask" and its "Upload". It finds out who the sender is, has
// its delegate ask the user, receives the archive into the transfer's folder and reports how that goes.
// Lives on the main queue; owned by its operation, which may let go of it inside any event.
class SDFlicketConnection final : public ReceiverWorker, public SDFlicketFileZipperDelegate {
public:
    explicit SDFlicketConnection(std::shared_ptr<HttpServerConnection> connection);
    ~SDFlicketConnection() override { stop(); }

    void setContactsOnly(bool contactsOnly) override { contactsOnly_ = contactsOnly; }
    void setSessionID(const std::string& sessionID) override { sessionID_ = sessionID; }
    void start() override;
    void schedule() override;

    void setDestination(const std::string& url) override;
    void setShouldExtractImagesFromStirpics(bool extract) override { shouldExtractImagesFromStirpics_ = extract; }
    void setReplyData(const std::optional<Bytes>& data) override;
    bool accept() override;

    // Declines a request that is still unanswered and releases everything at once; the HTTP connection sees to it that
    // the answer still leaves. Of a transfer that the user has not accepted nothing stays on the disk.
    void stop() override;

    void didCloseConnection();
    void fileZipper(SDFlicketFileZipper& zipper, SFOperationEvent event, const Value& property) override;

private:
    using Request = HttpServerConnection::Request;
    using Then = HttpServerConnection::Then;

    // In the order in which a transfer passes them.
    enum class AskState {
        none,
        reading,
        refused,  // unreadable, or not to be offered
        allowed,  // the user is about to be asked
        shown,
        accepted,
    };

    // Requests, answers and events (SDFlicketConnection.cpp)
    void didReceiveRequest(const Request& request);
    void enqueueBadResponseForRequest(const Request& request);
    void enqueueResponse(const Request& request, int code, Bytes body = {});
    void sendMessage(const Request& request, const Dictionary& message, HttpHeaders headers);
    void didSendResponse(const Request& request, int code);
    void didFailToSendResponse();
    void didReceiveError(const Error& error);
    void wirelessPowerChanged();
    bool followDiscoverableMode();
    void discoverableModeChanged();
    bool hasSenderInformation() const;
    std::size_t countOf(std::string_view key) const;
    void storeError(const Error& error);
    void notifyClientForEvent(SFOperationEvent event);
    void logMetricsForEvent(SFOperationEvent event) const;
    void silentlyCancelRequest();
    void releaseIdleSleepAssertion();
    void daemonEnds();

    // "Discover" and "Ask" (SDFlicketConnectionAsk.cpp)
    void readRequestBody(const Request& request);
    void parseRequestBody(Bytes body);
    void processRequest(const Dictionary& taken);
    Allowance::Claimant claimant();
    bool takeFrom(const std::shared_ptr<Allowance>& allowance, std::int64_t amount);
    void dropUnansweredQuestion();
    void cancelAndDecline(const Error& cause);
    SenderChecks senderChecks() const;
    bool verifySender(const SenderChecks& sender, const std::string& emailOrPhone);
    void handleDiscoverRequest();
    bool handleAskRequest(std::int64_t footprint);
    void decodeIcons();
    SFNodeRef createPersonForAskRequest(const SenderChecks& sender) const;
    bool allowAskRequestFromPerson(const SenderChecks& sender);
    void storeSenderProperties(const SenderChecks& sender);
    void adjustPropertiesForStirpics();
    void askUser();
    void handleAcceptance();
    void didSendAskResponse();
    void finishOperation(int step);

    // "Upload" (SDFlicketConnectionUpload.cpp)
    void receiveUpload();
    void storeUploadHeaders();
    bool thereIsEnoughFreeSpace() const;
    void refuseUploadForSpace();
    void startReceivingFile();
    Result<void> keepItemsIfWhole();
    void didSendUploadResponse();
    void finishWithItems(const Array& urls);
    void sendUploadResponse(int code, Bytes body = {});

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    const std::shared_ptr<PowerAssertions> powerAssertions_;
    std::shared_ptr<HttpServerConnection> connection_;  // until stop()
    std::string sessionID_;
    bool contactsOnly_ = false, shouldExtractImagesFromStirpics_ = false;

    Request discoverRequest_, askRequest_, uploadRequest_;      // while they are unanswered
    std::shared_ptr<const Bytes> requestData_;                  // until it is parsed
    std::vector<std::shared_ptr<const Bytes>> undecodedIcons_;  // until the user is asked
    AskState askState_ = AskState::none;
    bool discover_ = false, upload_ = false;  // such a request was taken
    bool delayedFinish_ = false;              // all has arrived: the sender may leave before the last event
    bool itemsAreKept_ = false;               // accepted and whole: it finishes whether or not the sender hears of it
    SFOperationEvent lastEvent_ = kSFOperationEventNewOperation;
    Dictionary properties_;
    SFNodeRef person_;
    std::optional<Instant> startTime_;

    std::optional<Path> destination_;        // the receive folder
    std::optional<Path> chosenDestination_;  // where the user wants the items instead
    std::shared_ptr<SDFlicketFileZipper> zipper_;
    Array receivedItems_;

    // What stop() gives back.
    PowerAssertionID powerAssertionID_ = 0;
    Subscription wirelessObserver_, modeObserver_, atExit_, transaction_, queueSuspension_, connectedEntry_;
    std::vector<Subscription> claims_;  // until the user accepts
    Timer uploadLimit_;
};
