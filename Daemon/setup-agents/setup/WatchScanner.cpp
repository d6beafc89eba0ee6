/*
 * Scans over Bluetooth for watches in setup and turns the first close one into a setup card or a
 * migration. Found and changed sightings both go to watchFound(), which filters them, feeds a
 * proximity estimator and acts once a sighting counts as triggered. cuffinSetupDevices_ remembers
 * the watches that got that far, and triggeredUICuffinSetup_ lets one of them act until rearm() or
 * stop(). The fast-scan methods dereference the scanner, so they may run only between start() and
 * stop().
 */
#include "Daemon/setup-agents/setup/WatchScanner.h"

#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/setup-agents/CardGate.h"
#include "Daemon/setup-agents/setup/SetupCards.h"
#include "Daemon/setup-agents/setup/SetupLog.h"
#include "Daemon/setup-agents/setup/SetupPreferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/metrics/Metrics.h"
#include "platform/pairing/PairedRegistryMigrator.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "vuvidir/SFDeviceModel.h"

namespace {

constexpr Log gLogCategory_BLEAdv{"BLEAdv"};
constexpr int watchRSSIThreshold = -60;
// While one scanner stays up, a fast scan of at most 10 s is followed by at least 100 s without
// one, counted from its end.
constexpr Duration watchFastScanTime = 10s, watchFastScanPause = 100s, migrationPause = 4h;

}  // namespace

WatchScanner::WatchScanner(std::shared_ptr<Queue> queue, const SetupPreferences& preferences, SetupCards& cards)
    : queue_(std::move(queue)),
      preferences_(preferences),
      cards_(cards),
      watchFastScanTimer_(queue_, [this] { watchFastScanStop(); }) {}

void WatchScanner::start() {
    // A repeated start() keeps the running scanner and the watches it has already dealt with.
    if (cuffinSetupScanner_) return;
    setupLog.info("WatchScan start");
    SFBLEScanner& scanner = cuffinSetupScanner_.emplace(bluetooth::Kind::watchSetup);
    scanner.dispatchQueue = queue_;
    scanner.changeFlags = SFDeviceChangeData | SFDeviceChangeSignal | SFDeviceChangeAttributes;
    scanner.purpose = "CuffinSetup";
    scanner.setRssiThreshold(watchRSSIThreshold);
    scanner.deviceFoundHandler = [this](const SFBLEDevice& sighting) {
        gLogCategory_BLEAdv.info("BLE CuffinSetup found %@", sighting);
        watchFound(sighting);
    };
    // A watch first seen too far away, or while a card was up, gets another chance with each
    // change.
    scanner.deviceChangedHandler = [this](const SFBLEDevice& sighting, std::uint32_t) {
        gLogCategory_BLEAdv.info("BLE CuffinSetup changed %@", sighting);
        watchFound(sighting);
    };
    scanner.deviceLostHandler = [](const SFBLEDevice& sighting) {
        gLogCategory_BLEAdv.info("BLE CuffinSetup lost %@", sighting);
    };
    scanner.activateWithCompletion([](const Error& error) {
        if (error) setupLog.error("### WatchScan start failed: %{public}@", error);
    });
}

void WatchScanner::stop(const char* reason) {
    if (!cuffinSetupScanner_) return;
    setupLog.info("WatchScan stop (%{public}s)", reason);
    // Cancelled before the scanner goes, because the timer's task would dereference the empty
    // cuffinSetupScanner_.
    watchFastScanTimer_.cancel();
    cuffinSetupScanner_.reset();
    cuffinSetupDevices_.clear();
    triggeredUICuffinSetup_ = false;
}

void WatchScanner::watchFound(SFBLEDevice sighting) {
    // Refused sightings are not remembered, so the same watch is judged afresh at its next change.
    if (cardRefusal(cardMask::setup, cards_.showing()) || !SDStatusMonitor::sharedMonitor()->deviceUIUnlocked()) return;
    if (cuffinSetupDevices_.find(sighting.identifier)) return;
    watchFastScanStartIfAllowed(sighting);

    SFDevice watch;
    watch.updateWithBLEDevice(sighting);
    auto estimator = sighting.setupProximityEstimator();
    if (!estimator) {
        estimator =
            SDNearbyAgent::sharedNearbyAgent()->bleProximityEstimatorForActionType(SFDeviceActionWatchSetup, watch);
        sighting.setSetupProximityEstimator(estimator);
    }
    estimator->updateWithSFBLEDevice(sighting);
    // The flag is read after the estimator update, so a change made by that update counts at once.
    // In demo or lost mode the watch is not remembered either.
    if (!sighting.triggered || SFStoreDemoMode() || SFLostMode()) return;

    // Assigned again, because the sighting may have been given its estimator since the watch was
    // first filled in.
    watch.bleDevice = sighting;
    cuffinSetupDevices_.add(watch);
    // The watch is already in cuffinSetupDevices_ here, so one that is ignored does not get its
    // turn through rearm() alone, which leaves that list as it is.
    if (std::exchange(triggeredUICuffinSetup_, true))
        return setupLog.warning("Ignoring proximity CuffinSetup with another %@", sighting);
    // The turn is already taken, so a migration refused as too soon does not fall back to the
    // setup card.
    if (const auto archived = watchMigrating(sighting.identifier)) return watchStartMigration(archived, sighting);
    offerSetup(watch, estimator->estimatedRSSI());
}

