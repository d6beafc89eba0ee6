#include "Daemon/auto-unlock/UnlockFrames.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockEncryptedEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock/AutoUnlockAttempts.h"
#include "Daemon/auto-unlock/KeySessions.h"
#include "Daemon/auto-unlock/PowerUse.h"
#include "Daemon/nearby/LinkNotifications.h"
#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"

UnlockFrames::UnlockFrames(AutoUnlockContextRef context, AutoUnlockAttempts& attempts, KeySessions& keySessions)
    : context_(std::move(context)), attempts_(attempts), keySessions_(keySessions) {
    const auto observe = [this](std::string_view name, std::string_view deviceKey, auto handler) {
        observers_.push_back(NotificationCenter::current()->observeOn(
            context_->queue, name, context_->whileAlive([=](const Notification& notification) {
                if (const auto device = bleDeviceIn(notification, deviceKey)) handler(*device, notification.userInfo);
            })));
    };
    observe(SDNearbyAgentNotificationUnlockBLEDataReceived, SDNearbyAgentNotificationInfoKeyBLEDevice,
            [this](const SFBLEDevice& device, const Dictionary& info) {
                handleBLEDataReceived(device, info.get(SDNearbyAgentNotificationInfoKeyBLEData, Bytes()));
            });
    observe(SFBluetoothNotificationNameConnected, SFBluetoothNotificationKeyPeerDevice,
            [this](const SFBLEDevice& device, const Dictionary& info) {
                const Date start{Date::referenceSince1970 + info.get(SFBluetoothNotificationKeyConnectStart, 0.0)};
                attempts_.deviceConnected({device, start, info.get(SFBluetoothNotificationKeyConnectTime, 0.0)});
            });
    observe(SFBluetoothNotificationNameDisconnected, SFBluetoothNotificationKeyPeerDevice,
            [this](const SFBLEDevice& device, const Dictionary&) { keySessions_.deviceDisconnected(device); });
}

void UnlockFrames::handleBLEDataReceived(const SFBLEDevice& sender, ByteView data) {
    const auto outer = proto::decodeOrEmpty<SDAutoUnlockSessionWrapper>(data);
    auto_unlock_log.notice("Received wrapper %@", outer);
    const Result<envelope::Opened> opened = envelope::readFromBLE(data, sender.identifier, *context_->keys);
    if (opened.error().domain == SFAutoUnlockErrorDomain) return sendDecryptionFailure(sender, opened.error().code);
    if (!opened) return auto_unlock_log.error("Failed to deserialize wrapper data");

    const SDAutoUnlockSessionWrapper& wrapper = opened->plain;
    if (wrapper.messageType == SDAutoUnlockMessageTypeDecryptionFailed) {
        if (const auto session = attempts_.lockSessionWith(sender))
            return session->handleDecryptionFailure(
                proto::decodeOrEmpty<SDAutoUnlockDecryptionFailed>(wrapper.payload.value()).errorCode);
    }
    const std::optional<Uuid> sessionID = envelope::uuidIn(wrapper.sessionID);
    if (!sessionID)
        return auto_unlock_log.error(wrapper.sessionID.has() ? "Could not create session ID" : "Missing session ID");
    auto_unlock_log.notice("Received wrapper %@, session ID %@", wrapper, sessionID);

    if (outer.messageType == SDAutoUnlockMessageTypeProxyTrigger) return handleProxyTriggerFromBLEDevice(sender);
    route({sender, *sessionID, wrapper, opened->wasEncrypted});
}

void UnlockFrames::route(const UnlockFrame& frame) {
    const std::shared_ptr<SDAutoUnlockAuthSession> candidates[] = {keySessions_.sessionWithID(frame.sessionID),
                                                                   attempts_.lockSessionWith(frame.sender)};
    for (const auto& session : candidates)
        if (session && session->accepts(frame)) return session->handleMessageWithWrapper(frame.wrapper);
    if (opensKeySession(frame)) return keySessions_.createKeySessionWithBLEDevice(frame);
    auto_unlock_log.error("No session for session ID: %@", frame.sessionID);
}

bool UnlockFrames::opensKeySession(const UnlockFrame& frame) const {
    return context_->role == AutoUnlockRole::key && frame.wrapper.messageType == SDAutoUnlockMessageTypeZPLKInfo &&
           frame.isProtected() &&
           std::ranges::any_of(
               context_->transport->qdnDeviceIDsForBluetoothID(frame.sender.identifier),
               [&](const auto& computer) { return context_->keys->secrets.escrowSecretExistsForDevice(computer); });
}

void UnlockFrames::sendDecryptionFailure(const SFBLEDevice& device, std::int64_t code) const {
    auto_unlock_log.error("Failed to decrypt message (error code: %ld)", code);
    SDAutoUnlockDecryptionFailed failure;
    failure.version = 1;
    failure.errorCode = static_cast<std::uint32_t>(
        context_->monitor->deviceWasUnlockedOnce() ? code : autoUnlockCode::notFirstUnlocked);
    SDAutoUnlockSessionWrapper wrapper;
    wrapper.version = envelope::plainVersion;
    wrapper.messageType = SDAutoUnlockMessageTypeDecryptionFailed;
    wrapper.payload = failure.data();
    auto_unlock_log.notice("Sending %@ Wrapper %@", failure, wrapper);
    context_->nearbyAgent->sendUnlockData(wrapper.data(), device, [](const Error& error) {
        auto_unlock_log.error("Completed sending decryption failed message (error: %@)", error);
    });
}

void UnlockFrames::handleProxyTriggerFromBLEDevice(const SFBLEDevice& device) const {
    // Anybody can take a Bluetooth identifier, but no stranger gets an encrypted link.
    if (!device.encrypted || !context_->transport->qdnDeviceForBluetoothID(device.identifier))
        return auto_unlock_log.error("Ignoring proxy trigger from unknown device %@", device.identifier);

    auto_unlock_log.notice("Sending SDAutoUnlockMessageTypeProxyTrigger");
    logAutoUnlockPowerEvent(JoulebookEventType::trigger, SDAutoUnlockJoulebookStateStart, device.identifier);
    context_->transport->sendPipePayload(
        {}, SDAutoUnlockMessageTypeProxyTrigger, {}, toSeconds(SDAutoUnlockMessageTimeout),
        [peer = device.identifier](const Error& error) {
            if (error) auto_unlock_log.error("Failed to send proxy trigger (error %@)", error);
            logAutoUnlockPowerEvent(JoulebookEventType::trigger, SDAutoUnlockJoulebookStateEnd, peer);
        });
}
