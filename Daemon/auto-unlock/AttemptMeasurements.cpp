#include "Daemon/auto-unlock/AttemptMeasurements.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "vuvidir/AutoUnlockMetricKeys.h"
#include "vuvidir/Logs.h"

namespace {

// Only the proxy session sights the phone.
constexpr double proxyDiscoveryTimeOfLock = 0;
constexpr int proxyRSSIOfLock = 0;

}  // namespace

AttemptMeasurements::AttemptMeasurements(const AutoUnlockContext& context, Watch watch, Date startDate,
                                         AttemptCircumstances circumstances)
    : context_(context), watch_(std::move(watch)), startDate_(startDate), circumstances_(circumstances) {}

double AttemptMeasurements::since(const std::optional<Date>& date) const {
    return date ? context_.now().secondsSince(*date) : 0;
}

// The exchange

void AttemptMeasurements::connecting() {
    errorType_ = AttemptPhase::connecting;
    firstSend_ = context_.now();
}

void AttemptMeasurements::connectedToProxy(std::optional<std::string> model, double connectionTime) {
    proxyDeviceModel_ = std::move(model);
    proxyConnectionTime_ = connectionTime;
}

void AttemptMeasurements::sighted() { discoveryDate_ = context_.now(); }

void AttemptMeasurements::connected(Date connectionStart, double seconds) {
    errorType_ = AttemptPhase::connected;
    connectionDate_ = context_.now();
    if (discoveryDate_) discoveryTime_ = discoveryDate_->secondsSince(connectionStart);
    connectionTime_ = seconds - discoveryTime_;
    connectionWaitTime_ = connectionStart.secondsSince(startDate_);
}

void AttemptMeasurements::receivedZPLKInfo() {
    zplkInfoExchange_ = since(connectionDate_ ? connectionDate_ : firstSend_);
}

void AttemptMeasurements::receivedKeyRequest() { keyRequestExchange_ = since(firstSend_); }

void AttemptMeasurements::sendingExchangeResponse() {
    errorType_ = AttemptPhase::exchangeResponseSent;
    exchageResponseDate_ = context_.now();
}

void AttemptMeasurements::receivedToken() {
    tokenExchange_ = since(exchageResponseDate_);
    btBootstrap_ = since(startDate_);
}

void AttemptMeasurements::acceptedToken() { btOverall_ = since(startDate_); }

// Ranging

void AttemptMeasurements::startingLink() {
    errorType_ = AttemptPhase::linkStarting;
    zplkStart_ = context_.now();
}

void AttemptMeasurements::linkStarted() {
    zplkInterval_ = since(zplkStart_);
    auto_unlock_log.notice("ZPLK up (%.2f)", zplkInterval_);
}

void AttemptMeasurements::peerFound(bool withLink) {
    peerFoundInterval_ = withLink ? 0 : since(zplkStart_) - zplkInterval_;
}

void AttemptMeasurements::rangingStarted() {
    errorType_ = AttemptPhase::ranging;
    rangingStart_ = context_.now();
}

void AttemptMeasurements::rangingCompleted(const RangingVerdict& verdict) {
    ranging_ = verdict;
    rangingInterval_ = since(rangingStart_);
    if (verdict.inRange)
        zplkTotal_ = since(zplkStart_);
    else if (!verdict.timeout)
        errorType_ = AttemptPhase::outOfRange;
}

// Unlocking

void AttemptMeasurements::waitingForDisplayOrClamshell() { displayOrClamshellWaitingDate_ = context_.now(); }

void AttemptMeasurements::waitingEnded() { displayClamshellWaitTime_ = since(displayOrClamshellWaitingDate_); }

void AttemptMeasurements::sendingConfirmation() { confirmationSendDate_ = context_.now(); }

void AttemptMeasurements::succeeded() {
    errorType_ = AttemptPhase::succeeded;
    unlockSucceeded_ = true;
    confirmation_ = since(confirmationSendDate_);
    completeExchange_ = since(startDate_);
}

void AttemptMeasurements::failedAt(AttemptPhase phase, const Error& error) {
    errorType_ = phase;
    noteError(error);
}

void AttemptMeasurements::canceled(bool scanTimedOut) {
    canceled_ = true;
    attemptTimedOut_ = scanTimedOut;
}

void AttemptMeasurements::noteError(const Error& error) {
    if (!attemptError_) attemptError_ = error;
}

// Results

