#pragma once

#include <deque>
#include <mutex>

#include "platform/queues/Engine.h"

// A rate limit: full at first, and one token comes back in each token duration. Use it on one queue.
class SFTokenBucket {
public:
    SFTokenBucket(const Engine& engine, unsigned bucketSize, Duration tokenDuration);

    bool acquireToken();

private:
    const Engine& engine_;
    const unsigned bucketSize_;
    const Duration tokenDuration_;
    Instant fullAt_;
};

// A bucket in which an identifier among the last ones granted is granted again without a token. For any thread.
class SFTokenBucketWithDups {
public:
    SFTokenBucketWithDups(SFTokenBucket bucket, std::size_t dupHistoryLength);

    bool acquireTokenForIdentifier(std::uint64_t identifier);

private:
    const std::size_t dupHistoryLength_;
    std::mutex mutex_;
    SFTokenBucket bucket_;
    std::deque<std::uint64_t> granted_;
};
