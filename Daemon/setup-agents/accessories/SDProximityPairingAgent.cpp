/*
 * Turns sightings of nearby headphones into a pairing, repair or status card. update() switches
 * discovery on and off, and preferences, screen and lock notices and sightings all lead to it. A
 * sighting is stored in devices_ and must then pass the trigger, lid and card checks before
 * considerPairing() or considerStatus() weighs preferences, signal and lock state. Both call
 * trigger() before a card, which puts the device into triggeredDevices_ and so holds back further
 * cards until rearmIfTriggered() or stopDiscovery() takes it out again. The work belongs on
 * queue_, as update() asserts.
 */
#include "Daemon/setup-agents/accessories/SDProximityPairingAgent.h"

#include "Daemon/setup-agents/CardGate.h"
#include "Daemon/setup-agents/accessories/TrialHeadphones.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/plinthos/PlinthosServices.h"
#include "vuvidir/Errors.h"
#include "vuvidir/HeadphoneProducts.h"
#include "vuvidir/SFUtilities.h"

namespace {

// Set on the discovery itself, apart from the thresholds in reachedThreshold(), which decide about
// a card.
constexpr int headphoneRSSIThreshold = -60;
// A device just found has no earlier state to differ from, so all change bits are set for it.
constexpr std::uint32_t everyChange = 0xFFFFFFFF;

// Empty when the field is absent or does not convert, so each caller chooses what absence means:
// for "lc" it is 0, a lid that is not closed.
std::optional<std::uint32_t> advertisedNumber(const SFDevice& device, std::string_view key) {
    return device.bleDevice.advertisementFields.at(key).to<std::uint32_t>();
}

bool lidIsClosed(const SFDevice& device) { return advertisedNumber(device, "lc").value_or(0) != 0; }
bool isMismatched(const SFDevice& device) { return advertisedNumber(device, "subType") == headphones::mismatchSubType; }
std::uint32_t headsetStatusOf(const SFDevice& device) { return advertisedNumber(device, "hsStatus").value_or(0); }

// The mask takes in inEar so that it can be required to be clear: ready and lidOpen pass, ready
// alone fails, and all three together fail too.
bool liesInOpenCase(const SFDevice& device) {
    using namespace headphones;
    return (headsetStatusOf(device) & (ready | lidOpen | inEar)) == (ready | lidOpen);
}

}  // namespace

SDProximityPairingAgent::SDProximityPairingAgent(std::shared_ptr<Queue> queue)
    : queue_(std::move(queue)), statusMonitor_(SDStatusMonitor::sharedMonitor()) {}

void SDProximityPairingAgent::prefsChanged() {
    preferences_.read();
    update();
}

// Safe to repeat, since startDiscovery() and stopDiscovery() return at once when there is nothing
// to change; deviceSighted() relies on this and calls it for each sighting.
void SDProximityPairingAgent::update() {
    queue_->assertCurrent();
    if (!preferences_.enabled || (preferences_.phoneOnly && !SFIsDevicePhone())) {
        screenChanges_.cancel();
        lockChanges_.cancel();
        return stopDiscovery("stopped", "stop");
    }
    // Both subscriptions are made together and cancelled together, so testing one is enough. They
    // stay while the screen is off, because the screen notice is what starts discovery again.
    if (!screenChanges_) watchScreenAndLock();
    if (preferences_.scanAlways || statusMonitor_->screenOn())
        startDiscovery();
    else
        stopDiscovery("screen off", "screenOff");
}

void SDProximityPairingAgent::watchScreenAndLock() {
    const auto center = NotificationCenter::current();
    screenChanges_ = center->observeOn(queue_, kStatusScreenStateChanged, [this](const Notification&) {
        proximityLog.notice("Screen state changed to %{public}s", statusMonitor_->screenOn() ? "on" : "off");
        update();
    });
    // update() does not look at the lock itself. considerPairing() and considerStatus() read it
    // afresh when a device is next sighted.
    lockChanges_ = center->observeOn(queue_, kStatusUILockStatusChanged, [this](const Notification&) {
        proximityLog.notice("UI lock status changed to %{public}s",
                            statusMonitor_->deviceUIUnlocked() ? "unlocked" : "locked");
        update();
    });
}

