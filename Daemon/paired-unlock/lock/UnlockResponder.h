#pragma once

#include "Daemon/paired-unlock/SDUnlockSessionManager.h"
#include "Daemon/paired-unlock/lock/Wrist.h"

// The locked watch's side of an unlock. It is the key store that opens the key bag, at the last step. Lives on the main
// queue; owned by the lock manager.
class UnlockResponder {
public:
    UnlockResponder(SDUnlockSessionManager& manager, const Wrist& wrist);

    void handleSessionKeyExchangeRequest(ByteView data);
    void handleSessionAuthToken(ByteView data);

    void reset();

    bool waitingForAuthToken() const { return waitingForAuthToken_; }
    const VKXSession& session() const { return unlockAuthSession_; }

private:
    void answerKey(const SDUnlockSessionKeyExchangeRequest& request);
    void sendKeyExchangeResponse(const std::optional<Bytes>& stepData, std::uint32_t sessionID);
    void sendSessionUnlockConfirmation(bool success, std::uint32_t sessionID);
    void giveUp(std::uint32_t sessionID, std::uint32_t resetReason);

    SDUnlockSessionManager& manager_;
    const Wrist& wrist_;
    std::optional<std::uint32_t> unlockSessionID_;
    bool waitingForAuthToken_ = false;
    VKXSession unlockAuthSession_;
    UnlockTimer unlockTimer_;
    LastSend lastSend_;
};
