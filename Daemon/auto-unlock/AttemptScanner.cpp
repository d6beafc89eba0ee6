#include "Daemon/auto-unlock/AttemptScanner.h"

#include "Daemon/status/Preferences.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration proxiedWatchWait = 12s;

Duration secondsInPreference(std::string_view key, std::int64_t fallback) {
    return fromSeconds(static_cast<double>(longValueForPreference(key, fallback)));
}

}  // namespace

AttemptScanner::AttemptScanner(const AutoUnlockContext& context, const std::set<Uuid>& bluetoothIDs, Handlers handlers)
    : scanTimer_(context.queue, context.whileAlive([timedOut = handlers.timedOut] {
          auto_unlock_log.notice("Scan timer fired");
          timedOut();
      })) {
    const auto found = context.whileAlive([found = handlers.found](const SFDevice& device, auto...) {
        auto_unlock_log.notice("Found BLE peer: %@", device.bleDevice);
        found(device.bleDevice);
    });
    scanner_.dispatchQueue = context.queue;
    scanner_.purpose = "auto-unlock";
    scanner_.discoveryFlags = SFDiscoveryNearbyInfo;
    scanner_.changeFlags = SFDeviceChangeData;
    scanner_.setScanRate(SFScanRateAggressive);
    scanner_.setDeviceFilter(bluetoothIDs);
    scanner_.deviceFoundHandler = found;
    scanner_.deviceChangedHandler = found;
    auto_unlock_log.notice("Scanning for bluetooth IDs %@", Value(Array(bluetoothIDs.begin(), bluetoothIDs.end())));

    scanner_.timeout = secondsInPreference("AUBLEScanTimeout", 4);
    scanner_.timeoutHandler = context.whileAlive([timedOut = handlers.timedOut] {
        auto_unlock_log.notice("SFBLEScanner timer fired");
        timedOut();
    });
    auto_unlock_log.notice("Using BLE scan timeout %.2f seconds", toSeconds(scanner_.timeout));

    startScanTimer();
    scanner_.activateWithCompletion(context.whileAlive([this, failed = handlers.failed](const Error& error) {
        if (!error) return startScanTimer();
        auto_unlock_log.error("Scanner error: %@", error);
        failed();
    }));
}

AttemptScanner::~AttemptScanner() {
    auto_unlock_log.notice("Invalidating scanner");
    scanner_.invalidate();
}

void AttemptScanner::waitForProxiedWatch() {
    scanner_.timeoutHandler = nullptr;
    restartScanTimer(proxiedWatchWait);
}

void AttemptScanner::startScanTimer() {
    const Duration timeout = secondsInPreference("AUScanTimeout", 5);
    auto_unlock_log.notice("Scanner started with timeout %.2f seconds", toSeconds(timeout));
    restartScanTimer(timeout);
}

void AttemptScanner::restartScanTimer(Duration delay) {
    auto_unlock_log.notice("Restarting scan timer");
    scanTimer_.arm(delay);
}
