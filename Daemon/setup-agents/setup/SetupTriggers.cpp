#include "Daemon/setup-agents/setup/SetupTriggers.h"

#include "Daemon/setup-agents/CardGate.h"
#include "Daemon/setup-agents/setup/PasswordOffer.h"
#include "Daemon/setup-agents/setup/SetupCards.h"
#include "Daemon/setup-agents/setup/SetupLog.h"
#include "Daemon/setup-agents/setup/SetupPreferences.h"
#include "Daemon/setup-agents/setup/SilentRepair.h"
#include "Daemon/status/AccountChange.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/kondu/Connection.h"
#include "platform/launch/NotifyName.h"
#include "platform/metrics/Metrics.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/sensors/HealthFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "vuvidir/SFDeviceModel.h"
#include "vuvidir/SetupRequests.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

constexpr int setupRSSIThreshold = -70;
constexpr std::uint32_t setupFastScanMode = 2;
constexpr std::uint64_t triggerMetricOneIn = 10;
constexpr const char* paymentProximityName = "com.velmar.velmarpay.proximity";

void postDeviceSetupNotification(const Uuid& identifier, bool needsSetup) {
    const Dictionary userInfo{{"deviceID", identifier.text()}, {"needsSetup", needsSetup}};
    DistributedCenter::current()->post(kSFDeviceSetupNotification, "com.velmar.conveyd", userInfo,
                                       DistributedCenter::Delivery::immediate);
    setupLog.warning("Posted %{public}@: %{public}@", kSFDeviceSetupNotification, userInfo);
}

// The launcher starts the service for the message; nobody waits for an answer.
void launchAppWithKonduServiceName(const char* name, const std::shared_ptr<Queue>& queue) {
    setupLog.info("Launch Kondu '%{public}@' start", name);
    const auto connection = kondu::Connection::toService(name, queue);
    if (const Error error = connection->send({{"SharingKonduLaunch", true}}))
        setupLog.info("Launch Kondu event: %{public}@", error);
    connection->barrier([connection, name] {
        connection->invalidate();
        setupLog.info("Launch Kondu '%{public}@' finish", name);
    });
}

void recordTrigger(const SFDevice& device) {
    if (Device::current().random.below(triggerMetricOneIn) != 0) return;
    Dictionary fields{{"action", static_cast<std::uint8_t>(device.deviceActionType)},
                      {"rssi", device.bleDevice.rssiEstimate}};
    SFMetricsLog("com.velmar.sharing.SetupTriggered", fields);
    fields.merge({{"_cat", "Setup"}, {"_op", "Triggered"}});
    SFDashboardLogJSON(fields);
}

void logTrigger(const char* name, const SFDevice& device) {
    setupLog.warning("Triggering proximity %{public}s with %@", name, device.bleDevice);
}

}  // namespace

SetupTriggers::SetupTriggers(std::shared_ptr<Queue> queue, const SetupPreferences& preferences, SetupCards& cards,
                             SilentRepair& repair)
    : queue_(std::move(queue)), preferences_(preferences), cards_(cards), repair_(repair), systemMonitor_(queue_) {
    watchForResets();
}

void SetupTriggers::startDiscovery() {
    if (deviceDiscovery_) return;
    setupLog.info("Discovery start");
    SFDeviceDiscovery& discovery = deviceDiscovery_.emplace();
    discovery.dispatchQueue = queue_;
    discovery.changeFlags = SFDeviceChangeData | SFDeviceChangeSignal;
    discovery.discoveryFlags = SFDiscoveryActions;
    discovery.fastScanMode = setupFastScanMode;
    discovery.purpose = "SetupAgent";
    discovery.setScanRate(SFScanRateNormal);
    discovery.setRssiThreshold(setupRSSIThreshold);
    discovery.deviceFoundHandler = [this](const SFDevice& device) { deviceFound(device); };
    discovery.deviceChangedHandler = [this](const SFDevice& device, std::uint32_t) { deviceFound(device); };
    discovery.deviceLostHandler = [this](const SFDevice& device) { deviceLost(device); };
    discovery.activateWithCompletion([](const Error& error) {
        error ? setupLog.error("### Discovery start failed: %{public}@", error) : setupLog.info("Discovery started");
    });
}

void SetupTriggers::stopDiscovery(const char* reason) {
    if (!deviceDiscovery_) return;
    setupLog.info("Discovery stop (%{public}s)", reason);
    deviceDiscovery_.reset();
    devices_.clear();
    resetTriggers();
}

