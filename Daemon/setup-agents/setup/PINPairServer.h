#pragma once

#include "vuvidir/SFPINPairSession.h"

// Lets a peer pair with this device by a PIN, one at a time: a request with a new session identifier ends the session
// that runs. The PIN is shown to nobody. Lives on the agent's queue.
class PINPairServer {
public:
    explicit PINPairServer(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    void ensureServerStarted();  // also after an activation that has failed
    void ensureServerStopped();
    std::string state() const;

private:
    void pinPairHandleRequest(const SFRequestMessage& request);
    void startSession(const Uuid& identifier);
    void endSession();

    const std::shared_ptr<Queue> queue_;
    std::shared_ptr<SFService> pinPairService_;
    std::optional<SFPINPairSession> pinPairSession_;
    Uuid pinPairUUID_;
};
