#pragma once

#include "Daemon/auto-unlock/AttemptMeasurements.h"
#include "Daemon/auto-unlock/SDAutoUnlockAuthSession.h"
#include "Daemon/paired-unlock/SDUnlockMessages.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Result.h"
#include "vuvidir/SFAutoUnlockDevice.h"

// The computer's side of one attempt with one watch: opens the exchange (301), answers the watch's first step (8),
// takes its token (9), measures the distance, and only then gives the token to the key store, which unlocks. It
// confirms either outcome (10). If it fails after the unlock it locks again, unless just the acknowledgement (11) is
// missing.
class SDAutoUnlockLockSession final : public SDAutoUnlockAuthSession {
public:
    struct Attempt {
        AttemptType type = AttemptType::unlock;
        std::optional<Bytes> externalVCMContext;  // of an authorization
        Date startDate;
        AttemptCircumstances circumstances;
        bool useVKXToken = false;
        bool useProxy = false;  // asks the peer, a phone, to relay
    };

    enum class CancelReason { otherSession, scanTimedOut, attemptEnded };

    // The watch has a Bluetooth identifier.
    SDAutoUnlockLockSession(const Basics& basics, SFAutoUnlockDevice watch, Attempt attempt);

    void handleFoundBLEDevice(const SFBLEDevice& sighting);
    void deviceConnected(const BLEConnectionReport& connection);
    void handleDecryptionFailure(std::int64_t code);
    void setProxy(std::optional<std::string> model, double connectionTime);
    void sendUnlockRequest();

    void cancel(CancelReason reason);
    void handleCanceledAfterSuccess();
    void invalidate() override;

    const AttemptMeasurements& measurements() const { return measured_; }
    bool timedOutWithLidClosed() const { return timedOutWithLidClosed_; }
    std::optional<Bytes> hintToken() const;  // of an authorization; until it is invalidated

    const SFAutoUnlockDevice autoUnlockDevice;

private:
    enum class Step { exchangingKeys, ranging, waitingForDisplayOrClamshell, confirmingFailure, confirmingSuccess };
    enum class Sighting { available, lockedOnWrist, offWrist };

    void onqueue_start() override;
    void onqueue_cancel() override;
    void handleMessage(const SDAutoUnlockSessionWrapper& wrapper) override;
    void handleTimerFired() override;
    Error willEnd(Error error) override;

    void sendZPLKInfo();
    bool handleSighting(Sighting sighting);
    Error vkxPeerProblem() const;
    void handleZPLKInfo(const Bytes& payload);
    void handleSessionKeyExchangeRequest(const SDUnlockSessionKeyExchangeRequest& request);
    Result<Bytes> stepWithRequest(const SDUnlockSessionKeyExchangeRequest& request);
    void sendKeyExchangeResponseWithData(Bytes stepData);
    void handleSessionAuthToken(const Bytes& payload);

    void startZPLK(SecureBytes sessionRangingKey);
    void handleZPLKStarted(int error);
    void handlePeerFound(bool withLink);
    void handleRangingStarted();
    void handleRangingResults(const wifi::RangingResults& results, const Error& error);
    void handlePeerInRange();
    void handlePeerOutOfRange(const Error& timeout);
    void configChanged(AttemptMeasurements::ConfigChange change);
    void consumeAuthTokenIfReady();

    void sendUnlockConfirmation(const Error& failure = {});
    void confirmFailure(std::int64_t code, std::string text);
    void confirmationSent(const Error& sendError);
    void handleConfirmationACK();
    void handleConfirmationTimerFired();
    void lockKeyBagIfNeeded();

    bool takesEventsOf(Step step) const { return step_ == step && !canceled(); }

    const std::optional<Bytes> externalVCMContext_;
    const bool useProxy_;

    Step step_ = Step::exchangingKeys;
    bool sighted_ = false, foundPeer_ = false, connected_ = false, receivedZPLKInfo_ = false;
    bool rangingStarted_ = false, supportsConfirmationACK_ = false, succeeded_ = false;
    bool otherSessionCancel_ = false, timedOutWithLidClosed_ = false;
    bool mustLockOnFailure_ = false;  // this session has opened a bag that was locked
    Bytes authToken_;
    Error confirmedFailure_;
    AttemptMeasurements measured_;

    AutoUnlockContext::BLEConnection connection_;
    Timer confirmationTimer_ = makeTimer([this] { handleConfirmationTimerFired(); });
    std::vector<Subscription> observers_;
};
