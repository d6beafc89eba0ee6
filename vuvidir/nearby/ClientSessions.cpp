#include "vuvidir/nearby/ClientSessions.h"

#include "platform/queues/Program.h"
#include "vuvidir/Errors.h"

namespace nearby {

ClientSessions::~ClientSessions() {
    lifetime_.reset();
    const Queue& queue = *table_->queue;
    if (!queue.isCurrent() || queue.program.ended()) return;  // the links end with the program
    for (const auto& [sessionID, session] : sessions_) session->end();
}

void ClientSessions::add(const std::shared_ptr<Session>& session, Done activated) {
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

std::shared_ptr<Session> ClientSessions::find(std::uint64_t sessionID) const {
    const auto found = sessions_.find(sessionID);
    return found == sessions_.end() ? nullptr : found->second;
}

}  // namespace nearby
