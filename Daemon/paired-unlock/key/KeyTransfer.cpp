#include "Daemon/paired-unlock/key/KeyTransfer.h"

#include "Daemon/paired-unlock/SDUnlockTimeouts.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/keystore/Vaultine.h"
#include "vuvidir/Logs.h"

namespace {
constexpr Duration keyTransferTimeout = SDUnlockStartLTKTimeout + SDUnlockLongTermKeySendTimeout + 10s;
}

bool updateLongTermKey(SDUnlockSecurityManager& security, ByteView watchKey) {
    using enum SDUnlockSecurityManager::KeyClass;
    if (watchKey.empty()) return false;
    const Bytes local = security.generateLocalLongTermKey(keySide);
    const Bytes remote = security.signRemoteKey(watchKey, local, keySide, lockSide);
    return !remote.empty() && security.keys.updateLocalLongTermKey(local, remote);
}

KeyTransfer::KeyTransfer(SDUnlockSessionManager& manager)
    : manager_(manager), longTermKeyTimer_(manager.queue, [this] {
          paired_unlock_log.notice("Long-term key timer fired, resetting state");
          finish();
          manager_.abortDevicePairingWithReason(SDUnlockAbortReasonResponseTimeoutError);
      }) {}

bool KeyTransfer::isPairingUnderWay() const { return manager_.inConfigureState() && !manager_.deviceIsPaired(); }

bool KeyTransfer::keyBagIsOpen() const {
    return manager_.monitor->deviceKeyBagUnlocked() || manager_.monitor->deviceKeyBagDisabled();
}

void KeyTransfer::deviceDidEnterConfigurationState() {
    paired_unlock_log.notice("Received config state notification");
    if (isPairingUnderWay()) return handleConfigState();
    paired_unlock_log.error("Received notification out of state (state = %d, isPaired = %@)",
                            manager_.pairingCompatibilityState(), manager_.deviceIsPaired());
}

void KeyTransfer::handleConfigState() {
    ltkWaitingForUnlock_ = !keyBagIsOpen();
    if (!ltkWaitingForUnlock_) startLTKExchange();
}

void KeyTransfer::keyBagLockStateChange() {
    if (!ltkWaitingForUnlock_ || !keyBagIsOpen()) return;
    ltkWaitingForUnlock_ = false;
    if (isPairingUnderWay()) startLTKExchange();
}

void KeyTransfer::startLTKExchange() {
    manager_.updateSecurityManager();
    takeVaultineAssertion();
    sendStartLTKTransfer();
}

void KeyTransfer::takeVaultineAssertion() {
    paired_unlock_log.notice("Taking keybag assertion");
    if (keybagAssertion_) return;
    keybagAssertion_ = VTNDeviceLockAssertion({{kVTNAssertionKey, kVTNAssertionHoldUnlocked},
                                               {kVTNAssertionTimeout, toSeconds(keyTransferTimeout)}})
                           .valueOr({});
}

void KeyTransfer::sendStartLTKTransfer() {
    paired_unlock_log.notice("Restarting long-term key timer");
    longTermKeyTimer_.arm(keyTransferTimeout);
    manager_.send(SDUnlockMessageType::startLTKTransfer, SDUnlockStartLTKTransfer(),
                  lastSend_.onFailure([this](const Error&) {
                      paired_unlock_log.error("Failed to start LTK transfer");
                      finish();
                      manager_.abortDevicePairingWithReason(SDUnlockAbortReasonSendRequestError);
                  }));
}

void KeyTransfer::handleLongTermKeyRequest(ByteView data) {
    const auto request = manager_.parseOrEmpty<SDUnlockLongTermKeyRequest>(data);
    Bytes ownKey;
    if (!manager_.inConfigureState()) {
        paired_unlock_log.error("Failed to setup long-term key, incorrect state = %d",
                                manager_.pairingCompatibilityState());
    } else if (manager_.updateSecurityManager();
               updateLongTermKey(*manager_.securityManager(), request.longTermKey.value())) {
        ownKey = manager_.securityManager()->keys.localLongTermKey();
    } else {
        const bool hasKey = request.longTermKey.has();
        paired_unlock_log.error("Failed to sign remote key (has remote key = %@, remote key = %@)", hasKey,
                                toHex(request.longTermKey.value()));
        manager_.abortDevicePairingWithReason(hasKey ? SDUnlockAbortReasonKeyStorageError
                                                     : SDUnlockAbortReasonInfoError);
    }
    finish();
    sendLongTermKeyResponse(ownKey, request.requestID);
}

void KeyTransfer::sendLongTermKeyResponse(const Bytes& key, const proto::text& requestID) {
    SDUnlockLongTermKeyResponse response;
    response.requestID = requestID;
    if (key.empty())
        response.keyFailed = true;
    else
        response.longTermKey = key;
    manager_.send(SDUnlockMessageType::longTermKeyResponse, response, lastSend_.onFailure([this](const Error&) {
        paired_unlock_log.error(
            "Transferring long-term keys failed. Paired Unlock will not work until devices completely re-pair");
        manager_.abortDevicePairingWithReason(SDUnlockAbortReasonSendResponseError);
    }));
}

void KeyTransfer::pairingEnded() {
    ltkWaitingForUnlock_ = false;
    finish();
}

void KeyTransfer::finish() {
    lastSend_.forget();
    paired_unlock_log.notice("Invalidating long-term key timer");
    longTermKeyTimer_.cancel();
    paired_unlock_log.notice("Releasing keybag assertion");
    keybagAssertion_.cancel();
}
