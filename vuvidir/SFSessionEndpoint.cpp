#include "vuvidir/SFSessionEndpoint.h"

#include "vuvidir/Errors.h"

namespace {

using MessageKind = nearby::Message::Kind;

nearby::Message onWire(MessageKind kind, const SFMessage& message) {
    return {.kind = kind, .identifier = message.identifier, .header = message.headerFields, .body = message.bodyData};
}

SFMessage offWire(const SFSessionInfo& session, nearby::Message& message) {
    return {message.identifier, std::move(message.header), std::move(message.body),
            session.sessionID,  session.peerDevice,        session.proof};
}

}  // namespace

void SFSessionEndpoint::activate(
    const std::function<void(SFSessionRequests&, SFSessionRequests::Listener, SFSessionRequests::Done)>& call,
    Completion completion) {
    if (invalidated()) return;
    CHECK(stage_ == Stage::idle);
    stage_ = Stage::activating;
    call(*line().remote<SFSessionRequests>(), listener(), guard([this, completion](const Error& error) {
        stage_ = error ? Stage::failed : Stage::active;
        for (auto& waited : std::exchange(waiting_, {})) request(std::move(waited));
        tell(completion, error);
    }));
}

void SFSessionEndpoint::request(std::function<void(SFSessionRequests&)> call) {
    if (invalidated()) return;
    stage_ == Stage::activating ? waiting_.push_back(std::move(call)) : call(*line().remote<SFSessionRequests>());
}

SFSessionRequests::Done SFSessionEndpoint::doneFor(Completion done) const {
    return done ? guard(std::move(done)) : SFSessionRequests::Done();
}

void SFSessionEndpoint::send(SFRecipients recipients, nearby::Message message, Completion done) {
    request([this, recipients = std::move(recipients), message = std::move(message), done](auto& agent) mutable {
        agent.sessionSendMessage(std::move(recipients), std::move(message), doneFor(done));
    });
}

void SFSessionEndpoint::ask(std::uint64_t sessionID, nearby::Message message,
                            std::function<void(nearby::Message, Error)> responded) {
    request([=, this, message = std::move(message)](SFSessionRequests& agent) mutable {
        agent.sessionSendRequest(sessionID, std::move(message), guard(responded));
    });
}

void SFSessionEndpoint::sendEvent(const SFEventMessage& event, Completion done) {
    send({event.sessionID, event.deviceIDs}, onWire(MessageKind::event, event), std::move(done));
}

void SFSessionEndpoint::sendRequest(const SFRequestMessage& message, ResponseHandler responded) {
    const std::uint64_t sessionID = message.sessionID;
    ask(sessionID, onWire(MessageKind::request, message), [=, this](nearby::Message answer, const Error& error) {
        const auto session = sessionID ? sessions_.find(sessionID) : sessions_.begin();
        if (error || session == sessions_.end())
            return void(tell(responded, error ? error : SFStatusError(kSFStatusEnded)));
        SFResponseMessage response;
        static_cast<SFMessage&>(response) = offWire(session->second, answer);
        response.status = answer.status;
        tell(responded, std::move(response));
    });
}

void SFSessionEndpoint::sendResponse(const SFResponseMessage& response, Completion done) {
    nearby::Message message = onWire(MessageKind::response, response);
    message.request = response.requestNumber;
    message.status = response.status;
    send({response.sessionID}, std::move(message), std::move(done));
}

void SFSessionEndpoint::sendObjectTo(std::uint64_t sessionID, Dictionary object, Completion done) {
    send({sessionID}, {.kind = MessageKind::object, .object = std::move(object)}, std::move(done));
}

void SFSessionEndpoint::sendObjectRequestTo(std::uint64_t sessionID, Dictionary header, Dictionary object,
                                            ObjectResponseHandler responded) {
    ask(sessionID, {.kind = MessageKind::objectRequest, .header = std::move(header), .object = std::move(object)},
        [=, this](nearby::Message answer, Error error) {
            if (!error && answer.status != 0) error = SFStatusError(answer.status);
            tell(responded, error, std::move(answer.header), std::move(answer.object));
        });
}

void SFSessionEndpoint::messageReceived(std::uint64_t sessionID, nearby::Message message) {
    const auto found = sessions_.find(sessionID);
    if (found == sessions_.end()) return;
    const SFSessionInfo session = found->second;
    const std::uint64_t number = message.request;
    if (message.kind == MessageKind::event) {
        tell(eventMessageHandler, SFEventMessage{offWire(session, message), {}});
    } else if (message.kind == MessageKind::request) {
        tell(requestMessageHandler, SFRequestMessage{offWire(session, message), number});
    } else if (message.kind == MessageKind::object) {
        tell(receivedObjectHandler, session, message.object);
    } else if (message.kind == MessageKind::objectRequest) {
        const auto respond = [=, this](std::int64_t status, Dictionary header, Dictionary object) {
            send({sessionID}, {MessageKind::response, number, {}, status, std::move(header), std::move(object)}, {});
        };
        tell(receivedRequestHandler, session, message.header, message.object, guard(respond));
    }
}
