#include "platform/power/SFPowerSource.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/power/PowerFacts.h"
#include "platform/settings/DynamicStore.h"

void SFPowerSource::merge(const SFPowerSource& newer) {
    using Source = SFPowerSource;
    const SFPowerSource older = std::exchange(*this, newer);
    const auto keepWhereUnset = [&](auto... members) {
        const SFPowerSource unset;
        ((this->*members == unset.*members ? void(this->*members = older.*members) : void()), ...);
    };
    keepWhereUnset(&Source::type, &Source::transportType, &Source::name, &Source::accessoryCategory,
                   &Source::accessoryID, &Source::groupID, &Source::partID, &Source::partName, &Source::productID,
                   &Source::vendorID, &Source::LEDs);
}

std::string SFPowerSource::description() const {
    return formatText("SFPowerSource %s%s%s, %.0f%%, %s", name, partID.empty() ? "" : " ", partID, chargeLevel * 100,
                      state);
}

std::string SFPowerSource::detailedDescription() const { return recordFields::encode(*this).description(); }

SFPowerSource internalBattery(const Device& device) {
    using enum SFPowerSource::PowerState;
    constexpr std::int64_t full = 100;
    const Facts known = Facts(device).snapshot();
    const std::int64_t level = std::clamp<std::int64_t>(known.get(facts::batteryLevel), 0, full);
    const bool isPlugged = known.get(facts::externalPower);
    return {
        .sourceID = "internal",
        .type = std::string(kSFPowerSourceTypeInternalBattery),
        .transportType = "Internal",
        .name = "Battery",
        .present = true,
        .charging = isPlugged && level < full,
        .chargeLevel = static_cast<double>(level) / full,
        .maxCapacity = full,
        .state = std::string(isPlugged ? kSFPowerSourceStateAC : kSFPowerSourceStateBattery),
        .powerState = !isPlugged     ? discharging
                      : level < full ? charging
                                     : charged,
    };
}

std::vector<SFPowerSource> allPowerSources(const Device& device) {
    std::vector<SFPowerSource> sources{internalBattery(device)};
    const Array published = DynamicStore(device).copy(publishedPowerSourcesKey).to<Array>().value_or(Array());
    for (const Value& source : published)
        if (const auto* fields = source.as<Dictionary>())
            sources.push_back(recordFields::decode<SFPowerSource>(*fields));
    return sources;
}
