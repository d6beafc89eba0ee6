#include "Daemon/auto-unlock/RunningAttempt.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock/AttemptGate.h"
#include "platform/log/TracePoint.h"
#include "platform/queues/Device.h"
#include "vuvidir/AutoUnlockMetricKeys.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::uint32_t proxyCreatedTrace = 0x0104;
constexpr std::string_view watchNotFoundText = "Cuffin Not Found";

Dictionary errorTypeResult(AttemptPhase phase) {
    return {{SDAutoUnlockManagerMetricErrorTypeKey, static_cast<std::int64_t>(phase)}};
}

}  // namespace

using CancelReason = SDAutoUnlockLockSession::CancelReason;

RunningAttempt::RunningAttempt(AutoUnlockContextRef context, Owner& owner, AttemptGate& gate,
                               SDAutoUnlockLockSession::Attempt attempt)
    : context_(std::move(context)), owner_(owner), gate_(gate), attempt_(std::move(attempt)) {}

void RunningAttempt::start(const std::vector<SFAutoUnlockDevice>& enabledWatches) {
    std::set<Uuid> wanted;
    Array watchIDs, phoneIDs;
    for (const SFAutoUnlockDevice& watch : enabledWatches) {
        if (!takesPart(watch)) continue;
        wanted.insert(*watch.bluetoothID);
        watchIDs.push_back(watch.uniqueID);
        createLockSessionWithWatchDevice(watch);
        if (watch.supportsAlwaysDirect || !watch.proxyBluetoothID) continue;
        if (const auto phone = context_->transport->qdnDeviceForBluetoothID(*watch.proxyBluetoothID)) {
            wanted.insert(*watch.proxyBluetoothID);
            phoneIDs.push_back(phone->uniqueID);
            createProxySessionWithDeviceID(phone->uniqueID, *watch.proxyBluetoothID);
        }
    }
    auto_unlock_log.notice("Connecting to watches: %@", Value(watchIDs));
    auto_unlock_log.notice("Connecting to phone device IDs: %@", Value(phoneIDs));

    const auto ending = [this](Task end) {
        return [this, end] {
            end();
            cleanUpIfDone();
        };
    };
    scanner_.emplace(*context_, wanted,
                     AttemptScanner::Handlers{
                         .found = [this](const SFBLEDevice& sighting) { handleFoundPeer(sighting); },
                         .timedOut = ending([this] { handleScanTimerFired(); }),
                         .failed = ending([this] {
                             failWith(autoUnlockError(autoUnlockCode::watchNotFound, std::string(watchNotFoundText)),
                                      errorTypeResult(AttemptPhase::watchNotFound));
                         })});
}

void RunningAttempt::stop(const Error& reason) {
    failWith(reason);
    cleanUpIfDone();
}

bool RunningAttempt::takesPart(const SFAutoUnlockDevice& watch) const {
    const bool supported = attempt_.type == AttemptType::unlock ||
                           (attempt_.type == AttemptType::authorization && watch.supportsAuthPrompts);
    if (!supported)
        auto_unlock_log.notice(
            "Unsupported Watch (device ID: %@, major os version: %d attempt type: %d, supports prompts: %{public}@)",
            watch.uniqueID, watch.majorOSVersion, attempt_.type, flagText(watch.supportsAuthPrompts));
    return supported && watch.bluetoothID;
}

void RunningAttempt::createLockSessionWithWatchDevice(const SFAutoUnlockDevice& watch) {
    if (lockSessionWith({.identifier = *watch.bluetoothID}))
        return auto_unlock_log.notice("Auth lock session in progress %@", watch);
    SDAutoUnlockLockSession::Attempt attempt = attempt_;
    attempt.useVKXToken = owner_.hasTokenOf(watch.uniqueID);
    const auto session =
        lockAuthSessions_.add(Session::Basics{context_, *this, Device::current().random.uuid()}, watch, attempt);
    // Without Wi-Fi there is no link information to open with: the session only waits for its sighting.
    if (gate_.wifiEnabled()) session->start();
}

void RunningAttempt::createProxySessionWithDeviceID(const std::string& phoneID, const Uuid& bluetoothID) {
    if (proxySessions_.runningFor(phoneID)) return auto_unlock_log.notice("Already sent trigger to device");
    tracePoint(proxyCreatedTrace);
    proxySessions_
        .add(Session::Basics{context_, *this, Device::current().random.uuid()}, phoneID, bluetoothID,
             attempt_.startDate)
        ->start();
}

