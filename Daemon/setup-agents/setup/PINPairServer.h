#pragma once

#include "vuvidir/SFPINPairSession.h"

// Lets a peer pair with this device by a PIN, one at a time: a request with a new session identifier ends the session
// that runs. The PIN is shown to nobody. Lives on the agent's queue.
class PINPairServer {
public:
    explicit PINPairServer(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    void ensureStarted();  // also after an activation that has failed
    void ensureStopped();
    std::string state() const;

private:
    void handleRequest(const SFRequestMessage& request);
    void startSession(const Uuid& identifier);
    void endSession();

    const std::shared_ptr<Queue> queue_;
    std::shared_ptr<SFService> service_;
    std::optional<SFPINPairSession> session_;
    Uuid sessionIdentifier_;
};
