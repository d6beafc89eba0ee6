#include "Daemon/auto-unlock/SDAutoUnlockProxySession.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock/UnlockAdvertisement.h"
#include "Daemon/nearby/SDNearbyAgent.h"
#include "vuvidir/AutoUnlockMetricKeys.h"
#include "vuvidir/Localized.h"
#include "vuvidir/Logs.h"

SDAutoUnlockProxySession::SDAutoUnlockProxySession(const Basics& basics, std::string phoneID, const Uuid& bluetoothID,
                                                   Date startDate)
    : SDAutoUnlockPairingSession(basics, "SDAutoUnlockProxySession", std::move(phoneID)),
      bleDevice{.identifier = bluetoothID},
      model(context_->transport->modelIdentifierForDeviceID(deviceID_)),
      startDate_(startDate) {}

void SDAutoUnlockProxySession::onqueue_start() {
    connection_ = context_->startBLEConnection(bleDevice, AutoUnlockContext::Link::encrypted);
    state_ = State::connecting;
    sendProxyTrigger();
}

void SDAutoUnlockProxySession::sendProxyTrigger() {
    auto_unlock_log.notice("Sending SDAutoUnlockMessageTypeProxyTrigger");
    SDAutoUnlockProxyTrigger trigger;
    trigger.version = 1;
    const auto sent = onSessionQueue([this](const Error& error) {
        connection_.reset();
        if (error) return fail(autoUnlockCode::triggerFailed, "Proxy trigger failed");
        state_ = State::triggerDelivered;
        notifyDelegateWithError();
    });
    context_->nearbyAgent->sendUnlockData(
        envelope::forBLE(SDAutoUnlockMessageTypeProxyTrigger, sessionID, trigger.data()).data(), bleDevice, sent);
    restartResponseTimer(peerMessageWait);
}

void SDAutoUnlockProxySession::deviceConnected(const BLEConnectionReport& connection) {
    if (connection.device.identifier != bleDevice.identifier) return;
    hop([this, connection] {
        connectionTime_ = connection.seconds;
        if (state_ == State::connecting) state_ = State::connected;
    });
}

void SDAutoUnlockProxySession::handleFoundBLEDevice(const SFBLEDevice& sighting) {
    hop([this, sighting] {
        proxyRSSI_ = sighting.rssi;
        proxyDiscoveryTime_ = context_->now().secondsSince(startDate_);
        if (SDAutoUnlockProxyEnabledInAdvertismentFromPeer(sighting)) {
            auto_unlock_log.notice("Proxy available for unlock");
            notifyDelegateOfConnection();
        } else if (SDAutoUnlockWatchLockedOnWristInAdvertismentFromPeer(sighting)) {
            fail(autoUnlockCode::watchLockedOnWrist, SFLocalizedStringForKey("UNLOCK_CUFFIN_LOCKED_ON_WRIST"));
        } else {
            fail(autoUnlockCode::proxiedWatchOffWrist, "Watch Not On Wrist");
        }
    });
}

Dictionary SDAutoUnlockProxySession::results() const {
    Dictionary results{{SDAutoUnlockManagerMetricUsingProxyDeviceKey, true}};
    if (model) results[SDAutoUnlockManagerMetricProxyDeviceModelKey] = *model;
    if (proxyRSSI_ != 0) results[SDAutoUnlockManagerMetricProxyDeviceRSSIKey] = proxyRSSI_;
    if (proxyDiscoveryTime_ != 0)
        results[SDAutoUnlockManagerMetricBluetoothProxyDeviceDiscoveryKey] = proxyDiscoveryTime_;
    return results;
}

void SDAutoUnlockProxySession::invalidate() {
    SDAutoUnlockPairingSession::invalidate();
    connection_.reset();
}
