#pragma once

#include "Daemon/paired-unlock/SDUnlockSessionManager.h"

enum SDUnlockKeyUnlockingState {
    SDUnlockKeyUnlockingStateIdle,
    SDUnlockKeyUnlockingStateEphemeralResponse,  // the request is sent
    SDUnlockKeyUnlockingStateAuthConfirmation,   // the token is sent
};
std::string_view stringForState(SDUnlockKeyUnlockingState state);

// One attempt.
struct SDUnlockSessionRecord {
    Bytes keyData;  // its first step, kept for sending again
    std::uint32_t unlockSessionID = 0;
    Instant expireTime;

    std::string description() const;
};

// The phone's side of unlocking the watch. The first attempt proves itself with the escrow secret, each later one with
// the token that the one before has left; where that fails the secret gets one more try. Lives on the main queue; owned
// by the key manager.
class RemoteUnlock {
public:
    explicit RemoteUnlock(SDUnlockSessionManager& manager);

    void keyBagDidUnlock();
    void screenDidUnlock();

    void handleSessionKeyExchangeResponse(ByteView data);
    void handleUnlockConfirmation(ByteView data);
    void handleResetState(ByteView data);

    void reset();               // ends the attempt
    void resetAndClearState();  // and the next one begins with the escrow secret

    SDUnlockKeyUnlockingState unlockingState() const { return unlockingState_; }
    const VKXSession& session() const { return unlockAuthSession_; }

    bool useEscrowRecord = true;
    bool remoteDeviceLocked = true;  // as far as we know

private:
    bool startUnlockIfNeeded();
    void initiateRemoteUnlock();
    void beginAttempt();
    VKXSession openSession();
    void sendSessionKeyExchangeRequest();
    void answerKey(const SDUnlockSessionKeyExchangeResponse& response);
    void sendSessionAuthenticationToken(const Bytes& token, std::uint32_t sessionID);
    void retryWithEscrowRecord();
    void giveUp(std::uint32_t sessionID, std::uint32_t resetReason);
    void giveUpKeys();
    void setUnlockingState(SDUnlockKeyUnlockingState state);
    SDUnlockSessionManager::ErrorHandler resetOnFailure();

    SDUnlockSessionManager& manager_;
    SDUnlockKeyUnlockingState unlockingState_ = SDUnlockKeyUnlockingStateIdle;
    std::optional<SDUnlockSessionRecord> sessionRecord_;  // unless idle
    bool unlockingForKeybagUnlock_ = false;
    VKXSession unlockAuthSession_;
    UnlockTimer unlockTimer_;
    LastSend lastSend_;
};
