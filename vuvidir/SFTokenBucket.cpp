#include "vuvidir/SFTokenBucket.h"

#include <algorithm>

SFTokenBucket::SFTokenBucket(const Engine& engine, unsigned bucketSize, Duration tokenDuration)
    : engine_(engine), bucketSize_(bucketSize), tokenDuration_(tokenDuration), fullAt_(engine.now()) {}

bool SFTokenBucket::acquireToken() {
    const Instant now = engine_.now();
    const Instant fullAfterTaking = std::max(fullAt_, now) + tokenDuration_;
    if (fullAfterTaking - now > bucketSize_ * tokenDuration_) return false;
    fullAt_ = fullAfterTaking;
    return true;
}

SFTokenBucketWithDups::SFTokenBucketWithDups(SFTokenBucket bucket, std::size_t dupHistoryLength)
    : dupHistoryLength_(dupHistoryLength), bucket_(bucket) {}

bool SFTokenBucketWithDups::acquireTokenForIdentifier(std::uint64_t identifier) {
    const std::lock_guard lock(mutex_);
    if (std::ranges::count(granted_, identifier) > 0) return true;
    if (!bucket_.acquireToken()) return false;
    granted_.push_back(identifier);
    if (granted_.size() > dupHistoryLength_) granted_.pop_front();
    return true;
}