// The handlers capture this, and the discovery that holds them is a member of this agent. The
// completion captures nothing of the agent.
void SDProximityPairingAgent::startDiscovery() {
    if (deviceDiscovery_) return;
    proximityLog.info("Discovery start");
    SFDeviceDiscovery& discovery = deviceDiscovery_.emplace();
    discovery.dispatchQueue = queue_;
    discovery.changeFlags = SFDeviceChangeData | SFDeviceChangeSignal | SFDeviceChangeAttributes;
    discovery.discoveryFlags = SFDiscoveryAccessories;
    discovery.purpose = "PPA";
    discovery.setRssiThreshold(headphoneRSSIThreshold);
    discovery.setScanRate(preferences_.fastScanAlways ? SFScanRateAggressive : SFScanRateNormal);

    constexpr int everySighting = logLevel::verbose - 1;
    discovery.deviceFoundHandler = [this](const SFDevice& device) {
        logPrint(proximityLog, everySighting, "Found device: %@", device);
        deviceSighted(device, everyChange);
    };
    discovery.deviceChangedHandler = [this](const SFDevice& device, std::uint32_t changes) {
        logPrint(proximityLog, everySighting, "Changed device: %@, 0x%X", device, changes);
        deviceSighted(device, changes);
    };
    // The device stays in triggeredDevices_, so headphones that drop out of range and come back do
    // not raise a second card.
    discovery.deviceLostHandler = [this](const SFDevice& device) {
        logPrint(proximityLog, everySighting, "Lost device: %@", device);
        devices_.erase(device.identifier);
    };
    discovery.activateWithCompletion([](const Error& error) {
        if (error) return proximityLog.error("### Discovery start failed: %{public}@", error);
        proximityLog.info("Discovery started");
    });
}

// Forgetting the triggered devices here is what lets the same headphones raise a card again after
// the screen has been off. Batteries and cards go too, as no sightings will come to keep them up
// to date.
void SDProximityPairingAgent::stopDiscovery(const char* reason, const char* fastScanReason) {
    if (!deviceDiscovery_) return;
    proximityLog.info("Discovery stop (%{public}s)", reason);
    deviceDiscovery_.reset();
    devices_.clear();
    triggeredDevices_.clear();
    batteries_.withdrawAll();
    fastScan_.stop(fastScanReason, FastScanWindow::Next::afterPause);
    cards_.invalidate();
}

void SDProximityPairingAgent::deviceSighted(const SFDevice& device, std::uint32_t changes) {
    update();  // the screen may be off before its notification has come
    // The update just made may have stopped discovery and emptied devices_; going on would store a
    // device that no lost handler would ever remove.
    if (!deviceDiscovery_) return;
    // Stored before the checks, so that eitherSaysClosed() finds the latest lid state of this bud
    // when its counterpart is sighted, even if this sighting raises no card.
    devices_[device.identifier] = device;
    // rearmIfTriggered() comes first because it must see each sighting of a triggered device,
    // whatever the lid or the cards on show say.
    if (!rearmIfTriggered(device) && !eitherSaysClosed(device) &&
        !cardRefusal(cardMask::headphones, cards_.showing())) {
        if (!device.needsSetup)
            considerStatus(device);
        else if (preferences_.autoPairEnabled)
            considerPairing(device);
    }
    // Outside the checks: battery levels follow the device even when no card may be raised.
    batteries_.update(device, changes);
}

// One bud stands for the pair.
bool SDProximityPairingAgent::rearmIfTriggered(const SFDevice& device) {
    const Uuid counterpart = device.bleDevice.counterpartIdentifier().value_or(device.identifier);
    const SFDevice* triggered = triggeredDevices_.find(device.identifier);
    if (!triggered) triggered = triggeredDevices_.find(counterpart);
    if (!triggered) return false;

    bool wasOpenedAgain = false, countIsUnsure = false;
    for (const std::string_view counter : {"locP", "locS"}) {
        const auto before = advertisedNumber(*triggered, counter), now = advertisedNumber(device, counter);
        // A counter that is missing on one side proves nothing. Stored 3 and now 4 means opened
        // again; stored nothing and now 3 is unsure; stored nothing and now 0 counts as no change.
        if (before.value_or(0) != now.value_or(0)) (before && now ? wasOpenedAgain : countIsUnsure) = true;
    }
    if (lidIsClosed(device)) {
        proximityLog.warning("Re-enable trigger on lid close: %@", device.bleDevice);
    } else if (wasOpenedAgain) {
        proximityLog.warning("Re-enable trigger on lid open count (%u -> %u): %@",
                             advertisedNumber(*triggered, "locS").value_or(0),
                             advertisedNumber(device, "locS").value_or(0), device.bleDevice);
    } else {
        // Without a fresh snapshot the missing counter would stay unsure for good. Once 3 has been
        // stored, a later 4 shows that the lid was opened again.
        if (countIsUnsure) triggeredDevices_.update(device);
        return true;
    }
    // The entry may have been found under either bud's identifier, so both are removed; one left
    // behind would still hold back the pair.
    triggeredDevices_.remove(device.identifier);
    triggeredDevices_.remove(counterpart);
    return true;
}

