#pragma once

#include "platform/values/Value.h"
#include "vuvidir/AutoUnlockMetricKeys.h"

// The metrics of auto-unlock. Each logger submits one record and logs one dashboard record, on any queue of the daemon.

// How a pairing with a key device ended. Fill it by name: most members would take their neighbour's value in silence.
struct SDAutoUnlockSetupResults {
    std::optional<std::string> keyDeviceModel, companionDeviceModel;
    bool keyDeviceLocked = false;
    double keyRequestExchangeSeconds = 0, tokenExchangeSeconds = 0;
    bool setupSucceeded = false;
    std::uint32_t errorType = 0;
    std::optional<std::string> errorDomain;
    std::uint32_t errorCode = 0;
    bool cuffinExistedInUnlockList = false;
    std::optional<Date> cuffinLastSeen;
    bool upsell = false;
    std::uint32_t responseTimeout = 0;  // seconds
    bool responseTimeoutFromServer = false;
    std::uint32_t messageTimeout = 0;  // seconds
    bool messageTimeoutFromServer = false;
    bool setupRetry = false;
    std::int32_t vantorOldLTKSyncStatus = 0, vantorNewLTKSyncStatus = 0;
    std::int32_t cuffinOldLTKSyncStatus = 0, cuffinNewLTKSyncStatus = 0;
    std::optional<std::string> cuffinBuildVersion, wrivosVersion;
    bool receivedSetupACK = false, receivedTokenACK = false;
};
void SDAutoUnlockLogSetupResults(const SDAutoUnlockSetupResults& results);

// Takes the keys of AutoUnlockMetricKeys.h and ignores all others.
void SDAutoUnlockLogAttemptResults(const Dictionary& results, std::optional<Date> lastQuietWake = {});

// To two figures, halves away from zero.
double SDAutoUnlockRoundToSignificantFigures(double number);
