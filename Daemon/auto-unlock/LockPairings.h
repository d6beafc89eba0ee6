#pragma once

#include "Daemon/auto-unlock/SDAutoUnlockPairingLockSession.h"

class AutoUnlockObservers;
class SDAutoUnlockSuggestionManager;

// Tells a peer that a pairing has ended; the message waits as long as any can. For any queue.
void sendDisableMessage(SDAutoUnlockTransport& transport, const std::string& deviceID,
                        const std::optional<std::string>& pairingID);

// The computer's pairings with watches: enabling, one request for each watch at a time, and disabling. A failed
// enabling ends the pairing that was there before. Lives on the session manager's queue.
class LockPairings final : private SDAutoUnlockSessionDelegate {
public:
    LockPairings(AutoUnlockContextRef context, const AutoUnlockObservers& observers,
                 SDAutoUnlockSuggestionManager& suggestions);

    void onqueue_createPairingLockSessionWithDevice(SFAutoUnlockDevice device, SecureBytes passcode);
    void cancelEnablingAutoUnlockForDeviceID(const std::string& deviceID);
    void cancelEnablingAllDevices();
    void updateForCloudPairing();

    bool disableAutoUnlockForDeviceID(const std::string& deviceID);
    // For a watch that is not listed now: by name or identifier, or all without either. False: there is no such
    // pairing.
    bool disableUnlisted(const std::string& name);
    void handleDisableMessageForLock(const SDUnlockDisable& message, const std::string& watchID);

    std::size_t count() const { return lockPairingSessions_.size(); }

private:
    void sessionDidReceiveKeyDeviceLocked(Session& session) override;
    void sessionDidCompleteWithError(Session& session, const Error& error) override;

    bool disablePairingForDeviceID(const std::string& deviceID, const std::optional<std::string>& pairingID);
    SFAutoUnlockDevice deviceOf(const SDAutoUnlockPairingLockSession& session) const;

    const AutoUnlockContextRef context_;
    const AutoUnlockObservers& observers_;
    SDAutoUnlockSuggestionManager& suggestions_;
    SessionList<SDAutoUnlockPairingLockSession> lockPairingSessions_;
};
