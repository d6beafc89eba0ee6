#pragma once

#include "Daemon/auto-unlock/SDAutoUnlockPairingSession.h"
#include "Daemon/auto-unlock/UnlockFrame.h"

// Calls an old watch through its phone: sends the phone the trigger (307) over an encrypted link, and reads in the
// phone's advertisement how the watch is. It ends well when the trigger is delivered.
class SDAutoUnlockProxySession final : public SDAutoUnlockPairingSession {
public:
    enum class State { created, connecting, connected, triggerDelivered };

    SDAutoUnlockProxySession(const Basics& basics, std::string phoneID, const Uuid& bluetoothID, Date startDate);

    void handleFoundBLEDevice(const SFBLEDevice& sighting);
    void deviceConnected(const BLEConnectionReport& connection);
    void invalidate() override;

    State state() const { return state_; }
    double connectionTime() const { return connectionTime_; }
    int proxyRSSI() const { return proxyRSSI_; }                       // 0 until it is sighted
    double proxyDiscoveryTime() const { return proxyDiscoveryTime_; }  // likewise
    Dictionary results() const;

    const SFBLEDevice bleDevice;
    const std::optional<std::string> model;

private:
    void onqueue_start() override;
    void sendProxyTrigger();

    const Date startDate_;
    State state_ = State::created;
    double connectionTime_ = 0, proxyDiscoveryTime_ = 0;
    int proxyRSSI_ = 0;
    AutoUnlockContext::BLEConnection connection_;
};
