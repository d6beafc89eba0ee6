#include "Daemon/auto-unlock/KeySessions.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"

KeySessions::KeySessions(AutoUnlockContextRef context, std::shared_ptr<WatchCaches> watchCaches)
    : context_(std::move(context)), watchCaches_(std::move(watchCaches)) {
    handleWiFiPowerChanged();
}

void KeySessions::createKeySessionWithBLEDevice(const UnlockFrame& opening) {
    if (isInProgress(opening.sessionID)) return;
    for (const auto& earlier : keyAuthSessions_)
        if (earlier->isPeer(opening.sender)) earlier->cancel();

    const auto session = keyAuthSessions_.add(
        Session::Basics{context_, *this, opening.sessionID},
        SDAutoUnlockKeySession::Lock{.bleDevice = opening.sender,
                                     .useEncryption = opening.wasEncrypted,
                                     .useVKXToken = keysWithVKXTokens_.erase(opening.sender.identifier) > 0,
                                     .wifiEnabled = cachedWatchWiFiState_,
                                     .watchCaches = watchCaches_});
    session->start();
    session->handleMessageWithWrapper(opening.wrapper);
}

void KeySessions::onqueue_createWatchKeyProxySessionWithID(const Uuid& sessionID, const Bytes& requestData) {
    if (!isInProgress(sessionID))
        keyAuthSessions_.add(Session::Basics{context_, *this, sessionID}, requestData)->start();
}

bool KeySessions::isInProgress(const Uuid& sessionID) const {
    const bool exists = sessionWithID(sessionID) != nullptr;
    if (exists) auto_unlock_log.notice("Auth key session in progress %@", sessionID);
    return exists;
}

std::shared_ptr<SDAutoUnlockKeySession> KeySessions::sessionWithID(const Uuid& sessionID) const {
    return keyAuthSessions_.findIf([&](const Session& session) { return session.sessionID == sessionID; });
}

void KeySessions::deviceDisconnected(const SFBLEDevice& device) {
    for (const auto& session : keyAuthSessions_) session->deviceDisconnected(device);
}

void KeySessions::keyStateChanged() {
    for (const auto& session : keyAuthSessions_) session->keyStateChanged();
}

void KeySessions::cancelSessionsOf(const std::string& deviceID) {
    for (const auto& session : keyAuthSessions_)
        if (session->deviceID() == deviceID) session->cancel();
}

void KeySessions::handleWiFiPowerChanged() { cachedWatchWiFiState_ = context_->monitor->wirelessEnabled(); }

void KeySessions::clearAllKeysWithTokens() {
    auto_unlock_log.notice("Clearing all keys with tokens");
    keysWithVKXTokens_.clear();
}

void KeySessions::sessionDidCompleteWithError(Session& ended, const Error& error) {
    auto_unlock_log.notice("Removing key session %@", ended.sessionID);
    const auto session = keyAuthSessions_.retire(ended);
    if (!error && session->bleDevice()) keysWithVKXTokens_.insert(session->bleDevice()->identifier);
    if (keyAuthSessions_.empty()) SDAutoUnlockDynamicStoreSetInProgress(false);
    auto_unlock_log.notice("Removed key session (%d remain)", keyAuthSessions_.size());
}
