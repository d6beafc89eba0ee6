#include "Daemon/paired-unlock/lock/LockKeyTransfer.h"

#include "Daemon/paired-unlock/SDUnlockTimeouts.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/queues/Device.h"
#include "vuvidir/Logs.h"

namespace {
constexpr const char* transferExitReason = "SDUnlockLTKTransferPreventExitReason";
}

bool updateLongTermKeys(SDUnlockSecurityManager& security, const Bytes& ownKey, ByteView phoneKey) {
    using enum SDUnlockSecurityManager::KeyClass;
    const Bytes signedKey = security.signRemoteKey(phoneKey, ownKey, lockSide, keySide);
    if (signedKey.empty()) return false;
    security.resetEscrowRecord();  // only the old keys can name it
    return security.keys.updateLocalLongTermKey(ownKey, signedKey);
}

LockKeyTransfer::LockKeyTransfer(SDUnlockSessionManager& manager)
    : manager_(manager), longTermKeyTimer_(manager.queue, [this] {
          paired_unlock_log.notice("Long-term key timer fired, resetting state");
          resetLongTermKeyRequest();
      }) {}

void LockKeyTransfer::handleStartLTK() {
    manager_.updateSecurityManager();
    tempLongTermKey_ =
        manager_.securityManager()->generateLocalLongTermKey(SDUnlockSecurityManager::KeyClass::lockSide);
    if (tempLongTermKey_.empty())
        return paired_unlock_log.error("Failed to get long term information (key = %@)", isOutstanding());
    manager_.monitor->addPreventExitForLocaleReason(transferExitReason);
    requestID_ = Device::current().random.uuid().text();
    sendLongTermKeyRequest();
}

void LockKeyTransfer::sendLongTermKeyRequest() {
    SDUnlockLongTermKeyRequest request;
    request.longTermKey = tempLongTermKey_;
    request.requestID = requestID_;
    paired_unlock_log.notice("Restarting long-term key timer");
    longTermKeyTimer_.arm(2 * SDUnlockLongTermKeySendTimeout);
    manager_.send(SDUnlockMessageType::longTermKeyRequest, request, lastSend_.onFailure([this](const Error&) {
        paired_unlock_log.error("Transferring long-term keys failed.");
        resetLongTermKeyRequest();
    }));
}

void LockKeyTransfer::handleLongTermKeyResponse(ByteView data) {
    const auto response = manager_.parseOrEmpty<SDUnlockLongTermKeyResponse>(data);
    if (!isOutstanding() || response.requestID.get() != requestID_)
        return paired_unlock_log.error(
            "Incorrect request ID in response (has request ID = %@, response request ID = %@, local request ID  = %@)",
            response.requestID.has(), response.requestID.get(), requestID_);

    if (response.keyFailed.has())
        paired_unlock_log.error("Long-Term key failed on the other side");
    else if (!response.longTermKey.has())
        paired_unlock_log.error(
            "Long-Term key response is missing information (has remote key = %@, remote key = %{private}@)", false, "");
    else if (!updateLongTermKeys(*manager_.securityManager(), tempLongTermKey_, response.longTermKey.value()))
        paired_unlock_log.error("Failed to sign remote key");
    resetLongTermKeyRequest();
}

void LockKeyTransfer::resetLongTermKeyRequest() {
    if (!isOutstanding()) return;
    lastSend_.forget();
    paired_unlock_log.notice("Invalidating long-term key timer");
    longTermKeyTimer_.cancel();
    tempLongTermKey_.clear();
    requestID_.clear();
    manager_.monitor->removePreventExitForLocaleReason(transferExitReason);
}