Dictionary AttemptMeasurements::attemptResults() const {
    Dictionary results = circumstances_.results();
    results.merge({
        {SDAutoUnlockManagerMetricDeviceIDKey, watch_.deviceID},
        {SDAutoUnlockManagerMetricCuffinBuildVersionKey, watch_.cuffinBuildVersion},
        {SDAutoUnlockManagerMetricWrivosVersionKey, watch_.wrivosVersion},
        {SDAutoUnlockManagerMetricUsingProxyDeviceKey, usingProxy()},
        {SDAutoUnlockManagerMetricBluetoothKeyDeviceDiscoveryKey,
         discoveryTime_ == 0 ? Value(0) : Value(watchDiscoveryTime())},
        {SDAutoUnlockManagerMetricBluetoothProxyDeviceDiscoveryKey, proxyDiscoveryTimeOfLock},
        {SDAutoUnlockManagerMetricBluetoothKeyConnectionKey, connectionTime_},
        {SDAutoUnlockManagerMetricBluetoothProxyConnectionKey, proxyConnectionTime_},
        {SDAutoUnlockManagerMetricBluetoothZPLKExchangeKey, zplkInfoExchange_},
        {SDAutoUnlockManagerMetricBluetoothKeyRequestExchangeKey, keyRequestExchange_},
        {SDAutoUnlockManagerMetricBluetoothTokenExchangeKey, tokenExchange_},
        {SDAutoUnlockManagerMetricBluetoothConfirmationKey, confirmation_},
        {SDAutoUnlockManagerMetricSuccessKey, unlockSucceeded_ && !canceled_ ? 1 : 0},
        {SDAutoUnlockManagerMetricZPLKBringUpKey, zplkInterval_},
        {SDAutoUnlockManagerMetricZPLKPeerFoundKey, peerFoundInterval_},
        {SDAutoUnlockManagerMetricZPLKRangingKey, rangingInterval_},
        {SDAutoUnlockManagerMetricErrorTypeKey, static_cast<std::int64_t>(errorType_)},
        {SDAutoUnlockManagerMetricKeyDeviceRSSIKey, watch_.rssi},
        {SDAutoUnlockManagerMetricWithinRangeKey, ranging_.shouldUnlock},
        {SDAutoUnlockManagerMetricTimeKey, completeExchange_},
    });
    if (watch_.modelID) results[SDAutoUnlockManagerMetricKeyDeviceModelKey] = *watch_.modelID;
    if (proxyDeviceModel_) results[SDAutoUnlockManagerMetricProxyDeviceModelKey] = *proxyDeviceModel_;
    if (configChangeType_ == ConfigChange::display)
        results[SDAutoUnlockManagerMetricDisplayWaitKey] = displayClamshellWaitTime_;
    if (configChangeType_ == ConfigChange::clamshell)
        results[SDAutoUnlockManagerMetricClamshellWaitKey] = displayClamshellWaitTime_;
    if (ranging_.distance) results[SDAutoUnlockManagerMetricDistanceKey] = *ranging_.distance;
    if (ranging_.wifiRangingResults) results[SDAutoUnlockManagerMetricWiFiResultsKey] = *ranging_.wifiRangingResults;
    if (attemptError_) {
        results.merge({{SDAutoUnlockManagerMetricErrorCodeKey, attemptError_.code},
                       {SDAutoUnlockManagerMetricErrorDomainKey, attemptError_.domain},
                       {SDAutoUnlockManagerMetricErrorStringKey, attemptError_.text}});
    }
    return results;
}

void AttemptMeasurements::logResults() const {
    const Log& log = auto_unlock_log;
    if (attemptTimedOut_) return log.notice("Attempt timed out for session");

    log.notice("Automation: Used Proxy Device %{public}@", flagText(usingProxy()));
    log.notice("Automation: Key Device Model %@", watch_.modelID);
    log.notice("Automation: Proxy Device Model %@", proxyDeviceModel_);
    log.notice("Automation: Phone Bluetooth Discovery %0.2fs", proxyDiscoveryTimeOfLock);
    log.notice("Automation: Phone Connection Time %0.2fs", proxyConnectionTime_);
    log.notice("Automation: Watch Bluetooth Discovery %0.2fs", watchDiscoveryTime());
    log.notice("Automation: Watch Connection Wait Time %0.2fs", connectionWaitTime_);
    log.notice("Automation: Watch Connection Time %0.2fs", connectionTime_);
    log.notice("Automation: Bluetooth Info Exchange %0.2fs", zplkInfoExchange_);
    log.notice("Automation: Bluetooth Key Exchange %0.2fs", keyRequestExchange_);
    log.notice("Automation: Bluetooth Token Exchange %0.2fs", tokenExchange_);
    log.notice("Automation: Bluetooth Unlock Confirmation %0.2fs", confirmation_);
    log.notice("Automation: ZPLK Bring Up %0.2fs", zplkInterval_);
    log.notice("Automation: Peer Found %0.2fs", peerFoundInterval_);
    log.notice("Automation: Ranging Results %0.2fs", rangingInterval_);
    log.notice("Automation: Time Waiting For Display %0.2f", waitTimeEndedBy(ConfigChange::display));
    log.notice("Automation: Time Waiting For Clamshell %0.2f", waitTimeEndedBy(ConfigChange::clamshell));
    log.notice("Automation: Wi-Fi Total %0.2fs", zplkTotal_);
    log.notice("Automation: Bluetooth Bootstrap Total %0.2fs", btBootstrap_);
    log.notice("Automation: Bootstrap + Wi-Fi Total + Confirmation %0.2fs", btBootstrap_ + zplkTotal_ + confirmation_);
    log.notice("Automation: Bluetooth Overall Total %0.2fs", btOverall_);
    log.notice("Automation: Complete exchange %0.2fs", completeExchange_);
    log.notice("Automation: Key Device RSSI %d", watch_.rssi);
    log.notice("Automation: Proxy Device RSSI %d", proxyRSSIOfLock);
    log.notice("Automation: Within Range %{public}@", flagText(ranging_.shouldUnlock));
    log.notice("Automation: Already Connected Bluetooth Devices %d", circumstances_.connectedBluetoothDevices);
    log.notice("Automation: Time Since Last Wake %ld seconds", circumstances_.timeSinceLastMachineWake);
    log.notice("Automation: Last Sleep Type %{public}@", SDAutoUnlockSleepTypeToString(circumstances_.lastSleepType));
    log.notice("Automation: Cancelled %{public}@", flagText(canceled_));
    log.notice("Automation: Successful Session %{public}@", flagText(unlockSucceeded_ && !canceled_));
}
