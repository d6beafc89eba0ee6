#pragma once

#include "Daemon/auto-unlock/AttemptCircumstances.h"
#include "Daemon/auto-unlock/AutoUnlockContext.h"
#include "Daemon/auto-unlock/Ranging.h"

// The last step that an attempt has reached, or the one at which it has failed.
enum class AttemptPhase : std::int64_t {
    succeeded = 0,
    watchNotFound = 1,
    proxyFailed = 2,
    responseTimedOut = 3,
    linkInfoNotSent = 4,
    exchangeResponseNotSent = 5,
    linkTimedOut = 6,
    outOfRange = 8,
    connected = 9,
    exchangeResponseSent = 10,
    linkStarting = 11,
    ranging = 12,
    unlocked = 13,
    canceledAfterSuccess = 14,
    connecting = 17,
    watchOffWrist = 18,
};

// Times an attempt, for the metrics and for automated test runs. Its lock session reports what happens; phase and
// durations follow from that. Nothing in the session depends on them.
class AttemptMeasurements {
public:
    enum class ConfigChange { none = 0, clamshell = 1, display = 2 };

    struct Watch {
        std::string deviceID, cuffinBuildVersion, wrivosVersion;
        std::optional<std::string> modelID;
        bool supportsAlwaysDirect = false;
        int rssi = 0;
    };

    AttemptMeasurements(const AutoUnlockContext& context, Watch watch, Date startDate,
                        AttemptCircumstances circumstances);

    const Watch& watch() const { return watch_; }

    // What happens, in its usual order
    void connecting();
    void connectedToProxy(std::optional<std::string> model, double connectionTime);
    void sighted();
    void connected(Date connectionStart, double seconds);
    void receivedZPLKInfo();
    void receivedKeyRequest();
    void sendingExchangeResponse();
    void receivedToken();
    void acceptedToken();
    void startingLink();
    void linkStarted();
    void peerFound(bool withLink);
    void rangingStarted();
    void rangingCompleted(const RangingVerdict& verdict);
    void waitingForDisplayOrClamshell();
    void configChanged(ConfigChange change) { configChangeType_ = change; }
    void waitingEnded();  // also when there was no need to wait
    void unlocked() { errorType_ = AttemptPhase::unlocked; }
    void sendingConfirmation();
    void succeeded();

    // What may happen at any time
    void failedAt(AttemptPhase phase, const Error& error = {});
    void noteError(const Error& error);  // the first counts
    void canceled(bool scanTimedOut);
    void canceledAfterSuccess() { errorType_ = AttemptPhase::canceledAfterSuccess; }

    // What has come of it so far
    Dictionary attemptResults() const;
    void logResults() const;
    bool attemptTimedOut() const { return attemptTimedOut_; }

private:
    double since(const std::optional<Date>& date) const;
    bool usingProxy() const { return !watch_.supportsAlwaysDirect && proxyDeviceModel_; }
    double watchDiscoveryTime() const { return discoveryTime_ == 0 ? 0 : discoveryTime_ - proxyConnectionTime_; }
    double waitTimeEndedBy(ConfigChange change) const {
        return configChangeType_ == change ? displayClamshellWaitTime_ : 0;
    }

    const AutoUnlockContext& context_;
    const Watch watch_;
    const Date startDate_;
    const AttemptCircumstances circumstances_;
    std::optional<std::string> proxyDeviceModel_;

    std::optional<Date> firstSend_, discoveryDate_, connectionDate_, exchageResponseDate_, zplkStart_, rangingStart_;
    std::optional<Date> displayOrClamshellWaitingDate_, confirmationSendDate_;

    // In seconds; 0 when their step was not reached.
    double discoveryTime_ = 0, connectionTime_ = 0, connectionWaitTime_ = 0, proxyConnectionTime_ = 0;
    double zplkInfoExchange_ = 0, keyRequestExchange_ = 0, tokenExchange_ = 0, btBootstrap_ = 0, btOverall_ = 0;
    double zplkInterval_ = 0, peerFoundInterval_ = 0, rangingInterval_ = 0, zplkTotal_ = 0;
    double displayClamshellWaitTime_ = 0, confirmation_ = 0, completeExchange_ = 0;

    ConfigChange configChangeType_ = ConfigChange::none;  // what has ended that wait
    RangingVerdict ranging_;
    AttemptPhase errorType_ = AttemptPhase::succeeded;
    Error attemptError_;
    bool unlockSucceeded_ = false, canceled_ = false, attemptTimedOut_ = false;
};
