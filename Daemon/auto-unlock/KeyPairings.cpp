#include "Daemon/auto-unlock/KeyPairings.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"

KeyPairings::KeyPairings(AutoUnlockContextRef context, std::function<void(const std::string&)> changed)
    : context_(std::move(context)),
      changed_(std::move(changed)),
      deletion_(context_->queue, [this] { deleteAgain(); }) {}

void KeyPairings::onqueue_createPairingKeySessionWithIdentifier(const Uuid& sessionID, const std::string& deviceID,
                                                                const Bytes& requestData) {
    if (deviceID.empty()) {
        auto_unlock_log.error("Missing QDN device ID for Vantor requesting pairing");
        return context_->transport->logDevices();
    }
    if (const auto running = keyPairingSessions_.runningFor(deviceID)) {
        if (running->sessionID == sessionID)
            return auto_unlock_log.notice("Pairing key session in progress %@", deviceID);
        running->cancel();  // the computer has begun anew, as after a loss of power
    }
    keyPairingSessions_.add(Session::Basics{context_, *this, sessionID}, deviceID, requestData)->start();
}

void KeyPairings::sessionDidCompleteWithError(Session& ended, const Error& error) {
    const auto session = keyPairingSessions_.retire(ended);
    if (!error) changed_(session->deviceID());
}

// A cancelled session stores nothing any more, so what it has stored is all there is to delete.
void KeyPairings::handleDisableMessageForKey(const SDUnlockDisable& message, const std::string& deviceID) {
    const std::optional<std::string> received = message.pairingID.get();
    const std::optional<std::string> local = context_->keys->secrets.keyPairingIDForDeviceID(deviceID);
    if (const auto running = keyPairingSessions_.runningFor(deviceID)) {
        running->cancel();
        if (received == running->sessionID.text()) {
            auto_unlock_log.notice("Pairing session canceled (device ID: %@, session ID: %@)", deviceID, received);
            return disableKeyPairingForDeviceID(deviceID, received);
        }
        auto_unlock_log.error(
            "Received disable while enabling device but pairing IDs don't match (lock device: %@, received pairing ID: "
            "%@, session ID: %@)",
            deviceID, received, running->sessionID);
    } else if (local && local != received) {
        auto_unlock_log.notice("Not disabling (local pairingID: %@, received pairingID: %@)", local, received);
    } else {
        disableKeyPairingForDeviceID(deviceID, received);
    }
}

void KeyPairings::disableKeyPairingForDeviceID(const std::string& deviceID,
                                               const std::optional<std::string>& pairingID) {
    SDAutoUnlockVKXManager& keys = *context_->keys;
    const bool isGone = keys.secrets.deleteEscrowSecretForDeviceID(deviceID);
    keys.secrets.deleteRangingKeyForDeviceID(deviceID);
    if (const auto cache = keys.sessions.vkxCacheForDeviceID(deviceID)) cache->resetSessions();
    keys.sessions.removeVKXCacheForDeviceID(deviceID);
    if (!isGone) {
        undeleted_[deviceID] = pairingID;
        deletion_.failed();
    }
    changed_(deviceID);
}

// Meanwhile the computer may have been paired anew, which only an unlocked watch can tell.
void KeyPairings::deleteAgain() {
    if (!context_->monitor->deviceKeyBagUnlocked()) return deletion_.failed();
    for (const auto& [deviceID, pairingID] : std::exchange(undeleted_, {}))
        if (!keyPairingSessions_.runningFor(deviceID) &&
            context_->keys->secrets.keyPairingIDForDeviceID(deviceID) == pairingID)
            disableKeyPairingForDeviceID(deviceID, pairingID);
    if (undeleted_.empty()) deletion_.succeeded();
}
