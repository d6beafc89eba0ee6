#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiRequest.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiManager.h"
#include "platform/queues/Device.h"
#include "vuvidir/Logs.h"

SDAutoUnlockWiFiRequest::SDAutoUnlockWiFiRequest()
    : SDAutoUnlockWiFiRequest(SDAutoUnlockWiFiManager::sharedManager()) {}

SDAutoUnlockWiFiRequest::SDAutoUnlockWiFiRequest(const std::shared_ptr<SDAutoUnlockWiFiManager>& manager)
    : identifier(Device::current().random.uuid().text()), manager_(manager), queue_(manager->queue) {}

void SDAutoUnlockWiFiRequest::activateWithCompletion(const std::function<void(const Error&)>& completion) {
    if (activateCalled_.exchange(true) || invalidateCalled_) return;
    if (zplkInfo && queueAvailableHandler) {
        if (const auto manager = manager_.lock()) manager->addWiFiRequest(shared_from_this());
        return;
    }
    auto_unlock_log.notice("Missing required properties (zplk info: %@, queue available handler: %{public}@)", zplkInfo,
                           flagText(queueAvailableHandler != nullptr));
    if (completion) completion(posixError(posix::invalidArgument, "Activate failed with invalid parameters"));
    invalidate();
}

void SDAutoUnlockWiFiRequest::invalidate() {
    // On the handlers' queue, so that none is just about to begin.
    const auto silence = [this] { return !invalidateCalled_.exchange(true); };
    if (!(queue_->isCurrent() ? silence() : queue_->syncValue(silence))) return;
    if (const auto manager = manager_.lock()) manager->cancelWiFiRequest(shared_from_this());
}

void SDAutoUnlockWiFiRequest::_invalidate() {
    invalidateCalled_ = true;
    std::unique_lock lock(mutex_);
    const Task invalidated = std::exchange(invalidationHandler_, nullptr);
    rangingPeer_.reset();
    lock.unlock();

    queueAvailableHandler = nullptr;
    zplkStartedHandler = nullptr;
    peerFoundHandler = nullptr;
    rangingStartedHandler = nullptr;
    rangingCompletedHandler = nullptr;
    if (invalidated) invalidated();
}

void SDAutoUnlockWiFiRequest::completeRanging(const wifi::RangingResults& results, const Error& error) {
    if (invalidateCalled_) return;
    {
        const std::lock_guard lock(mutex_);
        wifiRangingResults_ = results;
        wifiRangingError_ = error;
    }
    tell(rangingCompletedHandler, results, error);
}

void SDAutoUnlockWiFiRequest::setRangingPeer(SDAutoUnlockRangingPeer peer) {
    const std::lock_guard lock(mutex_);
    rangingPeer_ = std::move(peer);
}

void SDAutoUnlockWiFiRequest::setInvalidationHandler(Task handler) {
    const std::lock_guard lock(mutex_);
    invalidationHandler_.swap(handler);
}

std::optional<SDAutoUnlockRangingPeer> SDAutoUnlockWiFiRequest::rangingPeer() const {
    const std::lock_guard lock(mutex_);
    return rangingPeer_;
}

wifi::RangingResults SDAutoUnlockWiFiRequest::wifiRangingResults() const {
    const std::lock_guard lock(mutex_);
    return wifiRangingResults_;
}

Error SDAutoUnlockWiFiRequest::wifiRangingError() const {
    const std::lock_guard lock(mutex_);
    return wifiRangingError_;
}