std::shared_ptr<SDAutoUnlockLockSession> RunningAttempt::lockSessionWith(const SFBLEDevice& device) const {
    return lockAuthSessions_.findIf([&](const SDAutoUnlockLockSession& session) { return session.isPeer(device); });
}

void RunningAttempt::deviceConnected(const BLEConnectionReport& connection) {
    for (const auto& session : lockAuthSessions_) session->deviceConnected(connection);
    for (const auto& session : proxySessions_) session->deviceConnected(connection);
}

void RunningAttempt::handleFoundPeer(const SFBLEDevice& sighting) {
    if (const auto session = lockSessionWith(sighting)) return session->handleFoundBLEDevice(sighting);
    for (const auto& session : proxySessions_)
        if (session->bleDevice.identifier == sighting.identifier) session->handleFoundBLEDevice(sighting);
}

// Connections

void RunningAttempt::sessionDidStartConnection(Session& session) {
    if (ended_ || session.canceled()) return;
    if (const auto lock = lockAuthSessions_.find(session)) return handleLockConnectionStartedForSession(*lock);
    handleProxyConnectionStartedForSession(*proxySessions_.find(session));
}

void RunningAttempt::handleLockConnectionStartedForSession(SDAutoUnlockLockSession& session) {
    auto_unlock_log.notice("Wi-Fi powered on: %{public}@", flagText(gate_.wifiEnabled()));
    scanner_.reset();
    if (!gate_.wifiEnabled() || !session.started()) {
        auto_unlock_log.notice("Discovered peer but Wi-Fi is off");
        return failWith(gate_.wifiOffError());
    }
    watchConnected_ = true;
    if (!proxies_.notified) begin(session.autoUnlockDevice);
    owner_.attemptDidConnect(session.autoUnlockDevice);
    cancelLockSessions(CancelReason::otherSession, &session);
}

void RunningAttempt::handleProxyConnectionStartedForSession(const SDAutoUnlockProxySession& session) {
    if (proxies_.notified || watchConnected_) return;
    proxies_.notified = true;
    proxies_.deviceModel = session.model;
    proxies_.rssi = session.proxyRSSI();
    proxies_.discoverTime = session.proxyDiscoveryTime();
    begin({.name = "Proxied Cuffin", .modelName = "Cuffin"});
    scanner_->waitForProxiedWatch();
    for (const auto& lock : lockAuthSessions_) lock->setProxy(session.model, session.connectionTime());
}

void RunningAttempt::begin(const SFAutoUnlockDevice& device) {
    counted_ = gate_.incrementAttemptCount();
    owner_.attemptDidBegin(device);
}

// The ends of sessions

void RunningAttempt::sessionDidCompleteWithError(Session& session, const Error& error) {
    if (const auto proxy = proxySessions_.retire(session)) {
        handleProxySessionCompleted(*proxy, error);
    } else {
        const auto lock = lockAuthSessions_.find(session);
        std::erase(lockAuthSessions_, lock);
        lock->canceled() ? handleCanceledSessionCompleted(*lock, error) : handleLockSessionCompleted(*lock, error);
        lock->invalidate();
    }
    if (ended_) cleanUpIfDone();
}

void RunningAttempt::handleCanceledSessionCompleted(SDAutoUnlockLockSession& session, const Error& error) {
    if (session.measurements().attemptTimedOut()) session.measurements().logResults();
    if (error) return;
    auto_unlock_log.notice("Canceled at end");
    session.handleCanceledAfterSuccess();
}

void RunningAttempt::handleLockSessionCompleted(SDAutoUnlockLockSession& session, const Error& error) {
    proxies_.scanErrorString.reset();
    if (error && runningLockSessions() > 0) {
        auto_unlock_log.notice("Session failed (id: %@, error: %@, outstanding sessions: %d)", session.sessionID, error,
                               runningLockSessions());
        authSessionError_ = error;
        return;
    }

    session.measurements().logResults();
    Outcome outcome{error, session.measurements().attemptResults(), session.autoUnlockDevice};
    if (!error && attempt_.type == AttemptType::authorization) {
        outcome.watch->hintToken = session.hintToken().value_or(Bytes());
        if (outcome.watch->hintToken.empty()) {
            auto_unlock_log.error("Missing authorization token: %d", attempt_.type);
            outcome.error = autoUnlockError(autoUnlockCode::noAuthorizationToken, "Missing authorization token");
        }
    }
    // The code alone would not do: a peer can send any.
    if (counted_ && session.timedOutWithLidClosed()) gate_.decrementAttemptCount();
    end(std::move(outcome));
}

