#include "wardend/PowerSourceKeeper.h"

#include <cmath>

#include "platform/power/PowerSourcePublisher.h"
#include "platform/settings/DynamicStore.h"
#include "platform/values/Binary.h"
#include "wardend/WardendLog.h"

namespace {

bool isPublishable(const SFPowerSource& source) {
    constexpr std::size_t sizeMax = 4096;
    return source.type != kSFPowerSourceTypeInternalBattery &&
           binary::extentOf(recordFields::encode(source)).size <= sizeMax &&
           std::isfinite(source.chargeLevel + source.maxCapacity + source.lowWarnLevel);
}

}  // namespace

PowerSourceKeeper::PowerSourceKeeper(Device& device) : device_(device) { (void)list({}); }

Result<void> PowerSourceKeeper::hold(HoldID hold, const Dictionary& details) {
    auto source = recordFields::decode<SFPowerSource>(details);
    if (!isPublishable(source)) return statusError(kPowerSourceMalformed, "this is no accessory's power source");
    const bool isNew = !sources_.contains(hold);
    if (isNew && sources_.size() >= publishedPowerSourcesMax)
        return statusError(kPowerSourceNoRoom, "the device has too many power sources");

    source.sourceID = isNew ? device_.random.uuid().text() : sources_.at(hold).sourceID;
    Sources next = sources_;
    next[hold] = std::move(source);
    TRY(list(next));
    sources_ = std::move(next);
    return {};
}

void PowerSourceKeeper::release(HoldID hold) {
    sources_.erase(hold);
    (void)list(sources_);
}

Result<void> PowerSourceKeeper::list(const Sources& sources) {
    Array listed;
    for (const auto& [hold, source] : sources) listed.push_back(recordFields::encode(source));
    const Result<void> written =
        DynamicStore(device_).set(publishedPowerSourcesKey, listed.empty() ? Value() : Value(listed));
    if (!written) wardendLog.error("Cannot list the power sources: %{public}@", written.error());
    listAgain_.after(written.error());
    return written;
}
