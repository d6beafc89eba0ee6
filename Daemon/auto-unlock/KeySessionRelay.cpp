#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock/SDAutoUnlockKeySession.h"
#include "Daemon/auto-unlock/WatchCaches.h"
#include "platform/log/TracePoint.h"

namespace {

constexpr std::int64_t ignoredSendErrorCode = 24;  // of device messaging; a relay goes on after it

struct PreparedStep {
    std::optional<Bytes> request;  // an encoded SDUnlockSessionKeyExchangeRequest
    std::uint32_t vkxSessionID = 0;
};

// Falling back to the escrow secret clears the lock's wish for a token.
PreparedStep choosePreparedStep(const SDAutoUnlockKeyDataCache& cache, SDAutoUnlockZPLKInfo& info) {
    if (info.useToken && cache.tokenFirstStep.has()) {
        auto_unlock_log.notice("Using cached token");
        return {cache.tokenFirstStep.get(), cache.tokenSessionID};
    }
    if (cache.escrowFirstStep.has()) {
        auto_unlock_log.notice("Using cached escrow");
        info.useToken = false;
        return {cache.escrowFirstStep.get(), cache.escrowSessionID};
    }
    auto_unlock_log.notice("Cache missing escrow step data");
    return {.vkxSessionID = info.useToken ? cache.tokenSessionID.value() : 0};
}

}  // namespace

void SDAutoUnlockKeySession::handleInitialProxyMessageFromLock(SDAutoUnlockSessionWrapper wrapper) {
    tracePoint(keyTrace::relayingFromLock);
    type_ = Type::phoneProxy;
    wrapper.zplkCacheID = 0;
    if (const auto cache = watchCaches_->companionZPLKInfoCache) {
        const auto info = openingInfo();
        if (!info) return;
        sendOverBLE(wrapPayload(*info, SDAutoUnlockMessageTypeZPLKInfo), failingWith("Proxy message failed"));
        wrapper.zplkCacheID = cache->cacheID;
        watchCaches_->clearCompanionZPLKCache();
    } else {
        auto_unlock_log.notice("Missing ZPLK cache");
    }
    auto_unlock_log.notice("Set wrapper cache ID %ld", wrapper.zplkCacheID.value());
    sendCachedKeyExchangeRequestWithWrapper(std::move(wrapper));
}

void SDAutoUnlockKeySession::sendCachedKeyExchangeRequestWithWrapper(SDAutoUnlockSessionWrapper wrapper) {
    const auto cache = watchCaches_->cachedKeyDataForDeviceID(deviceID_);
    auto_unlock_log.notice("Cached key data (device %@, key cache %@)", deviceID_, cache);
    if (!cache) {
        auto_unlock_log.notice("Missing cache, falling back");
        return sendToKey(SDAutoUnlockMessageTypeProxyRequest, wrapper);
    }

    auto info = proto::decodeOrEmpty<SDAutoUnlockZPLKInfo>(wrapper.payload.value());
    const PreparedStep step = choosePreparedStep(*cache, info);
    auto_unlock_log.notice("Setting vkx session id %d", step.vkxSessionID);
    wrapper.payload = info.data();
    wrapper.vkxSessionID = step.vkxSessionID;
    sendToKey(SDAutoUnlockMessageTypeProxyRequest, wrapper);
    if (step.request) {
        auto_unlock_log.notice("Sending Cached SDUnlockSessionKeyExchangeRequest");
        sendOverBLE(envelope::forBLE(SDAutoUnlockMessageTypeSessionKeyExchangeRequest, sessionID, *step.request),
                    failingWith("Exchange request failed"));
    }
    watchCaches_->clearCachedKeyDataForDeviceID(deviceID_);
}

void SDAutoUnlockKeySession::handleProxyMessageFromLock(const SDAutoUnlockSessionWrapper& wrapper) {
    tracePoint(keyTrace::relayingFromLock);
    sendToKey(SDAutoUnlockMessageTypeProxyMessage, wrapper);
}

// A phone passes the envelope on to the lock; for a watch it is the lock's.
void SDAutoUnlockKeySession::handleProxyMessageFromPairedDevice(const Bytes& data) {
    const auto wrapper = proto::decode<SDAutoUnlockSessionWrapper>(data);
    if (!wrapper) return auto_unlock_log.error("Failed to deserialize wrapper data");
    if (type_ != Type::phoneProxy) return handleDefaultMessage(*wrapper);

    tracePoint(keyTrace::relayingFromWatch);
    sendOverBLE(*wrapper, failingWith("Proxy message failed"));
    tracePoint(keyTrace::sentToLock);
    restartResponseTimer(SDAutoUnlockAuthSessionSendTimeout);
}

void SDAutoUnlockKeySession::sendToKey(SDAutoUnlockMessageType type, const SDAutoUnlockSessionWrapper& wrapper) {
    sendToPairedDevice(type, wrapper, failingWith("Exchange request failed"));
    tracePoint(keyTrace::sentToWatch);
    restartResponseTimer(SDAutoUnlockAuthSessionSendTimeout);
}

void SDAutoUnlockKeySession::sendToPairedDevice(SDAutoUnlockMessageType type, const SDAutoUnlockSessionWrapper& wrapper,
                                                Completion completion) {
    context_->transport->sendPayload(
        messageTo(QDNDefaultPairedDevice, type, wrapper.data(), SDAutoUnlockAuthSessionSendTimeout),
        onSessionQueue([completion = std::move(completion)](bool success, const Error& error) {
            if (success || error.code != ignoredSendErrorCode) completion(success ? Error() : error);
        }));
}

void SDAutoUnlockKeySession::sendProxyCompleteMessage() {
    auto_unlock_log.notice("Sending Proxy Complete");
    context_->transport->sendPayloadWithErrorHandler(
        messageTo(QDNDefaultPairedDevice, SDAutoUnlockMessageTypeProxyComplete, {}, SDAutoUnlockAuthSessionSendTimeout),
        [](const Error&) { auto_unlock_log.error("Failed to send proxy complete"); });
}
