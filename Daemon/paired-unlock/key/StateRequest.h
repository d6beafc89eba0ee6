#pragma once

#include "Daemon/paired-unlock/SDUnlockSessionManager.h"

// Asks the watch whether it has unlocking on. A second request joins the running one. Lives on the main queue; owned by
// the key manager.
class StateRequest {
public:
    // Gets the watch's word before the clients get their answer.
    using Synchronise = std::function<void(bool enabledOnWatch)>;

    StateRequest(SDUnlockSessionManager& manager, Synchronise syncUnlockEnabled);

    void unlockState(SFUnlockProtocol::StateReply reply);
    void handleUnlockStateResponse(ByteView data);

private:
    void sendStateRequest();
    void notifyUnlockStateWithState(const std::optional<SFUnlockState>& state, const Error& error);

    SDUnlockSessionManager& manager_;
    const Synchronise syncUnlockEnabled_;
    std::vector<SFUnlockProtocol::StateReply> stateHandlers_;
    Timer stateTimer_;
    LastSend lastSend_;
};