void RunningAttempt::handleProxySessionCompleted(const SDAutoUnlockProxySession& session, const Error& error) {
    if (!error) {
        proxies_.lastState = session.state();
        return;
    }
    proxies_.errorCode = error.code;
    proxies_.scanErrorString = error.text;
    if (error.code == autoUnlockCode::watchLockedOnWrist && runningLockSessions() <= 1 && proxySessions_.empty())
        failWith(error, session.results());
}

// The attempt's end

void RunningAttempt::updateStringForProxySession() {
    if (proxies_.errorCode != 0) return;
    for (const auto& session : proxySessions_) proxies_.lastState = std::max(proxies_.lastState, session->state());
    if (proxies_.lastState == ProxyState::connected) {
        proxies_.scanErrorString = "Trigger Send Failed With Timeout";
        proxies_.errorCode = autoUnlockCode::triggerTimedOut;
    } else if (proxies_.lastState == ProxyState::triggerDelivered) {
        proxies_.scanErrorString = "Unable to Find Proxy Watch";
        proxies_.errorCode = autoUnlockCode::proxiedWatchNotFound;
    }
}

void RunningAttempt::handleScanTimerFired() {
    using namespace autoUnlockCode;
    updateStringForProxySession();
    cancelLockSessions(CancelReason::scanTimedOut);

    const std::string text = proxies_.scanErrorString.value_or(std::string(watchNotFoundText));
    if (proxies_.notified) {
        Dictionary results = errorTypeResult(AttemptPhase::proxyFailed);
        results.merge({{SDAutoUnlockManagerMetricUsingProxyDeviceKey, true},
                       {SDAutoUnlockManagerMetricProxyDeviceRSSIKey, proxies_.rssi},
                       {SDAutoUnlockManagerMetricBluetoothProxyDeviceDiscoveryKey, proxies_.discoverTime}});
        if (proxies_.deviceModel) results[SDAutoUnlockManagerMetricProxyDeviceModelKey] = *proxies_.deviceModel;
        failWith(autoUnlockError(proxies_.errorCode != 0 ? proxies_.errorCode : proxyFailed, text), results);
    } else if (authSessionError_) {
        failWith(autoUnlockError(authSessionError_.code, authSessionError_.text));
    } else if (proxies_.errorCode == proxiedWatchOffWrist) {
        failWith(autoUnlockError(proxiedWatchOffWrist, "Watch Not On Wrist"),
                 errorTypeResult(AttemptPhase::watchOffWrist));
    } else {
        failWith(autoUnlockError(watchNotFound, text), errorTypeResult(AttemptPhase::watchNotFound));
    }
}

void RunningAttempt::failWith(const Error& error, const Dictionary& moreResults) {
    Dictionary results = attempt_.circumstances.baseResultsDictionaryForError(error);
    results.merge(moreResults);
    end({error, std::move(results)});
}

void RunningAttempt::end(Outcome outcome) {
    CHECK(!std::exchange(ended_, true));
    auto_unlock_log.notice("Invalidating attempt");
    scanner_.reset();
    for (const auto& session : std::exchange(proxySessions_, {})) session->invalidate();
    cancelLockSessions(CancelReason::attemptEnded);
    outcome.counted = counted_;
    owner_.attemptDidEnd(std::move(outcome));
}

void RunningAttempt::cleanUpIfDone() {
    if (lockAuthSessions_.empty()) owner_.attemptDidCleanUp(*this);
}

void RunningAttempt::cancelLockSessions(CancelReason reason, const Session* except) {
    for (const auto& session : lockAuthSessions_) {
        if (session.get() == except || session->canceled()) continue;
        session->cancel(reason);
        if (reason == CancelReason::otherSession) owner_.attemptDidPassOver(session->deviceID());
    }
}

std::size_t RunningAttempt::runningLockSessions() const {
    return std::ranges::count_if(lockAuthSessions_, [](const auto& session) { return !session->canceled(); });
}
