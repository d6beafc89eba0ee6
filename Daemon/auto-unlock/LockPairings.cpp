#include "Daemon/auto-unlock/LockPairings.h"

#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock/AutoUnlockObservers.h"
#include "Daemon/auto-unlock/SDAutoUnlockSuggestionManager.h"
#include "Daemon/auto-unlock/SuggestionRecords.h"
#include "platform/queues/Device.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

void sendDisableMessage(SDAutoUnlockTransport& transport, const std::string& deviceID,
                        const std::optional<std::string>& pairingID) {
    SDUnlockDisable message;
    message.version = 1;
    message.pairingID = pairingID;
    auto_unlock_log.notice("Sending %{public}@ %@", message.className(), message);
    transport.sendPayloadWithErrorHandler(
        {.payload = message.data(), .toDevice = deviceID, .type = SDAutoUnlockMessageTypeDisable},
        [deviceID](const Error& error) {
            auto_unlock_log.error("Error sending disable message (device id: %@, error: %@)", deviceID, error);
        });
}

LockPairings::LockPairings(AutoUnlockContextRef context, const AutoUnlockObservers& observers,
                           SDAutoUnlockSuggestionManager& suggestions)
    : context_(std::move(context)), observers_(observers), suggestions_(suggestions) {}

void LockPairings::onqueue_createPairingLockSessionWithDevice(SFAutoUnlockDevice device, SecureBytes passcode) {
    // A cancelled one counts too: its end disables the pairing once more.
    if (lockPairingSessions_.findIf([&](const Session& session) { return session.deviceID() == device.uniqueID; }))
        return auto_unlock_log.notice("Pairing lock session in progress %@", device.uniqueID);

    SDAutoUnlockPairingLockSession::Request request{std::move(device), std::move(passcode)};
    request.upsellDevice = suggestions_.suggestedDeviceID.take(request.device.uniqueID);
    request.setupRetryDevice = suggestions_.setupRetryDeviceID.take(request.device.uniqueID);
    lockPairingSessions_.add(Session::Basics{context_, *this, Device::current().random.uuid()}, std::move(request))
        ->start();
}

void LockPairings::cancelEnablingAutoUnlockForDeviceID(const std::string& deviceID) {
    auto_unlock_log.notice("Cancel enabling device %@", deviceID);
    const auto session = lockPairingSessions_.runningFor(deviceID);
    if (!session) return auto_unlock_log.notice("No pairing lock session to cancel (device id: %@)", deviceID);
    session->cancel();
    disablePairingForDeviceID(deviceID, session->sessionID.text());
}

void LockPairings::cancelEnablingAllDevices() {
    auto_unlock_log.notice("Cancel enabling all devices");
    for (const auto& session : lockPairingSessions_) cancelEnablingAutoUnlockForDeviceID(session->deviceID());
}

void LockPairings::updateForCloudPairing() {
    for (const auto& session : lockPairingSessions_) session->updateForCloudPairing();
}

void LockPairings::sessionDidReceiveKeyDeviceLocked(Session& session) {
    observers_.notifyObserverOfKeyDeviceLockWithDevice(deviceOf(*lockPairingSessions_.find(session)));
}

void LockPairings::sessionDidCompleteWithError(Session& ended, const Error& reported) {
    const auto session = lockPairingSessions_.retire(ended);
    const Error error = session->canceled() ? autoUnlockError(autoUnlockCode::cancelled, "Pairing canceled") : reported;
    if (error) {
        if (!session->requestedDevice.placeholder)
            disablePairingForDeviceID(session->deviceID(), session->sessionID.text());
        observers_.notifyObserverOfFailedToEnableDevice(deviceOf(*session), error);
    } else {
        setFeatureSuggestedForDeviceID(session->deviceID());
        setRetriedSetup();
        context_->keys->updateDynamicStoreEnabled();
        observers_.notifyObserverOfEnabledDevice(deviceOf(*session));
    }
    context_->directory->updateApproveBluetoothIDs();
}

// A client knows its answer by the device's identifier, so one that is gone is named as it was asked for.
SFAutoUnlockDevice LockPairings::deviceOf(const SDAutoUnlockPairingLockSession& session) const {
    const std::optional<QDNDevice> device = context_->transport->qdnDeviceForUniqueID(session.deviceID());
    if (!device) return session.requestedDevice;
    return context_->directory->autoUnlockDeviceForQDNDevice(*device, AutoUnlockDirectory::CloudPairing::optional)
        .value();
}

bool LockPairings::disableAutoUnlockForDeviceID(const std::string& deviceID) {
    const bool disabled = disablePairingForDeviceID(deviceID, context_->keys->pairings.pairingIDForWatchID(deviceID));
    context_->directory->updateApproveBluetoothIDs();
    return disabled;
}

bool LockPairings::disableUnlisted(const std::string& name) {
    std::vector<std::string> watchIDs = context_->keys->pairings.allPairedWatchDeviceIDs();
    std::erase_if(watchIDs, [&](const std::string& watchID) {
        return !name.empty() && !equalIgnoringCase(watchID, name) &&
               context_->transport->deviceNameForDeviceID(watchID) != name;
    });
    for (const std::string& watchID : watchIDs) disableAutoUnlockForDeviceID(watchID);
    return !watchIDs.empty();
}

bool LockPairings::disablePairingForDeviceID(const std::string& deviceID, const std::optional<std::string>& pairingID) {
    auto_unlock_log.notice("Disabling (device ID: %@, pairingID: %@)", deviceID, pairingID);
    const bool disabled = context_->keys->disablePairingWithKeyDevice(deviceID);
    sendDisableMessage(*context_->transport, deviceID, pairingID);
    return disabled;
}

void LockPairings::handleDisableMessageForLock(const SDUnlockDisable& message, const std::string& watchID) {
    const std::optional<std::string> local = context_->keys->pairings.pairingIDForWatchID(watchID);
    if (local && message.pairingID.has() && local != message.pairingID.get())
        return auto_unlock_log.notice("Not disabling (local pairingID: %@, received pairingID: %@)", local,
                                      message.pairingID.get());
    context_->keys->disablePairingWithKeyDevice(watchID);
}