void WatchScanner::offerSetup(const SFDevice& watch, int estimatedRSSI) {
    setupLog.warning("Triggering proximity CuffinSetup with %@", watch.bleDevice);
    watchFastScanStop();
    cards_.uiStartSetupWatch(watch);
    SFDashboardLogJSON({{"_cat", "CuffinSetup"}, {"_op", "Triggered"}, {"rssi", estimatedRSSI}});
}

// All three properties must match. Null sends the caller on to the ordinary setup card, also when
// migration is switched off or has not been confirmed for an archived watch.
std::shared_ptr<PairedRegistryDevice> WatchScanner::watchMigrating(const Uuid& identifier) const {
    if (!preferences_.watchMigrationEnabled) return nullptr;
    const auto matches = ZUDudiveDodoziDazazere::sharedInstance()->getDevicesMatching([&](const auto& watch) {
        return watch.valueForProperty(PairedRegistryDevicePropertyIsArchived) == Value(true) &&
               watch.valueForProperty(PairedRegistryDevicePropertyMigrationConfirmed) == Value(true) &&
               watch.valueForProperty(PairedRegistryDevicePropertyBluetoothIdentifier) == Value(identifier);
    });
    return matches.empty() ? nullptr : matches.front();
}

void WatchScanner::watchStartMigration(const std::shared_ptr<PairedRegistryDevice>& watch,
                                       const SFBLEDevice& sighting) {
    const Instant now = queue_->engine.now();
    // A second migration 3 h after the last is refused, since 10800 s is less than 14400 s.
    if (now - lastMigration_ < migrationPause)
        return setupLog.warning("Ignoring WatchMigration...too soon (%llu < %d secs)", (now - lastMigration_) / 1s,
                                migrationPause / 1s);
    setupLog.warning("Triggering proximity WatchMigration with %@", sighting);
    watchFastScanStop();
    // Set before the outcome is known, so an attempt that fails also starts the pause.
    lastMigration_ = now;
    // The capture holds the watch until the completion has run, and leaves out `this`, which is
    // not needed for logging.
    PairedRegistryMigrator::sharedMigrator()->beginMigrationWithDevice(*watch, [watch](const Error& error) {
        if (error) return setupLog.error("### Watch migration failed: %@, %@", watch, error);
        setupLog.warning("Watch migration started: %@", watch);
    });
}

void WatchScanner::watchFastScanStartIfAllowed(const SFBLEDevice& sighting) {
    // A scan that is already fast is not restarted, so further new watches cannot prolong its 10
    // s.
    if (queue_->engine.now() - fastScanLastEnd_ < watchFastScanPause ||
        cuffinSetupScanner_->scanRate() == SFScanRateAggressive)
        return;
    setupLog.warning("Fast scan rate start for %@", sighting);
    cuffinSetupScanner_->setScanRate(SFScanRateAggressive);
    watchFastScanTimer_.arm(watchFastScanTime);
}

void WatchScanner::watchFastScanStop() {
    // offerSetup() and watchStartMigration() call this whatever the rate is. Returning here keeps
    // a scan that was not fast from moving fastScanLastEnd_ and so delaying the next fast one.
    if (cuffinSetupScanner_->scanRate() == SFScanRateNormal) return;
    setupLog.warning("Fast scan rate stop");
    cuffinSetupScanner_->setScanRate(SFScanRateNormal);
    fastScanLastEnd_ = queue_->engine.now();
    watchFastScanTimer_.cancel();
}

std::string WatchScanner::state() const {
    if (!cuffinSetupScanner_) return {};
    std::string text = formatText("WatchScanner: rate %d\n", cuffinSetupScanner_->scanRate());
    for (const SFDevice& watch : cuffinSetupDevices_.all()) text += formatText("    %@\n", watch.bleDevice);
    return text;
}
