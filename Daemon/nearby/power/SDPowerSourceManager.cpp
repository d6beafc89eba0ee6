#include "Daemon/nearby/power/SDPowerSourceManager.h"

#include <algorithm>

#include "platform/queues/Program.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Logs.h"

std::shared_ptr<SDPowerSourceManager> SDPowerSourceManager::sharedPowerSourceManager() {
    return Program::current().shared<SDPowerSourceManager>();
}

SDPowerSourceManager::SDPowerSourceManager() : queue_(Program::current().makeQueue("power sources")) {}

int SDPowerSourceManager::publishPowerSource(const std::optional<SFPowerSource>& source) {
    if (!source) return kSFStatusParameter;
    return queue_->syncValue([&] {
        auto publisher = matching(*source);
        if (publisher == publishers_.end()) publisher = publishers_.emplace(publisher, queue_);

        SFPowerSource merged = publisher->published().value_or(SFPowerSource());
        merged.merge(*source);
        merged.present = true;
        merged.state = merged.charging ? kSFPowerSourceStateAC : kSFPowerSourceStateBattery;
        const int status = publisher->publish(merged);
        if (!publisher->published()) publishers_.erase(publisher);
        return status;
    });
}

void SDPowerSourceManager::invalidatePowerSource(const SFPowerSource& source) {
    queue_->sync([&] {
        const auto publisher = matching(source);
        if (publisher == publishers_.end()) return;
        if (const std::string& known = publisher->published()->transportType; known != source.transportType)
            return charging_log.notice("Not invalidating a power source of transport %{public}s for one of %{public}s",
                                       known, source.transportType);
        publishers_.erase(publisher);
    });
}

SDPowerSourceManager::Publishers::iterator SDPowerSourceManager::matching(const SFPowerSource& source) {
    return std::ranges::find_if(publishers_,
                                [&](const PowerSourcePublisher& known) { return known.published()->matches(source); });
}
