#include "Daemon/auto-unlock/AttemptMeasurements.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "vuvidir/AutoUnlockMetricKeys.h"
#include "vuvidir/Logs.h"

namespace {

// Only the proxy session sights the phone.
constexpr double proxyDiscoveryTimeOfLock = 0;
constexpr int proxyRSSIOfLock = 0;

}  // namespace

Dictionary AttemptMeasurements::attemptResults() const {
    Dictionary results = circumstances.results();
    results.merge({
        {SDAutoUnlockManagerMetricDeviceIDKey, deviceID},
        {SDAutoUnlockManagerMetricCuffinBuildVersionKey, cuffinBuildVersion},
        {SDAutoUnlockManagerMetricWrivosVersionKey, wrivosVersion},
        {SDAutoUnlockManagerMetricUsingProxyDeviceKey, usingProxy()},
        {SDAutoUnlockManagerMetricBluetoothKeyDeviceDiscoveryKey,
         discoveryTime == 0 ? Value(0) : Value(watchDiscoveryTime())},
        {SDAutoUnlockManagerMetricBluetoothProxyDeviceDiscoveryKey, proxyDiscoveryTimeOfLock},
        {SDAutoUnlockManagerMetricBluetoothKeyConnectionKey, connectionTime},
        {SDAutoUnlockManagerMetricBluetoothProxyConnectionKey, proxyConnectionTime},
        {SDAutoUnlockManagerMetricBluetoothZPLKExchangeKey, zplkInfoExchange},
        {SDAutoUnlockManagerMetricBluetoothKeyRequestExchangeKey, keyRequestExchange},
        {SDAutoUnlockManagerMetricBluetoothTokenExchangeKey, tokenExchange},
        {SDAutoUnlockManagerMetricBluetoothConfirmationKey, confirmation},
        {SDAutoUnlockManagerMetricSuccessKey, unlockSucceeded && !canceled ? 1 : 0},
        {SDAutoUnlockManagerMetricZPLKBringUpKey, zplkInterval},
        {SDAutoUnlockManagerMetricZPLKPeerFoundKey, peerFoundInterval},
        {SDAutoUnlockManagerMetricZPLKRangingKey, rangingInterval},
        {SDAutoUnlockManagerMetricErrorTypeKey, static_cast<std::int64_t>(errorType)},
        {SDAutoUnlockManagerMetricKeyDeviceRSSIKey, watchRSSI},
        {SDAutoUnlockManagerMetricWithinRangeKey, ranging.shouldUnlock},
        {SDAutoUnlockManagerMetricTimeKey, completeExchange},
    });
    if (watchModelID) results[SDAutoUnlockManagerMetricKeyDeviceModelKey] = *watchModelID;
    if (proxyDeviceModel) results[SDAutoUnlockManagerMetricProxyDeviceModelKey] = *proxyDeviceModel;
    if (configChangeType == ConfigChange::display)
        results[SDAutoUnlockManagerMetricDisplayWaitKey] = displayClamshellWaitTime;
    if (configChangeType == ConfigChange::clamshell)
        results[SDAutoUnlockManagerMetricClamshellWaitKey] = displayClamshellWaitTime;
    if (ranging.distance) results[SDAutoUnlockManagerMetricDistanceKey] = *ranging.distance;
    if (ranging.wifiRangingResults) results[SDAutoUnlockManagerMetricWiFiResultsKey] = *ranging.wifiRangingResults;
    if (attemptError) {
        results.merge({{SDAutoUnlockManagerMetricErrorCodeKey, attemptError.code},
                       {SDAutoUnlockManagerMetricErrorDomainKey, attemptError.domain},
                       {SDAutoUnlockManagerMetricErrorStringKey, attemptError.text}});
    }
    return results;
}

void AttemptMeasurements::logResults() const {
    const Log& log = auto_unlock_log;
    if (attemptTimedOut) return log.notice("Attempt timed out for session");

    log.notice("Automation: Used Proxy Device %{public}@", flagText(usingProxy()));
    log.notice("Automation: Key Device Model %@", watchModelID);
    log.notice("Automation: Proxy Device Model %@", proxyDeviceModel);
    log.notice("Automation: Phone Bluetooth Discovery %0.2fs", proxyDiscoveryTimeOfLock);
    log.notice("Automation: Phone Connection Time %0.2fs", proxyConnectionTime);
    log.notice("Automation: Watch Bluetooth Discovery %0.2fs", watchDiscoveryTime());
    log.notice("Automation: Watch Connection Wait Time %0.2fs", connectionWaitTime);
    log.notice("Automation: Watch Connection Time %0.2fs", connectionTime);
    log.notice("Automation: Bluetooth Info Exchange %0.2fs", zplkInfoExchange);
    log.notice("Automation: Bluetooth Key Exchange %0.2fs", keyRequestExchange);
    log.notice("Automation: Bluetooth Token Exchange %0.2fs", tokenExchange);
    log.notice("Automation: Bluetooth Unlock Confirmation %0.2fs", confirmation);
    log.notice("Automation: ZPLK Bring Up %0.2fs", zplkInterval);
    log.notice("Automation: Peer Found %0.2fs", peerFoundInterval);
    log.notice("Automation: Ranging Results %0.2fs", rangingInterval);
    log.notice("Automation: Time Waiting For Display %0.2f", waitTimeEndedBy(ConfigChange::display));
    log.notice("Automation: Time Waiting For Clamshell %0.2f", waitTimeEndedBy(ConfigChange::clamshell));
    log.notice("Automation: Wi-Fi Total %0.2fs", zplkTotal);
    log.notice("Automation: Bluetooth Bootstrap Total %0.2fs", btBootstrap);
    log.notice("Automation: Bootstrap + Wi-Fi Total + Confirmation %0.2fs", btBootstrap + zplkTotal + confirmation);
    log.notice("Automation: Bluetooth Overall Total %0.2fs", btOverall);
    log.notice("Automation: Complete exchange %0.2fs", completeExchange);
    log.notice("Automation: Key Device RSSI %d", watchRSSI);
    log.notice("Automation: Proxy Device RSSI %d", proxyRSSIOfLock);
    log.notice("Automation: Within Range %{public}@", flagText(ranging.shouldUnlock));
    log.notice("Automation: Already Connected Bluetooth Devices %d", circumstances.connectedBluetoothDevices);
    log.notice("Automation: Time Since Last Wake %ld seconds", circumstances.timeSinceLastMachineWake);
    log.notice("Automation: Last Sleep Type %{public}@", SDAutoUnlockSleepTypeToString(circumstances.lastSleepType));
    log.notice("Automation: Cancelled %{public}@", flagText(canceled));
    log.notice("Automation: Successful Session %{public}@", flagText(unlockSucceeded && !canceled));
}
