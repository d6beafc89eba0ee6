#pragma once

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "Daemon/auto-unlock/AutoUnlockContext.h"

// What a watch tells its phone about itself (303). On other classes it sends nothing. Lives on the session manager's
// queue.
class OwnWatchInfo {
public:
    explicit OwnWatchInfo(AutoUnlockContextRef context) : context_(std::move(context)) {}

    void sendWatchInfoIfNeeded(bool force);  // else only when it has changed

    // The watch's link information, packed for a phone that relays. It is not sent.
    void storeWatchZPLKInfoCache();
    void clearWatchZPLKCache();
    const std::optional<SDAutoUnlockZPLKInfoCache>& watchZPLKInfoCache() const { return watchZPLKInfoCache_; }

private:
    const AutoUnlockContextRef context_;
    std::optional<Bytes> lastSent_;
    std::optional<SDAutoUnlockZPLKInfoCache> watchZPLKInfoCache_;
};
