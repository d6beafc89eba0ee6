#include "Daemon/paired-unlock/key/KeySetup.h"

#include "Daemon/paired-unlock/SDUnlockTimeouts.h"
#include "Daemon/paired-unlock/key/KeyTransfer.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/keystore/DeviceLock.h"
#include "vuvidir/Logs.h"

KeySetup::KeySetup(SDUnlockSessionManager& manager, RemoteUnlock& unlock)
    : manager_(manager), unlock_(unlock), sessionTimer_(manager.queue, [this] { reset(); }) {}

template <class Message>
void KeySetup::answer(SDUnlockMessageType type, Message message, std::uint32_t sessionID, const Error& error) {
    message.sessionID = sessionID;
    if (error) message.errorCode = error.code;
    manager_.send(type, message, lastSend_.onFailure([this](const Error&) { manager_.disableUnlockPairing(); }));
    if (!error) return;
    manager_.disableUnlockPairing();
    reset();
}

void KeySetup::reset() {
    lastSend_.forget();
    sessionTimer_.cancel();
    setupAuthSession_ = {};
    unlock_.useEscrowRecord = true;  // the token may be one for former keys
}

Result<void> KeySetup::requireUnlocked(const std::string& textSuffix) const {
    if (!TRY(DeviceLock().hasPasscode()))
        return SFUnlockErrorWithCode(kSFUnlockErrorNoPasscode, "Device does not have a passcode set" + textSuffix);
    if (manager_.monitor->deviceKeyBagUnlocked()) return {};
    return SFUnlockErrorWithCode(kSFUnlockErrorLocked, "Device locked" + textSuffix);
}

Result<Bytes> KeySetup::renewKeys(ByteView watchKey) {
    const auto security = manager_.securityManager();
    if (!updateLongTermKey(*security, watchKey))
        return SFUnlockErrorWithCode(kSFUnlockErrorGeneric, "Failed to update long term key");
    return security->keys.localLongTermKey();
}

void KeySetup::handleClassALongTermKeyRequest(ByteView data) {
    const auto request = manager_.parseOrEmpty<SDUnlockClassALongTermKeyRequest>(data);
    const auto key = renewKeysFor(request);
    SDUnlockClassALongTermKeyResponse response;
    if (key)
        response.longTermKey = *key;
    else
        paired_unlock_log.error("handleClassALongTermKeyRequest: %{public}@", key.error().text);
    answer(SDUnlockMessageType::classALongTermKeyResponse, response, request.sessionID, key.error());
}

Result<Bytes> KeySetup::renewKeysFor(const SDUnlockClassALongTermKeyRequest& request) {
    TRY(requireUnlocked(" for ltk transfer"));
    if (!request.longTermKey.has())
        return SFUnlockErrorWithCode(kSFUnlockErrorBadMessage, "Missing long term key in protbuf");
    manager_.updateSecurityManager();
    return renewKeys(request.longTermKey.value());
}

void KeySetup::handleSetupRequest(ByteView data) {
    const auto request = manager_.parse<SDUnlockSetupRequest>(data);
    const auto created = createSessionFor(request);
    if (created)
        sessionTimer_.arm(SDUnlockRoundTripTimeout);
    else
        paired_unlock_log.error("handleSetupRequest: %{public}@", created.error().text);
    answer(SDUnlockMessageType::setupSessionCreated, created.valueOr({}), request ? request->sessionID.value() : 0,
           created.error());
}

Result<SDUnlockSetupSessionCreated> KeySetup::createSessionFor(const std::optional<SDUnlockSetupRequest>& request) {
    TRY(requireUnlocked());
    if (!request) return SFUnlockErrorWithCode(kSFUnlockErrorBadMessage, "Could not create protocol buffer object");
    manager_.updateSecurityManager();  // the secret is labelled with the watch's present name
    SDUnlockSetupSessionCreated created;
    if (request->longTermKey.has()) created.longTermKey = TRY(renewKeys(request->longTermKey.value()));
    created.token = TRY(handleEscrowSessionRequest());
    return created;
}

Result<Bytes> KeySetup::handleEscrowSessionRequest() {
    const auto security = manager_.securityManager();
    if (!security->keys.ltksExist()) return SFUnlockErrorWithCode(kSFUnlockErrorNoKeys, "No long term keys");

    setupAuthSession_ = security->escrowCreationSessionAsOriginator(SDUnlockSecurityManager::Role::originator);
    if (!setupAuthSession_.sessionIsValid()) {
        const vkx::Status status = setupAuthSession_.status();
        const bool badKeys = meansRefusedKey(status) || status == vkx::status::notPermitted;
        return SFUnlockErrorWithCode(badKeys ? kSFUnlockErrorBadKeys : kSFUnlockErrorGeneric,
                                     "Failed to create session");
    }
    if (auto token = setupAuthSession_.stepSessionWithData()) return std::move(*token);
    return SFUnlockErrorWithCode(kSFUnlockErrorGeneric, "Could not setup escrow session");
}

void KeySetup::handleCreateEscrowSecret(ByteView data) {
    const auto message = manager_.parseOrEmpty<SDUnlockSetupCreateSecret>(data);
    const auto token = createEscrowSecret(message);
    SDUnlockSetupCreateRecord record;
    if (token) {
        record.token = *token;
        manager_.enableUnlockPairing();
        reset();
        // A watch reports no lock while unlocking is off, so what we have heard before may be stale.
        unlock_.remoteDeviceLocked = true;
    } else {
        paired_unlock_log.error("handleCreateEscrowSecret: %{public}@", token.error().text);
    }
    answer(SDUnlockMessageType::setupCreateRecord, record, message.sessionID, token.error());
}

Result<Bytes> KeySetup::createEscrowSecret(const SDUnlockSetupCreateSecret& message) {
    const auto failure = [](std::string text) { return SFUnlockErrorWithCode(kSFUnlockErrorGeneric, std::move(text)); };
    if (!manager_.monitor->deviceKeyBagUnlocked()) return SFUnlockErrorWithCode(kSFUnlockErrorLocked, "Device locked");
    if (!message.token.has()) return failure("No remote step data in message");

    const auto security = manager_.securityManager();
    auto token = setupAuthSession_.stepSessionWithData(message.token.value());
    if (!token && setupAuthSession_.status() == vkx::status::badSignature) {
        paired_unlock_log.error("Bad signature, deleting bad LTKs");
        security->keys.deleteLongTermKeys();
        return SFUnlockErrorWithCode(kSFUnlockErrorBadKeys, "Could not complete step");
    }
    if (!token) return failure("Could not complete step");

    const auto secret = setupAuthSession_.generateEscrowSecret();
    if (!secret) return failure("Failed to create escrow secret");
    if (!security->secret.storeEscrowData(*secret))
        return failure(formatText("Failed to store escrow secret (locked = %@)",
                                  manager_.monitor->deviceKeyBagLocked() ? "YES" : "NO"));
    return std::move(*token);
}
