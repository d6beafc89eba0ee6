#include "Daemon/flicket/archive/ZipperEvents.h"

#include <algorithm>

#include "platform/queues/Engine.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Archive.h"

namespace {

constexpr Duration progressInterval = 200ms;
constexpr Duration closingPause = 500ms, shortestShownTransfer = 950ms;

std::int32_t secondsRemaining(std::int64_t bytesLeft, std::int64_t bytesCopied, Duration elapsed) {
    if (elapsed <= 0s || bytesCopied <= 0) return 0;
    const float rate = bytesCopied / toSeconds(elapsed);
    return std::clamp<double>(bytesLeft / rate, 0, INT32_MAX);
}

}  // namespace

void ZipperEvents::started(bool useZip, std::int64_t totalBytes) {
    std::lock_guard lock(mutex_);
    totalBytes_ = std::max<std::int64_t>(totalBytes, 0);
    timeStarted_ = queue_->engine.now();
    lastProgress_ = timeStarted_ - progressInterval;
    post(0s, kSFOperationEventStarted,
         Dictionary{{kSFOperationUseZip, useZip}, {kSFOperationTotalBytesKey, totalBytes_}});
}

void ZipperEvents::userAccepted() {
    std::lock_guard lock(mutex_);
    timeStarted_ = queue_->engine.now();
    bytesBeforeStart_ = totalBytesCopied_ + entryBytes_;
}

void ZipperEvents::entryProgress(std::int64_t bytes) {
    std::lock_guard lock(mutex_);
    entryBytes_ = bytes;
    notifyProgress(Force::no);
}

void ZipperEvents::entryFinished(std::int64_t size) {
    std::lock_guard lock(mutex_);
    totalBytesCopied_ += size;
    entryBytes_ = 0;
    notifyProgress(Force::no);
}

void ZipperEvents::topLevelItemFinished() {
    std::lock_guard lock(mutex_);
    ++filesCopied_;
    notifyProgress(Force::yes);
}

void ZipperEvents::finished(Array urls) {
    std::lock_guard lock(mutex_);
    totalBytesCopied_ = std::max(totalBytesCopied_, totalBytes_);
    notifyProgress(Force::yes);
    ended_ = true;
    const Duration elapsed = queue_->engine.now() - timeStarted_;
    post(std::max(closingPause, shortestShownTransfer - elapsed), kSFOperationEventFinished, std::move(urls));
}

void ZipperEvents::failed(const Error& error) {
    std::lock_guard lock(mutex_);
    ended_ = true;
    post(0s, kSFOperationEventErrorOccurred, archive(error));
}

void ZipperEvents::notifyProgress(Force force) {
    const Instant now = queue_->engine.now();
    if (force == Force::no && now - lastProgress_ < progressInterval) {
        if (!std::exchange(trailingProgress_, now + progressInterval)) armTrailingProgress(progressInterval);
        return;
    }
    const std::int64_t bytes = std::min(totalBytesCopied_ + entryBytes_, totalBytes_ ? totalBytes_ : INT64_MAX);
    if (ended_ || bytes <= lastBytesCopied_) return;
    lastProgress_ = now;
    lastBytesCopied_ = bytes;

    if (!waitingProgress_) queue_->async([self = shared_from_this()] { self->deliverProgress(); });
    waitingProgress_ =
        Dictionary{{kSFOperationFilesCopiedKey, filesCopied_},
                   {kSFOperationBytesCopiedKey, bytes},
                   {kSFOperationTimeRemainingKey,
                    secondsRemaining(totalBytes_ - bytes, bytes - bytesBeforeStart_, now - timeStarted_)}};
}

// The deadline moves with every block; the timer follows it only when it has run out.
void ZipperEvents::armTrailingProgress(Duration delay) {
    queue_->after(delay, weakly(this, [](ZipperEvents& self) {
                      std::lock_guard lock(self.mutex_);
                      const Duration left = *self.trailingProgress_ - self.queue_->engine.now();
                      if (left > 0s) return self.armTrailingProgress(left);
                      self.trailingProgress_.reset();
                      self.notifyProgress(Force::yes);
                  }));
}

void ZipperEvents::deliverProgress() {
    std::unique_lock lock(mutex_);
    const Value progress = *std::exchange(waitingProgress_, std::nullopt);
    lock.unlock();
    handler_(kSFOperationEventProgress, progress);
}

void ZipperEvents::post(Duration delay, SFOperationEvent event, Value property) {
    Task deliver = [handler = handler_, event, property = std::move(property)] { handler(event, property); };
    if (delay > 0s)
        queue_->after(delay, std::move(deliver));
    else
        queue_->async(std::move(deliver));
}
