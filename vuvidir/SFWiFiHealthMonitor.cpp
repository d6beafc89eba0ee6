#include "vuvidir/SFWiFiHealthMonitor.h"

#include "platform/sensors/HealthFacts.h"
#include "vuvidir/Logs.h"

namespace {
SFWiFiHealthMonitor::Status currentWiFiHealth() { return SFWiFiHealthMonitor::Status{Facts().get(facts::wifiHealth)}; }
}  // namespace

SFWiFiHealthMonitor::SFWiFiHealthMonitor(std::shared_ptr<Queue> queue, std::function<void(Status)> statusHandler)
    : changes_(Facts().observe(facts::wifiHealth, queue, [statusHandler] { statusHandler(currentWiFiHealth()); })) {
    queue->async(lifetime_.guard([statusHandler] {
        if (const Status status = currentWiFiHealth(); isBad(status)) statusHandler(status);
    }));
}

void SFWiFiHealthMonitor::reset() {
    if (const Error error = Facts().set(facts::wifiHealth, {}).error())
        framework_log.error("Cannot reset the Wi-Fi health: %{public}@", error);
}

const char* SFWiFiHealthMonitor::nameOf(Status status) {
    switch (status) {
        case Status::unknown: return "Unknown";
        case Status::good: return "Good";
        case Status::bad: return "Bad";
        case Status::bad8021x: return "Bad802.1x";
    }
    return "?";
}

std::string SFWiFiHealthMonitor::description() const {
    return std::string("SFWiFiHealthMonitor ") + nameOf(currentWiFiHealth());
}
