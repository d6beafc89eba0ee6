#pragma once

#include "Daemon/paired-unlock/lock/LockKeyTransfer.h"

// The watch's side of turning unlocking on: new long-term keys where it needs them, then the escrow record, for which
// it holds the passcode until the request ends. Every failure turns unlocking off. An answer that comes while no
// request runs takes the same road, so that its failure tells the phone. Lives on the main queue; owned by the lock
// manager.
class Enabling {
public:
    Enabling(SDUnlockSessionManager& manager, LockKeyTransfer& transfer);

    void enableUnlockWithDevice(std::string_view device, SecureBytes passcode, SFUnlockProtocol::FlagReply reply);
    void handleClassALongTermKeyResponse(ByteView data);
    void handleSetupSessionCreated(ByteView data);
    void handleSetupCreateRecord(ByteView data);
    void endRequest(std::string_view reason);  // if one runs
    void pairingEnded();                       // turns unlocking off also when no request runs

    bool hasKeyOutstanding() const { return !tempLongTermKey_.empty(); }
    const VKXSession& session() const { return setupAuthSession_; }

private:
    enum class Force { no, yes };

    void enableUnlockForcingLTKTransfer(Force force);
    bool retryWithNewKeys(std::string_view logLine);
    bool isForEarlierRequest(const proto::u32& sessionID) const;
    void handleEscrowSessionRequest(const SDUnlockSetupSessionCreated& created);

    void sendSetupRequest(const Bytes& key, std::uint32_t sessionID);
    void sendClassALongTermKeyRequest(std::uint32_t sessionID);
    void sendCreateEscrowSecretWithStepData(const Bytes& stepData, std::uint32_t sessionID);
    // Also answers the handler of the send that follows.
    SDUnlockSessionManager::ErrorHandler restartEnableTimerWithTimeout(Duration timeout,
                                                                       std::string_view failureFormat);

    void notifyEnableStateWithError(const Error& error);
    void reset();
    void failAndTellPhone(std::int64_t code, std::string_view text);

    SDUnlockSessionManager& manager_;
    LockKeyTransfer& transfer_;
    SFUnlockProtocol::FlagReply enableHandler_;  // while a request runs
    SecureBytes passcode_;
    Bytes tempLongTermKey_;
    std::uint32_t sessionID_ = 0;
    bool canRetrySetup_ = false, preventingExitForSetup_ = false;
    VKXSession setupAuthSession_;
    Timer enableTimer_, allowExitTimer_;
    LastSend lastSend_;
};
