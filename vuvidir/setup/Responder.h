#pragma once

#include "platform/affinor/AffinorFileTransferSession.h"
#include "vuvidir/SFService.h"
#include "vuvidir/setup/DialogueMessages.h"

namespace setup {

// The end of a dialogue at the device that is set up or repaired. Anybody near may read its label and try the code; all
// else is for one session at a time, the first that is proven. What that brings is held in memory until it finishes.
// Lives on its queue.
class Responder {
public:
    using Files = std::map<std::string, Bytes>;  // by plain names

    // What the device does. Errors go to the peer, and end its session.
    struct Owner {
        virtual ~Owner() = default;

        virtual Result<void> admit(const SFSessionInfo& session) = 0;
        virtual Result<Report> takeStep(std::uint32_t event) = 0;
        virtual Result<void> keep(const Settings& settings, const Files& files) = 0;  // all of it, or nothing

        virtual void speakCode() {}
        virtual void receivedAppEvent(const Dictionary&) {}
        virtual void secured() {}
        virtual void failed(const Error&) {}  // the session that it had taken did not finish
    };

    Responder(Kind kind, std::shared_ptr<Queue> queue, Owner& owner);

    SFService service;  // the owner gives it an action or a PIN policy, and activates it

    bool hasSession() const { return taken_ != nullptr; }
    void endSession(const Error& reason);
    void askToTypeCode();

    // What the service's handler calls.
    void handle(const SFSessionInfo& session, const Dictionary& request, const SFService::ObjectResponder& respond);

private:
    struct Taken {  // until it is secured, the last that has begun
        std::uint64_t sessionID;
        Uuid peer;
        AffinorFileTransferSession transfer;
        Files files{};
        bool secured = false;
    };

    bool hasTaken(const SFSessionInfo& session) const { return taken_ && taken_->sessionID == session.sessionID; }
    Result<void> check(const SFSessionInfo& session, const Request& request);
    Result<void> take(const SFSessionInfo& session);
    Result<Report> perform(const SFSessionInfo& session, const Request& request);
    void noteProof(const SFSessionInfo& session);
    void release(const Error& reason);

    const Kind kind_;
    Owner& owner_;
    std::unique_ptr<Taken> taken_;
};

}  // namespace setup
