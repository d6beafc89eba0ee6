#pragma once

#include <set>

#include "Daemon/auto-unlock/SDAutoUnlockKeySession.h"

// The sessions in which this device answers a lock: one for each computer, and those that a phone relays. Lives on the
// session manager's queue.
class KeySessions final : private SDAutoUnlockSessionDelegate {
public:
    KeySessions(AutoUnlockContextRef context, std::shared_ptr<WatchCaches> watchCaches);

    // For a lock's opening frame. Ends that computer's session before, if it has one.
    void createKeySessionWithBLEDevice(const UnlockFrame& opening);
    void onqueue_createWatchKeyProxySessionWithID(const Uuid& sessionID, const Bytes& requestData);

    std::shared_ptr<SDAutoUnlockKeySession> sessionWithID(const Uuid& sessionID) const;
    std::size_t count() const { return keyAuthSessions_.size(); }

    void deviceDisconnected(const SFBLEDevice& device);
    void keyStateChanged();
    void cancelSessionsOf(const std::string& deviceID);
    void handleWiFiPowerChanged();
    void clearAllKeysWithTokens();

private:
    bool isInProgress(const Uuid& sessionID) const;
    void sessionDidCompleteWithError(Session& session, const Error& error) override;

    const AutoUnlockContextRef context_;
    const std::shared_ptr<WatchCaches> watchCaches_;
    SessionList<SDAutoUnlockKeySession> keyAuthSessions_;
    std::set<Uuid> keysWithVKXTokens_;  // the computers whose last session has ended well
    bool cachedWatchWiFiState_ = false;
};