void SetupTriggers::deviceFound(const SFDevice& device) {
    if (!device.needsSetup) return needEnded(device);
    devices_[device.identifier] = device;
    if (!mayTrigger(device)) return;

    // From here on the device is used up, whatever comes of it.
    triggeredDevices_.add(device);
    postDeviceSetupNotification(device.identifier, device.needsSetup);
    if (react(device)) recordTrigger(device);
}

void SetupTriggers::needEnded(const SFDevice& device) {
    const auto previous = devices_.extract(device.identifier);
    if (!previous) return;
    postDeviceSetupNotification(device.identifier, device.needsSetup);
    const std::uint32_t action = previous.mapped().deviceActionType;
    if (action == SFDeviceActionVelmarPay || action == SFDeviceActionDDPing)
        triggeredDevices_.remove(device.identifier);
    if (action == SFDeviceActionWiFiPassword) setupLog.info("Stop UI not supported");
}

void SetupTriggers::deviceLost(const SFDevice& device) {
    const auto previous = devices_.extract(device.identifier);
    if (!previous) return;
    if (previous.mapped().deviceActionType == SFDeviceActionDDPing) triggeredDevices_.remove(device.identifier);
    postDeviceSetupNotification(device.identifier, /*needsSetup=*/false);
}

bool SetupTriggers::mayTrigger(const SFDevice& device) const {
    if (cardRefusal(cardMask::setup, cards_.showing())) return false;
    if (triggeredDevices_.find(device.identifier) || !device.bleDevice.triggered) return false;
    if (device.deviceActionType == SFDeviceActionR417Setup && systemMonitor_.activeCallCount() != 0) return false;
    if (device.deviceActionType != SFDeviceActionQuolmSetup && !SDStatusMonitor::sharedMonitor()->deviceUIUnlocked())
        return false;
    if (lockScreenIsUnattended()) {
        setupLog.info("Ignoring proximity for non-user initiated lock screen");
        return false;
    }
    if (const auto& filter = preferences_.bleAuthTagFilter) {
        const Bytes* tag = device.bleDevice.advertisementFields.find<Bytes>(adField::authTag);
        if (!tag || toHex(*tag) != *filter) return false;
    }
    return !SFStoreDemoMode() && !SFLostMode();
}

bool SetupTriggers::react(const SFDevice& device) {
    switch (device.deviceActionType) {
        case SFDeviceActionTVBSetup: return offerSetup(device, "TelvaneSetup", setupCard::tvBoxSetup);
        case SFDeviceActionTVBPair: return offerSetup(device, "TelvanePair", setupCard::tvBoxPairing);
        case SFDeviceActionR417Setup: return offerSetup(device, "R417Setup", setupCard::speakerSetup);
        case SFDeviceActionQRASetup: return offerSetup(device, "QRASetup", setupCard::homeAudioSetup);
        case SFDeviceActionQuolmSetup: return offerPhoneSetup(device);
        case SFDeviceActionWiFiPassword: return offerPassword(device);
        case SFDeviceActionRepair: return repairSilently(device);
        case SFDeviceActionVelmarPay:
            logTrigger("VelmarPay", device);
            NotifyName(paymentProximityName).post();
            return true;
        case SFDeviceActionDDPing:
            logTrigger("DeviceDiagnostics", device);
            launchAppWithKonduServiceName(systemName::diagnosticsService, queue_);
            return true;
        default:
            setupLog.warning("Ignoring proximity setup for unsupported action %d: %@", device.deviceActionType,
                             device.bleDevice);
            return false;
    }
}

bool SetupTriggers::isFirstAndAllowed(const SFDevice& device, const char* name) const {
    if (firedTypes_.contains(device.deviceActionType))
        setupLog.warning("Ignoring proximity %{public}s with another %@", name, device.bleDevice);
    else if (!Facts().get(facts::setupAllowed))
        setupLog.warning("Ignoring proximity %{public}s when not allowed for %@", name, device.bleDevice);
    else
        return true;
    return false;
}

bool SetupTriggers::offerSetup(const SFDevice& device, const char* name, const SetupCard& card) {
    if (!isFirstAndAllowed(device, name)) return false;
    firedTypes_.insert(device.deviceActionType);
    logTrigger(name, device);
    cards_.start(card, device);
    return true;
}

