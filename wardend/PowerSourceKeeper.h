#pragma once

#include <map>

#include "platform/power/SFPowerSource.h"
#include "wardend/Keeper.h"

// The published power sources. It lists them in the dynamic store, where they are read without a call.
class PowerSourceKeeper final : public Keeper {
public:
    explicit PowerSourceKeeper(Device& device);

    Result<void> hold(HoldID hold, const Dictionary& details) override;
    void release(HoldID hold) override;

private:
    using Sources = std::map<HoldID, SFPowerSource>;

    Result<void> list(const Sources& sources) const;

    Device& device_;
    Sources sources_;
};
