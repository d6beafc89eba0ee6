#pragma once

#include <map>

#include "vuvidir/SFMessages.h"
#include "vuvidir/SFNearbyClient.h"
#include "vuvidir/nearby/SessionRequests.h"

// What SFService and SFSession have in common: their messages, which all kinds of keep one order. What is sent while
// the activation is under way waits for it. A send completes once, when the peer's agent has the message or cannot get
// it. A request ends once: with its response, with the session, or after 30 s with kSFStatusTimeout.
class SFSessionEndpoint : public SFNearbyClient, protected SFSessionListener {
public:
    using ResponseHandler = std::function<void(Result<SFResponseMessage>)>;
    using ObjectResponseHandler = std::function<void(Error, Dictionary header, Dictionary object)>;
    using ObjectResponder = std::function<void(std::int64_t status, Dictionary header, Dictionary object)>;

    std::function<void(const SFEventMessage&)> eventMessageHandler;
    std::function<void(const SFRequestMessage&)> requestMessageHandler;
    std::function<void(const SFSessionInfo&, const Dictionary& object)> receivedObjectHandler;
    // The responder is for this object's queue, and may be kept.
    std::function<void(const SFSessionInfo&, const Dictionary& header, const Dictionary& object, ObjectResponder)>
        receivedRequestHandler;
    Completion errorHandler;

    void sendEvent(const SFEventMessage& event, Completion done = {});
    void sendRequest(const SFRequestMessage& request, ResponseHandler responded);
    void sendResponse(const SFResponseMessage& response, Completion done = {});

protected:
    // Once in its life.
    void activate(const std::function<void(SFSessionRequests&, SFSessionRequests::Listener, SFSessionRequests::Done)>&,
                  Completion completion);
    bool isActive() const { return stage_ == Stage::active; }
    bool isActivationAsked() const { return stage_ != Stage::idle; }
    void request(std::function<void(SFSessionRequests&)> call);  // nothing after invalidate()
    SFSessionRequests::Done doneFor(Completion done) const;
    SFSessionRequests::Listener listener() { return line().exported<SFSessionListener>(*this); }

    void sendObjectTo(std::uint64_t sessionID, Dictionary object, Completion done);
    void sendObjectRequestTo(std::uint64_t sessionID, Dictionary header, Dictionary object,
                             ObjectResponseHandler responded);

    void messageReceived(std::uint64_t sessionID, nearby::Message message) final;
    void showPIN(std::string) override {}
    void hidePIN() override {}
    void promptForPIN(std::uint32_t, int) override {}

    std::map<std::uint64_t, SFSessionInfo> sessions_;  // those that run

private:
    enum class Stage { idle, activating, active, failed };

    void send(SFRecipients recipients, nearby::Message message, Completion done);
    void ask(std::uint64_t sessionID, nearby::Message message, std::function<void(nearby::Message, Error)> responded);

    Stage stage_ = Stage::idle;
    std::vector<std::function<void(SFSessionRequests&)>> waiting_;
};
