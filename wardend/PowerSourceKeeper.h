#pragma once

#include <map>

#include "platform/power/SFPowerSource.h"
#include "wardend/Keeper.h"
#include "wardend/Retry.h"

// The published power sources. It lists them in the dynamic store, where they are read without a call. Lives on the
// main queue.
class PowerSourceKeeper final : public Keeper {
public:
    explicit PowerSourceKeeper(Device& device);

    Result<void> hold(HoldID hold, const Dictionary& details) override;
    void release(HoldID hold) override;

private:
    using Sources = std::map<HoldID, SFPowerSource>;

    Result<void> list(const Sources& sources);

    Device& device_;
    Sources sources_;
    Retry listAgain_{10s, [this] { (void)list(sources_); }};
};
