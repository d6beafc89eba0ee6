#include "Daemon/auto-unlock/OwnWatchInfo.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockZPLKInfo.h"
#include "Daemon/auto-unlock/KeyState.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"

void OwnWatchInfo::sendWatchInfoIfNeeded(bool force) {
    if (context_->role != AutoUnlockRole::key || !context_->transport->activeDevice()) return;
    const KeyState state = KeyState::current();
    SDAutoUnlockWatchInfo info;
    info.version = 1;
    info.unlocked = state.unlocked;
    info.onWrist = state.onWrist;
    info.unlockEnabled = context_->keys->localDeviceEnabledAsKey();
    info.wristDetectDisabled = state.wristDetectDisabled;
    if (!force && lastSent_ == info.data()) return;
    lastSent_ = info.data();

    // A phone that misses it was away, and asks when it is back.
    auto_unlock_log.notice("Sending watch info %@", info);
    context_->transport->sendPayloadWithErrorHandler(
        {.payload = info.data(),
         .toDevice = std::string(QDNDefaultPairedDevice),
         .type = SDAutoUnlockMessageTypeWatchInfo,
         .timeoutSeconds = toSeconds(SDAutoUnlockMessageTimeout)},
        [](const Error& error) { auto_unlock_log.error("Failed to send watch info: %@", error); });
}

void OwnWatchInfo::storeWatchZPLKInfoCache() {
    watchZPLKInfoCache_ = SDAutoUnlockZPLKInfoCacheForDictionary(context_->monitor->zplkInfo().value_or(Dictionary()));
    auto_unlock_log.notice("Stored watch ZPLK info");
}

void OwnWatchInfo::clearWatchZPLKCache() {
    auto_unlock_log.notice("Cleared watch ZPLK info cache");
    watchZPLKInfoCache_.reset();
}
