#pragma once

#include <map>

#include "platform/keystore/DeviceLock.h"
#include "wardend/Keeper.h"

// The lock assertions. After the last one, a lock that they have put off takes place.
class UnlockedBagKeeper final : public Keeper {
public:
    explicit UnlockedBagKeeper(Device& device);

    Result<void> hold(HoldID hold, const Dictionary& details) override;
    void release(HoldID hold) override;

private:
    void finishDeferredLock() const;

    const DeviceLock lock_;
    std::map<HoldID, Descriptor> holds_;
};