// The buds tell of their lid one after the other.
bool SDProximityPairingAgent::eitherSaysClosed(const SFDevice& device) const {
    const auto counterpart = devices_.find(device.bleDevice.counterpartIdentifier().value_or(device.identifier));
    return lidIsClosed(device) || (counterpart != devices_.end() && lidIsClosed(counterpart->second));
}

// A preference other than 0 overrides the agent's table. Signals are negative, so a threshold of 0
// or more means that no card is wanted, and no fast scan is opened for it either.
std::optional<int> SDProximityPairingAgent::reachedThreshold(const SFDevice& device, int preferred,
                                                             SDNearbyAgent::ProximityType type, bool hurries) {
    const int threshold =
        preferred != 0 ? preferred : SDNearbyAgent::sharedNearbyAgent()->bleProximityRSSIThresholdForType(type, device);
    if (threshold >= 0) return {};
    // With a threshold of -50, a floor of -45 has reached it and -55 has not. A floor of 0 is no
    // reading and must not pass as a very strong signal.
    if (const int floor = device.bleDevice.rssiFloor; floor < 0 && floor >= threshold) return threshold;
    // With fastScanAlways, discovery was already started at the aggressive rate.
    if (hurries && !preferences_.fastScanAlways) fastScan_.start(device);
    return {};
}

void SDProximityPairingAgent::considerPairing(const SFDevice& device) {
    // Comes before the threshold, so busy headphones do not open a fast scan.
    if (headsetStatusOf(device) & headphones::busy) return;
    const auto threshold = reachedThreshold(device, preferences_.autoPairRSSI, SDNearbyAgent::ProximityType::pairing,
                                            preferences_.fastScanPair);
    if (!threshold) return;
    if (lockScreenIsUnattended())
        return proximityLog.info("Ignoring proximity pairing for non-user initiated lock screen");
    if (!isSupportedHeadphones(device) && PLSGetScreenLockStatus().locked)
        return proximityLog.info("Ignoring proximity pairing unsupported device on lock screen");
    trigger(device, *threshold, "Triggering proximity pairing (%ld): %@", "trigger pair");
    cards_.startPairingUI(device, HeadphoneCards::Pairing::ask);
}

// For headphones already set up. A mismatched pair need not lie in an open case, but any other
// must.
void SDProximityPairingAgent::considerStatus(const SFDevice& device) {
    const SFHeadphoneProduct* product = headphones::productWithModel(device.model);
    if (!preferences_.autoStatusEnabled || !product || !product->isEarbuds) return;
    if (!device.paired && !preferences_.autoStatusUnpaired) return;
    if (!isMismatched(device) && !liesInOpenCase(device)) return;
    const auto threshold =
        reachedThreshold(device, preferences_.autoStatusRSSI, SDNearbyAgent::ProximityType::status,
                         preferences_.fastScanStatusOthers || (preferences_.fastScanStatusMine && device.paired));
    if (!threshold) return;
    if (lockScreenIsUnattended())
        return proximityLog.info("Ignoring proximity status for non-user initiated lock screen");

    // Mismatch comes first, so an unlocked phone shows the status card for a mismatched pair even
    // if it is unpaired. When locked, a paired one still gets its status card, while an unpaired
    // one gets nothing and is not marked as triggered, so it can raise the repair card after
    // unlocking.
    const bool unlocked = statusMonitor_->deviceUIUnlocked();
    if (isMismatched(device) && unlocked) {
        trigger(device, *threshold, "Triggering proximity mismatch (%ld): %@", "trigger mismatch");
        cards_.startStatusUI(device);
    } else if (device.paired) {
        trigger(device, *threshold, "Triggering proximity status (%ld) %@", "trigger status");
        cards_.startStatusUI(device);
    } else if (unlocked) {
        trigger(device, *threshold, "Triggering proximity repair (%ld): %@", "trigger repair");
        cards_.startPairingUI(device, HeadphoneCards::Pairing::repair);
    }
}

