#pragma once

#include <map>

#include "platform/keystore/DeviceLock.h"
#include "wardend/Keeper.h"
#include "wardend/Retry.h"

// The lock assertions. After the last one, a lock that they have put off takes place. Lives on the main queue.
class UnlockedBagKeeper final : public Keeper {
public:
    explicit UnlockedBagKeeper(Device& device);

    Result<void> hold(HoldID hold, const Dictionary& details) override;
    void release(HoldID hold) override;

private:
    void finishDeferredLock();

    const DeviceLock lock_;
    std::map<HoldID, Descriptor> holds_;
    Retry lockAgain_{1s, [this] { finishDeferredLock(); }};
};
