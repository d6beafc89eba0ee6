#include "Daemon/Features.h"

#include "Daemon/metrics/MetricsStatus.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"

namespace {

void connectMetrics(CoreRegistry&) {
    MetricsStatus::shared()->setSources({.disableZPLK = disableZPLK, .lastQuietWakeDate = [] {
                                             return SDStatusMonitor::sharedMonitor()->lastQuietWakeDate();
                                         }});
}

}  // namespace

std::vector<AddRows> allFeatures() {
    return {
        connectMetrics,
    };
}