// logFormat has to take the threshold and then the device, in that order. The whole device is kept
// because rearmIfTriggered() later compares its lid counters.
void SDProximityPairingAgent::trigger(const SFDevice& device, int threshold, const char* logFormat,
                                      const char* fastScanReason) {
    proximityLog.warning(logFormat, threshold, device.bleDevice);
    fastScan_.stop(fastScanReason, FastScanWindow::Next::atOnce);
    triggeredDevices_.add(device);
}

Error SDProximityPairingAgent::retriggerProximityPairing() {
    if (triggeredDevices_.all().empty()) {
        proximityLog.fault("### Re-trigger failed: no triggered devices");
        return SFStatusError(kSFStatusNotFound);
    }
    // Takes the last device in the list and goes straight to the card, past the lid, signal and
    // lock checks.
    const SFDevice& device = triggeredDevices_.all().back();
    proximityLog.warning("Re-triggering pairing UI for %@", device);
    return cards_.startPairingUI(device, HeadphoneCards::Pairing::startAtOnce);
}

Subscription SDProximityPairingAgent::bluetoothUserInteractionStart() {
    proximityLog.info("Bluetooth user interacton started (%ld)", ++bluetoothUserInteractionClients_);
    // The caller can keep the Subscription longer than this agent lives, hence the guard around
    // the closure that uses this.
    return Subscription(lifetime_.guard(
        [this] { proximityLog.info("Bluetooth user interacton stopped (%ld)", --bluetoothUserInteractionClients_); }));
}

void SDProximityPairingAgent::testPairingUI(std::string_view parameters) {
    proximityLog.warning("Testing pairing UI (%@)", parameters);
    const auto test = TrialHeadphones::withParameters(parameters);
    // The made-up device is not added to triggeredDevices_, so a test can be repeated and a
    // re-trigger does not pick it up.
    cards_.startPairingUI(test.device, test.repair ? HeadphoneCards::Pairing::repair : HeadphoneCards::Pairing::ask);
}

void SDProximityPairingAgent::testStatusUI(std::string_view parameters) {
    proximityLog.warning("Testing status UI (%@)", parameters);
    cards_.startStatusUI(TrialHeadphones::withParameters(parameters).device);
}

std::string SDProximityPairingAgent::description() const {
    const ProximityPreferences& set = preferences_;
    const auto table = [](std::string_view key) {
        return SDNearbyAgent::sharedNearbyAgent()->bleProximityRSSIThreshold(key);
    };
    std::string text = "-- SDProximityPairingAgent --\n";
    text += formatText(
        "Enabled %s%s, Pair %s (%d), Status %s (%d), Exit %d, Unpaired %s, SystemUI 0x%X, Fast %c%c%c%c%c\n",
        set.enabled, set.scanAlways ? " (always)" : "", set.autoPairEnabled, set.autoPairRSSI, set.autoStatusEnabled,
        set.autoStatusRSSI, set.exitRSSI, set.autoStatusUnpaired, statusMonitor_->systemUIFlags(),
        fastScan_.isOpen() ? "Y" : "n", set.fastScanAlways ? "A" : "a", set.fastScanPair ? "P" : "s",
        set.fastScanStatusMine ? "M" : "m", set.fastScanStatusOthers ? "O" : "o");
    text += formatText("PairUI %s, StatusUI %s, BTUser %ld, RSSI Pair %ld|%ld, Repair %ld, Status %ld|%ld\n",
                       cards_.showsPairing(), cards_.showsStatus(), bluetoothUserInteractionClients_, table("ppEn"),
                       table("ppEx"), table("ppRp"), table("psEn"), table("psEx"));
    text += formatText("Device Discovery: %@, %ld devices, %ld triggered\n", deviceDiscovery_ ? "on" : "off",
                       devices_.size(), triggeredDevices_.all().size());
    // Looks up the device's own identifier alone, so the counterpart of a triggered bud is listed
    // without the mark.
    for (const auto& [identifier, device] : devices_)
        text += formatText("    %@%s\n", device, triggeredDevices_.find(identifier) ? ", triggered" : "");
    // These were triggered and then lost: the lost handler removes a device from devices_ only.
    for (const SFDevice& device : triggeredDevices_.all())
        if (!devices_.contains(device.identifier)) text += formatText("    Orphaned triggered device: %@\n", device);
    return text + batteries_.state();
}
