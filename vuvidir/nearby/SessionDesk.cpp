/*
 * Turns the calls of one client into calls on its OfferedService or its ClientSessions, whichever
 * its activation has set up. The two exclude each other: once either is there, another activation
 * is refused with kSFStatusParameter. Later calls look their session up with find(). If there is
 * none, a call that expects an answer gets kSFStatusNoConnection, and one that expects none is
 * dropped.
 */
#include "vuvidir/nearby/SessionDesk.h"

#include "vuvidir/Errors.h"

namespace nearby {

void SessionDesk::serviceActivate(std::string identifier, SFServiceSettings settings, Listener listener, Done done) {
    if (service_ || session_ || !listener) return done(SFStatusError(kSFStatusParameter));
    auto service = std::make_unique<OfferedService>(table_, identifier, listener);
    // The service is kept only if it opens. After a refusal the local pointer destroys it and
    // service_ stays empty, so the client may activate again.
    const Error refusal = service->open(identifier, settings).error();
    if (!refusal) service_ = std::move(service);
    done(refusal);
}

void SessionDesk::serviceUpdate(SFServiceSettings settings, Done done) {
    done(service_ ? service_->apply(settings).error() : SFStatusError(kSFStatusNotPrepared));
}

void SessionDesk::serviceEndSession(std::uint64_t sessionID, std::int32_t status) {
    if (const auto session = find(sessionID)) session->end(status ? SFStatusError(status) : Error());
}

void SessionDesk::sessionActivate(Uuid peer, std::string service, std::string contactIdentifier, Listener listener,
                                  Done done) {
    constexpr std::size_t identifierSizeMax = 256;
    if (service_ || session_ || !listener || peer == Uuid() || service.empty() || service.size() > identifierSizeMax)
        return done(SFStatusError(kSFStatusParameter));
    session_.emplace(table_, std::move(listener));
    // add() has to come before open(): a session may run its handlers and completions inside a
    // call, so it must be attached to the listener and to `done` by then.
    const std::shared_ptr<Session> session = table_->makeSession(peer);
    session_->add(session, std::move(done));
    session->open(std::move(service), std::move(contactIdentifier));
}

std::shared_ptr<Session> SessionDesk::find(std::uint64_t sessionID) const {
    if (service_) return service_->find(sessionID);
    // A client that has opened a session has just this one, so the identifier is ignored: 0 and 7
    // both find it. Once the list is empty, nothing is found.
    return session_ && !session_->all().empty() ? session_->all().begin()->second : nullptr;
}

void SessionDesk::sessionPairSetup(bool stayPaired, Done done) {
    const auto session = find(0);
    session ? session->pairSetup(stayPaired, done) : done(SFStatusError(kSFStatusNoConnection));
}

void SessionDesk::sessionTryPIN(std::string pin) {
    if (const auto session = find(0)) session->tryPIN(pin);
}

void SessionDesk::sessionSendMessage(SFRecipients recipients, Message message, Done done) {
    if (service_ && recipients.sessionID == 0) return service_->send(recipients, message, done);
    const auto session = find(recipients.sessionID);
    session ? session->send(message, done) : done(SFStatusError(kSFStatusNoConnection));
}

void SessionDesk::sessionSendRequest(std::uint64_t sessionID, Message request, kondu::Reply<Message, Error> response) {
    const auto session = find(sessionID);
    if (!session) return response.fail(SFStatusError(kSFStatusNoConnection));
    session->sendRequest(std::move(request), [response](Result<Message> answer) {
        answer ? response(*std::move(answer), {}) : response.fail(answer.error());
    });
}

void SessionDesk::observeDisconnections(std::shared_ptr<SFDisconnectionListener> listener, Done done) {
    if (!listener) return done(SFStatusError(kSFStatusParameter));
    // The assignment replaces the subscription of an earlier call, so a desk keeps one listener at
    // a time.
    disconnections_ =
        table_->connections.observe({.disconnected = [listener](const LinkInfo& link, const Error& error) {
            listener->peerDisconnected(link.peer, error);
        }});
    done({});
}

}  // namespace nearby
