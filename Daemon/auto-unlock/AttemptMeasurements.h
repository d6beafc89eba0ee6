#pragma once

#include "Daemon/auto-unlock/AttemptCircumstances.h"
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

// What a lock session notes about its attempt, for the metrics and for automated test runs. Durations are in seconds,
// and stay 0 when their step was not reached.
struct AttemptMeasurements {
    enum class ConfigChange { none = 0, clamshell = 1, display = 2 };

    Dictionary attemptResults() const;
    void logResults() const;
    bool usingProxy() const { return !supportsAlwaysDirect && proxyDeviceModel; }

    AttemptCircumstances circumstances;
    std::string deviceID, cuffinBuildVersion, wrivosVersion;
    std::optional<std::string> watchModelID, proxyDeviceModel;
    bool supportsAlwaysDirect = false;
    int watchRSSI = 0;

    Date startDate;
    std::optional<Date> firstSend, discoveryDate, connectionDate, exchageResponseDate, zplkStart, rangingStart;
    std::optional<Date> displayOrClamshellWaitingDate, confirmationSendDate;

    double discoveryTime = 0, connectionTime = 0, connectionWaitTime = 0, proxyConnectionTime = 0;
    double zplkInfoExchange = 0, keyRequestExchange = 0, tokenExchange = 0, btBootstrap = 0, btOverall = 0;
    double zplkInterval = 0, peerFoundInterval = 0, rangingInterval = 0, zplkTotal = 0;
    double displayClamshellWaitTime = 0, confirmation = 0, completeExchange = 0;
    ConfigChange configChangeType = ConfigChange::none;  // what has ended that wait

    RangingVerdict ranging;
    AttemptPhase errorType = AttemptPhase::succeeded;
    Error attemptError;  // the first
    bool unlockSucceeded = false, canceled = false, attemptTimedOut = false;

private:
    double watchDiscoveryTime() const { return discoveryTime == 0 ? 0 : discoveryTime - proxyConnectionTime; }
    double waitTimeEndedBy(ConfigChange change) const {
        return configChangeType == change ? displayClamshellWaitTime : 0;
    }
};
