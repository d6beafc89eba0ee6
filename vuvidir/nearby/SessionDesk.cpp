#include "vuvidir/nearby/SessionDesk.h"

#include <algorithm>

#include "platform/queues/Program.h"
#include "vuvidir/Errors.h"

namespace nearby {

SessionDesk::~SessionDesk() {
    lifetime_.reset();
    const Queue& queue = *table_->queue;
    if (!queue.isCurrent() || queue.program.ended()) return;  // the links end with the program
    for (const auto& [sessionID, session] : sessions_) session->end();
}

void SessionDesk::serviceActivate(std::string identifier, SFServiceSettings settings, Listener listener, Done done) {
    if (listener_ || !listener) return done(SFStatusError(kSFStatusParameter));
    Result<Subscription> service = table_->addService(identifier, std::bind_front(&SessionDesk::called, this));
    if (!service) return done(service.error());
    judge_ = std::make_shared<PinJudge>(
        table_->host.device, table_->pinTriesOf(identifier),
        PinJudge::Display{lifetime_.guard([this](const std::string& pin) { listener_->showPIN(pin); }),
                          lifetime_.guard([this] { listener_->hidePIN(); })});
    if (const Error error = apply(settings).error()) return done(error);
    listener_ = std::move(listener);
    service_ = *std::move(service);
    done({});
}

void SessionDesk::serviceUpdate(SFServiceSettings settings, Done done) {
    done(service_ ? apply(settings).error() : SFStatusError(kSFStatusNotPrepared));
}

Result<void> SessionDesk::apply(const SFServiceSettings& settings) {
    if (settings.action != action_) {
        const auto& advertise = table_->host.advertiseAction;
        if (!advertise) return SFStatusError(kSFStatusUnsupported);
        advertisement_ = settings.action.empty() ? Subscription() : TRY(advertise(settings.action));
        action_ = settings.action;
    }
    judge_->setPolicy(settings.pinPolicy);
    return {};
}

void SessionDesk::serviceEndSession(std::uint64_t sessionID, std::int32_t status) {
    if (const auto session = find(sessionID)) session->end(status ? SFStatusError(status) : Error());
}

Result<void> SessionDesk::called(const std::shared_ptr<Session>& session, const Dictionary& request) {
    if (sessions_.size() >= sessionsOfServiceMax && !makeRoomFor(*session)) return SFStatusError(kSFStatusNoResources);
    hold(session);
    session->accept(request, judge_);
    return {};
}

// One stranger could fill the service, so the newest session that nothing proves gives way to an own or paired device,
// and to another stranger if its peer has more of them.
bool SessionDesk::makeRoomFor(const Session& caller) {
    const auto isOwnOrPaired = [this](const Session& session) {
        const auto link = table_->connections.link(session.address.peer);
        return link && link->encrypted;
    };
    const auto countOf = [this](const Session& session) {
        return std::ranges::count_if(
            sessions_, [&](const auto& each) { return each.second->address.peer == session.address.peer; });
    };
    const auto newest = std::find_if(sessions_.rbegin(), sessions_.rend(), [&](const auto& each) {
        return !each.second->info().isProven() && !isOwnOrPaired(*each.second) &&
               (isOwnOrPaired(caller) || countOf(*each.second) > countOf(caller) + 1);
    });
    if (newest == sessions_.rend()) return false;
    std::shared_ptr(newest->second)->end(SFStatusError(kSFStatusNoResources));
    return true;
}

void SessionDesk::sessionActivate(Uuid peer, std::string service, std::string contactIdentifier, Listener listener,
                                  Done done) {
    constexpr std::size_t identifierSizeMax = 256;
    if (listener_ || !listener || peer == Uuid() || service.empty() || service.size() > identifierSizeMax)
        return done(SFStatusError(kSFStatusParameter));
    listener_ = std::move(listener);
    const std::shared_ptr<Session> session = table_->makeSession(peer);
    hold(session, std::move(done));
    session->open(std::move(service), std::move(contactIdentifier));
}

void SessionDesk::hold(const std::shared_ptr<Session>& session, Done activated) {
    const std::uint64_t sessionID = session->info().sessionID;
    const auto began = std::make_shared<bool>(false);
    sessions_[sessionID] = session;
    session->handlers = {
        .began = lifetime_.guard([=, this](const SFSessionInfo& info) {
            *began = true;
            listener_->sessionBegan(info);
            activated({});
        }),
        .secured = lifetime_.guard([this](const SFSessionInfo& info) { listener_->sessionSecured(info); }),
        .received =
            lifetime_.guard([=, this](const Message& message) { listener_->messageReceived(sessionID, message); }),
        .prompt =
            lifetime_.guard([this](std::uint32_t flags, int seconds) { listener_->promptForPIN(flags, seconds); }),
        .ended = lifetime_.guard([=, this](const Error& error) {
            sessions_.erase(sessionID);
            *began ? listener_->sessionEnded(sessionID, error)
                   : activated(error ? error : SFStatusError(kSFStatusEnded));
        }),
    };
}

std::shared_ptr<Session> SessionDesk::find(std::uint64_t sessionID) const {
    const auto found = service_ ? sessions_.find(sessionID) : sessions_.begin();
    return found == sessions_.end() ? nullptr : found->second;
}

void SessionDesk::sessionPairSetup(bool stayPaired, Done done) {
    const auto session = find(0);
    session ? session->pairSetup(stayPaired, done) : done(SFStatusError(kSFStatusNoConnection));
}

void SessionDesk::sessionTryPIN(std::string pin) {
    if (const auto session = find(0)) session->tryPIN(pin);
}

void SessionDesk::sessionSendMessage(SFRecipients recipients, Message message, Done done) {
    if (!service_ || recipients.sessionID != 0) {
        const auto session = find(recipients.sessionID);
        return session ? session->send(message, done) : done(SFStatusError(kSFStatusNoConnection));
    }
    const std::vector<Uuid>& peers = recipients.deviceIDs;
    std::vector<std::shared_ptr<Session>> chosen;
    for (const auto& [sessionID, session] : sessions_)
        if (session->hasBegun() &&
            (peers.empty() ? session->info().isProven() : std::ranges::count(peers, session->address.peer) > 0))
            chosen.push_back(session);
    if (chosen.empty()) return done(peers.empty() ? Error() : SFStatusError(kSFStatusNoConnection));

    // Only the first answer counts: the first failure, or the last success.
    const auto left = std::make_shared<std::size_t>(chosen.size());
    for (const auto& session : chosen)
        session->send(message, [left, done](const Error& error) {
            if (--*left == 0 || error) done(error);
        });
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
    disconnections_ =
        table_->connections.observe({.disconnected = [listener](const LinkInfo& link, const Error& error) {
            listener->peerDisconnected(link.peer, error);
        }});
    done({});
}

}  // namespace nearby
