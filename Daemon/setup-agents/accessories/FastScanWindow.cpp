#include "Daemon/setup-agents/accessories/FastScanWindow.h"

#include "Daemon/setup-agents/accessories/ProximityPreferences.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/Engine.h"

namespace {

constexpr Duration fastScanTime = 10s, fastScanPause = 100s;
constexpr const char* scanRateNames[] = {"Invalid", "Background", "Normal", "High", "Aggressive"};

}  // namespace

FastScanWindow::FastScanWindow(std::shared_ptr<Queue> queue, std::optional<SFDeviceDiscovery>& discovery)
    : queue_(std::move(queue)), discovery_(discovery), timer_(queue_, [this] { stop("timer", Next::afterPause); }) {}

void FastScanWindow::start(const SFDevice& candidate) {
    if (open_) return;
    if (lastEnd_ && queue_->engine.now() - *lastEnd_ < fastScanPause)
        return logPrint(proximityLog, logLevel::verbose, "Fast scan rate skipped (too soon)");
    proximityLog.warning("Fast scan rate start for %@", candidate.bleDevice);
    open_ = true;
    discovery_->setScanRate(SFScanRateAggressive);
    timer_.arm(fastScanTime);
    reportPowerUse("Start");
}

void FastScanWindow::stop(const char* reason, Next next) {
    if (std::exchange(open_, false)) {
        reportPowerUse("Stop");
        proximityLog.warning("Fast scan rate stopped (%{public}s)", reason);
        if (discovery_) discovery_->setScanRate(SFScanRateNormal);
        timer_.cancel();
        lastEnd_ = queue_->engine.now();
    }
    if (next == Next::atOnce) lastEnd_.reset();
}

void FastScanWindow::reportPowerUse(const char* state) const {
    const std::uint32_t rate = discovery_ ? discovery_->scanRate() : 0;
    SFJoulebookEvent("ProximityPairingAgent",
                     {{"scanRate", rate < std::size(scanRateNames) ? scanRateNames[rate] : "?"}, {"state", state}});
}