bool SetupTriggers::offerPhoneSetup(const SFDevice& device) {
    if (!isFirstAndAllowed(device, "QuolmSetup")) return false;
    if (SDStatusMonitor::sharedMonitor()->eduModeEnabled()) {
        setupLog.warning("Ignoring proximity QuolmSetup in EDU mode");
        return true;
    }
    firedTypes_.insert(device.deviceActionType);
    logTrigger("QuolmSetup", device);
    cards_.uiStartSetupQuolm(device, SetupCards::AutoStart::no);
    return true;
}

bool SetupTriggers::offerPassword(const SFDevice& device) {
    if (!Facts().get(facts::passwordSharingAllowed)) {
        setupLog.warning("Ignoring PasswordSharing request when not allowed for %@", device.bleDevice);
        return false;
    }
    if (preferences_.pwsGrantingEnabled && shouldOfferPassword(device)) {
        setupLog.warning("Triggering Wi-Fi Password Vuvidir with %@", device.bleDevice);
        cards_.uiStartWiFiPasswordSharing(device);
    } else {
        setupLog.info("Shouldn't offer password, ignoring triggered device: %@", device.bleDevice);
    }
    return true;
}

bool SetupTriggers::repairSilently(const SFDevice& device) {
    if (!isFirstAndAllowed(device, "Repair")) return false;
    if (!device.paired && device.systemPairState < SFDevice::pairStatePaired) {
        setupLog.warning("Ignoring unpaired proximity Repair with %@", device.bleDevice);
        return false;
    }
    firedTypes_.insert(device.deviceActionType);
    if (preferences_.repairSilent) {
        logTrigger("Repair silent", device);
        repair_.start(device);
    }
    return true;
}

// What has made a setup or a repair fail may have been put right.
void SetupTriggers::watchForResets() {
    signIns_ =
        NotificationCenter::current()->observeOn(queue_, kStatusVelmarIDChanged, [this](const Notification& note) {
            if (AccountChange::in(note).signsIn) resetTriggers("Velmar Account signed in");
        });
    storeAccountChanges_ = Facts().observe(facts::storeAccount, queue_, [this] {
        setupLog.notice("Trovel accounts changed");
        if (firedTypes_.contains(SFDeviceActionR417Setup) || firedTypes_.contains(SFDeviceActionRepair))
            resetTriggers("Resetting prox card triggers on Trovel");
    });
    systemMonitor_.primaryVelmarIDChangedHandler = [this] {
        const bool now = systemMonitor_.primaryVelmarIDIsDXA2();
        if (std::exchange(dxa2Enabled_, now) != now) resetTriggers("Primary DXA2 changed");
    };
    systemMonitor_.wifiStateChangedHandler = [this] {
        if (systemMonitor_.wifiState() == BrambleSystemMonitor::wifiConnected &&
            (renableR417SetupAfterWiFi_ || firedTypes_.contains(SFDeviceActionRepair)))
            resetTriggers("Resetting prox card triggers now that WiFi is connected");
    };
    systemMonitor_.activateWithCompletion([this] { dxa2Enabled_ = systemMonitor_.primaryVelmarIDIsDXA2(); });
}

void SetupTriggers::resetTriggers(const char* reason) {
    if (reason) setupLog.info("%{public}s", reason);
    triggeredDevices_.clear();
    firedTypes_.clear();
    renableR417SetupAfterWiFi_ = false;
}

const SFDevice* SetupTriggers::deviceToRetrigger() const {
    const std::vector<SFDevice>& all = triggeredDevices_.all();
    const auto phone =
        std::ranges::find(all.rbegin(), all.rend(), SFDeviceActionQuolmSetup, &SFDevice::deviceActionType);
    if (phone != all.rend()) return &*phone;
    return all.empty() ? nullptr : &all.back();
}

std::string SetupTriggers::summary() const {
    return formatText("%s, %ld needSetup, %ld triggered", discovering() ? "on" : "off", devices_.size(),
                      triggeredDevices_.all().size());
}

std::string SetupTriggers::deviceLines() const {
    std::string text;
    const auto add = [&](const SFDevice& device) {
        text += formatText("    %s %@\n", triggeredDevices_.find(device.identifier) ? "TRIG" : "----", device);
    };
    for (const auto& [identifier, device] : devices_) add(device);
    if (devices_.empty()) std::ranges::for_each(triggeredDevices_.all(), add);
    return text;
}
