#pragma once

#include "Daemon/auto-unlock/SDAutoUnlockPairingSession.h"
#include "Daemon/auto-unlock/SetupErrors.h"
#include "Daemon/auto-unlock/SetupTimeouts.h"
#include "Daemon/metrics/AutoUnlockMetrics.h"
#include "Daemon/paired-unlock/SDUnlockMessages.h"
#include "platform/crypto/SecureBytes.h"
#include "vuvidir/SFAutoUnlockDevice.h"

// The computer's side of enabling: checks the passcode, makes an escrow record with the watch (messages 101 to 104),
// and stores the pairing, whose identifier is that of this session. It leaves one set-up record in the metrics.
class SDAutoUnlockPairingLockSession final : public SDAutoUnlockPairingSession {
public:
    struct Request {
        SFAutoUnlockDevice device;
        SecureBytes passcode;
        bool upsellDevice = false, setupRetryDevice = false;  // the suggestion manager has offered it
    };

    SDAutoUnlockPairingLockSession(const Basics& basics, Request request);

    void updateForCloudPairing();  // the user's devices have changed

    const SFAutoUnlockDevice requestedDevice;

private:
    enum class Step { checking, awaitingSession, awaitingLTK, awaitingRecord, awaitingCloudPairing };

    // For the metrics.
    enum ErrorType : std::uint32_t {
        responseTimedOut = 1,
        watchWithoutPasscode = 2,
        watchWithoutWristDetection = 3,
        watchWithoutBoth = 4,
        requestNotSent = 5,
        secretNotSent = 6,
        companionNotSyncing = 7,
    };

    struct SentMessage {
        std::optional<std::string> identifier;
        Date date;
    };

    void onqueue_start() override;
    void onqueue_cancel() override;
    void handlePayload(const Bytes& payload, std::uint16_t type, const std::string& senderID) override;
    void didReceiveMessageACKForIdentifier(const std::string& identifier) override;
    void handleTimerFired() override;
    Error willEnd(Error error) override;

    Error refusal() const;
    bool validatePasscode() const;
    void sendSetupRequest();
    void handleSetupSessionCreated(const Bytes& payload);
    void handleRefusalOfWatch();
    void handleEscrowSessionRequest();
    void restartLTKTimer();
    void handleLTKTimerFired();
    void sendCreateEscrowSecretWithStepData(Bytes stepData);
    void handleSetupCreateRecord(const Bytes& payload);
    Error finalizeRecord(const SDUnlockSetupCreateRecord& record);
    void handleSuccessfulPairing();
    void handleKeyDeviceLocked();

    SentMessage send(SDAutoUnlockMessageType type, const proto::Record& message, ErrorType errorType,
                     autoUnlockCode::Code code);
    void failWithTexts(std::int64_t code, const SetupTexts& texts);
    bool remoteLTKFits() const;
    void logResults(const Error& error);

    SecureBytes passcode_;
    const SetupTimeout responseTimeout_ = SDAutoUnlockSetupResponseTimeout();
    const SetupTimeout messageTimeout_ = SDAutoUnlockSetupQDNMessageTimeout();

    Step step_ = Step::checking;
    SentMessage setupMessage_, tokenMessage_;
    SDUnlockSetupSessionCreated sessionCreatedMessage_;
    Timer ltkTimer_ = makeTimer([this] { handleLTKTimerFired(); });
    int ltkTimerRetryCount_ = 0;

    Error setupError_;  // of a send
    SDAutoUnlockSetupResults results_;
};
