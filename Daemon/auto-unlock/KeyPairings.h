#pragma once

#include <map>

#include "Daemon/auto-unlock/SDAutoUnlockPairingKeySession.h"
#include "platform/queues/Backoff.h"

// The watch's pairings with computers: it answers their requests, one for each at a time, and obeys their disable
// messages. Lives on the session manager's queue.
class KeyPairings final : private SDAutoUnlockSessionDelegate {
public:
    // The handler runs when the pairing with a computer was made or ended.
    KeyPairings(AutoUnlockContextRef context, std::function<void(const std::string& deviceID)> changed);

    void onqueue_createPairingKeySessionWithIdentifier(const Uuid& sessionID, const std::string& deviceID,
                                                       const Bytes& requestData);
    void handleDisableMessageForKey(const SDUnlockDisable& message, const std::string& deviceID);

    std::size_t count() const { return keyPairingSessions_.size(); }

private:
    void sessionDidCompleteWithError(Session& session, const Error& error) override;
    void disableKeyPairingForDeviceID(const std::string& deviceID, const std::optional<std::string>& pairingID);
    void deleteAgain();

    const AutoUnlockContextRef context_;
    const std::function<void(const std::string&)> changed_;
    SessionList<SDAutoUnlockPairingKeySession> keyPairingSessions_;
    std::map<std::string, std::optional<std::string>> undeleted_;  // the pairings by device, as with a full disk
    Backoff deletion_;
};
