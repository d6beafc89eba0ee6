#pragma once

#include "Daemon/core/OperationWorkers.h"
#include "Daemon/flicket/receiver/IncomingItems.h"
#include "Daemon/flicket/receiver/IncomingTransfer.h"
#include "platform/http/HttpServerConnection.h"
#include "platform/queues/Timer.h"

class SDStatusMonitor;
struct JudgedSender;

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
    void setReplyData(const std::optional<Bytes>& data) override { transfer_.userReplyData = data; }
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
    enum class State {
        idle,
        discovering,  // a "Discover" came, and nothing else may
        reading,      // an "Ask" came, and is not understood yet
        refused,      // it is unreadable, not to be offered, or has failed
        allowed,      // the user is about to be asked
        shown,
        accepted,
        finishing,  // all is here: the sender may leave before the last event
    };

    // Requests, answers and events (SDFlicketConnection.cpp)
    void didReceiveRequest(const Request& request);
    void enqueueBadResponseForRequest(const Request& request);
    // An answer says what follows once it has left.
    void respond(const Request& request, int code, Task whenSent, HttpHeaders headers = {}, Bytes body = {},
                 Then then = Then::goOn);
    void enqueueResponse(const Request& request, int code, Task whenSent, Bytes body = {});  // the last one
    void sendMessage(const Request& request, const Dictionary& message, Task whenSent, HttpHeaders headers = {});
    void didSendResponse(const Request& request, int code);
    void didFailToSendResponse();
    void didReceiveError(const Error& error);
    void wirelessPowerChanged();
    bool followDiscoverableMode();
    void discoverableModeChanged();
    void notifyClientForEvent(SFOperationEvent event);
    void notifyClientOfError();
    void logSuccess() const;
    void silentlyCancelRequest();
    void daemonEnds();

    // "Discover" and "Ask" (SDFlicketConnectionAsk.cpp)
    void makeFolderAndReadQuestion();
    void readRequestBody(const Request& request);
    void parseRequestBody(Bytes body);
    void processRequest(IncomingTransfer taken, const JudgedSender& sender, std::int64_t footprint);
    Allowance::Claimant claimant();
    template <class Kind>
    bool takeFrom(std::int64_t amount);
    void dropUnansweredQuestion();
    void cancelAndDecline(const Error& cause);
    void handleDiscoverRequest(const JudgedSender& sender);
    bool handleAskRequest(const JudgedSender& sender, std::int64_t footprint);
    void decodeIcon(std::optional<Bytes> IncomingTransfer::*icon);
    bool allowAskRequestFromPerson(const JudgedSender& sender) const;
    void storeSenderProperties(const JudgedSender& sender);
    void adjustPropertiesForStirpics();
    void askUser();
    void handleAcceptance();
    void didSendAskResponse();
    void finishOperation(int step);

    // "Upload" (SDFlicketConnection.cpp)
    void receiveUpload();
    void refuseUploadForSpace();
    void startReceivingFile();
    void didSendUploadResponse();
    void finishWithItems(const Array& urls);
    void sendUploadResponse(int code, Task whenSent, Bytes body = {});
    void failUpload(const Error& error, int code, Bytes body = {});

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    std::shared_ptr<HttpServerConnection> connection_;  // until stop()
    std::string sessionID_;
    bool contactsOnly_ = false, shouldExtractImagesFromStirpics_ = false;
    std::optional<Path> chosenDestination_;  // where the user wants the items instead of the receive folder

    State state_ = State::idle;
    SFOperationEvent lastEvent_ = kSFOperationEventNewOperation;
    IncomingTransfer transfer_;
    std::optional<IncomingItems> incoming_;  // from the "Ask" on
    std::optional<Instant> startTime_;

    Request discoverRequest_, askRequest_;  // while they are unanswered
    Request uploadRequest_;                 // until stop()
    std::map<Request, Task> whenSent_;
    std::vector<std::shared_ptr<const Bytes>> undecoded_;  // the request's body, and then its icons

    // What stop() gives back.
    std::vector<Subscription> untilStop_;
    std::vector<Subscription> claims_;  // until the user accepts
    Subscription idleSleepAssertion_;   // until the last answer
    Timer uploadLimit_;
};
