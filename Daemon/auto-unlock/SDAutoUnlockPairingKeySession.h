#pragma once

#include "Daemon/auto-unlock/SDAutoUnlockPairingSession.h"
#include "Daemon/paired-unlock/SDUnlockMessages.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Result.h"

// The watch's side of enabling: answers a computer's request (101), asking the phone for its long-term key if need be,
// and stores the ranging key and the escrow secret. The pairing's identifier is that of this session. On other classes
// the request stays unanswered.
class SDAutoUnlockPairingKeySession final : public SDAutoUnlockPairingSession {
public:
    SDAutoUnlockPairingKeySession(const Basics& basics, std::string deviceID, const Bytes& requestData);

    void invalidate() override;

private:
    // What the phone has said when it was asked.
    struct CompanionState {
        bool viewNotSyncing = false, needsUnlock = false, currentlySyncing = false;
    };

    void onqueue_start() override;
    void onqueue_cancel() override;
    void handlePayload(const Bytes& payload, std::uint16_t type, const std::string& senderID) override;
    void handleTimerFired() override;
    Error willEnd(Error error) override;

    void handleSetupRequest();
    void askCompanion();
    void watchLTKsChanged(const Dictionary& userInfo);
    void openPairingSession();
    void handleCreateEscrowSecret(const Bytes& payload);
    Result<Bytes> createEscrowSecret(const Bytes& payload);
    bool remoteLTKFits() const;

    void refuse(const Error& error, std::uint32_t failureReasons = 0);
    void sendSetupSessionCreated(SDUnlockSetupSessionCreated answer);
    void sendSetupCreateEscrowRecordStepData(const Result<Bytes>& stepData);
    void sendKeyDeviceLocked();
    void send(SDAutoUnlockMessageType type, const proto::Record& message);

    const SDUnlockSetupRequest request_;
    bool waitingForLTK_ = false;
    std::optional<CompanionState> companion_;
    int answersWithoutKey_ = 0;
    Timer askAgainTimer_ = makeTimer([this] { askCompanion(); });
    Subscription ltkChanges_;
};
