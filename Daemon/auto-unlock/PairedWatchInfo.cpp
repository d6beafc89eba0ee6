#include "Daemon/auto-unlock/PairedWatchInfo.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"

namespace {
constexpr Duration nearbySettleTime = 4s;
}

PairedWatchInfo::PairedWatchInfo(AutoUnlockContextRef context, Task changed)
    : context_(std::move(context)),
      changed_(std::move(changed)),
      nearbyPushTimer_(context_->queue, context_->whileAlive([this] { handleNearbyStateChanged(); })) {}

void PairedWatchInfo::start() {
    previousNearbyState_ = context_->transport->deviceNearby();
    if (previousNearbyState_) sendWatchInfoRequest();
}

void PairedWatchInfo::sendWatchInfoRequest() const {
    if (context_->role == AutoUnlockRole::key) return;
    SDAutoUnlockWatchInfoRequest request;
    request.version = 1;
    context_->transport->sendPayloadWithErrorHandler(
        {.payload = request.data(),
         .toDevice = std::string(QDNDefaultPairedDevice),
         .type = SDAutoUnlockMessageTypeWatchInfoRequest,
         .timeoutSeconds = toSeconds(SDAutoUnlockMessageTimeout)},
        [](const Error& error) { auto_unlock_log.error("Failed to send watch request: %@", error); });
}

void PairedWatchInfo::didReceiveWatchInfo(const Bytes& data) {
    const auto info = proto::decodeOrEmpty<SDAutoUnlockWatchInfo>(data);
    auto_unlock_log.notice("Received watch info %@", info);
    waitingForWatchInfo_ = false;
    watch_ = {info.unlockEnabled, info.unlocked, info.onWrist, info.wristDetectDisabled};
    context_->monitor->updatePairedWatchWristState(watch_.wristDetectDisabled ? WristState::detectDisabled
                                                   : watch_.onWrist           ? WristState::on
                                                                              : WristState::off);

    if (info.cachedKeyExchangeData.has() && booleanValueForPreference("AUUseVKXCache", true)) {
        caches->cachedKeyExchangeRequests =
            KeyStoreSessions::exchangeRequestsForData(info.cachedKeyExchangeData.value());
        auto_unlock_log.notice("Received cached key data");
    } else {
        auto_unlock_log.notice("Clearing cached key data");
        caches->cachedKeyExchangeRequests.clear();
    }
    if (info.zplkInfo.has() && booleanValueForPreference("AUUseZPLKCache", true)) {
        caches->companionZPLKInfoCache = proto::decode<SDAutoUnlockZPLKInfoCache>(info.zplkInfo.value());
        auto_unlock_log.notice("Received ZPLK cache");
    } else {
        caches->clearCompanionZPLKCache();
    }
    receivedWatchInfoDate_ = context_->now();
    changed_();
}

void PairedWatchInfo::handleNearbyChangeCoalesced() {
    nearbyDeviceChangedDate_ = context_->now();
    if (!nearbyPushTimer_.armed()) waitingForWatchInfo_ = true;
    nearbyPushTimer_.arm(nearbySettleTime);
}

void PairedWatchInfo::handleNearbyStateChanged() {
    const bool nearby = context_->transport->deviceNearby();
    if (std::exchange(previousNearbyState_, nearby) == nearby) return;
    if (!nearby) {
        watch_ = {};
        caches->cachedKeyExchangeRequests.clear();
        caches->clearCompanionZPLKCache();
    } else if (waitingForWatchInfo_) {
        sendWatchInfoRequest();
    }
    changed_();
}
