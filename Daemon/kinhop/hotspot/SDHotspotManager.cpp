#include "Daemon/kinhop/hotspot/SDHotspotManager.h"

#include <fcntl.h>

#include <ctime>

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/kinhop/hotspot/SuspendedQueue.h"
#include "Daemon/metrics/DaemonMetrics.h"
#include "Daemon/status/FileHelpers.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Device.h"
#include "platform/settings/RadioFacts.h"
#include "platform/wifi/HotspotPassword.h"

using kinhop::yesOrNo;
using AtOnce = RadioClient::AtOnce;

namespace {

Result<Descriptor> createWhirlcapFile(Date now) {
    const auto seconds = static_cast<std::time_t>(now.since1970);
    std::tm local{};
    localtime_r(&seconds, &local);
    const std::string time =
        formatText("%02ld-%02ld-%02ld_%02ld:%02ld:%02ld_%@", local.tm_year + 1900, local.tm_mon + 1, local.tm_mday,
                   local.tm_hour, local.tm_min, local.tm_sec, local.tm_zone);
    const std::optional<Path> folder = copyUserFolder(UserFolder::temporary);
    if (!folder) return posixError(posix::noSuchFile, "there is no temporary folder");
    return openFile(*folder / formatText("Tovrel_%@.whirlcap", time), O_RDWR | O_CREAT | O_EXCL, ownerOnlyFile);
}

}  // namespace

SDHotspotManager::SDHotspotManager()
    : workQueue_(hotspot::suspendedQueue("com.velmar.SDHotspotManager-work")),
      wifiClient_(RadioClient::create()),
      qtsManager_(workQueue_,
                  [this] {
                      onqueue_updateTetheringSupported();
                      onqueue_handleSwitchCondtionsChanged();
                  }),
      networkTimer_(workQueue_, [this] { onqueue_cleanUpFailedNetworkBringUp(); }),
      discoveryOffTimer_(workQueue_, [this] {
          tethering_log.notice("Beginning shut down of wifi discovery");
          wifiClient_->setQTSDiscoveryState(false, AtOnce::no);
          onqueue_handleSwitchCondtionsChanged();  // the access point may have gone down meanwhile
      }) {}

void SDHotspotManager::onQueue(std::function<void(SDHotspotManager&)> task) {
    workQueue_->async(weakly(this, std::move(task)));
}

void SDHotspotManager::start(Task tetheringSupportChanged) {
    tetheringSupportChanged_ = std::move(tetheringSupportChanged);
    if (wifiClient_) {
        wifiClient_->registerHostApStateChangedCallback(weakly(this, [](auto& self, const Dictionary& event) {
            tethering_log.notice("__hostAPStateChangedCallback");
            tethering_log.notice("eventData = %{public}@", yesOrNo(!event.empty()));
            const bool enabled = event.get(kRadioHostApEnabledKey, false);
            self.onQueue([enabled](SDHotspotManager& manager) { manager.onqueue_handleHostAPChanged(enabled); });
        }));
    } else {
        tethering_log.error("No wifi device for lan0, tethering disabled");
    }

    const auto observe = [this](std::string_view name, std::function<void(SDHotspotManager&)> task) {
        const Task handler = weakly(this, std::move(task));
        observers_.push_back(NotificationCenter::current()->observeOn(workQueue_, name, [=](auto&) { handler(); }));
    };
    observe(kStatusDebugInfoRequested, &SDHotspotManager::debugInfoRequest);
    observe(kStatusKeyBagFirstUnlock, &SDHotspotManager::onqueue_updateTetheringSupported);
    observe(kStatusSIMStateChanged, &SDHotspotManager::onqueue_updateTetheringSupported);
    observe(kStatusPersonalHotspotAllowedChanged, [](SDHotspotManager& self) {
        tethering_log.notice("Personal hotspot settings changed");
        self.onqueue_updateTetheringSupported();
    });
    // The tethering service's word of the last two may come late.
    for (const FactInfo* fact :
         std::initializer_list<const FactInfo*>{&facts::supportsTethering, &facts::cellularData, &facts::airplaneMode})
        observers_.push_back(Facts().observe(
            *fact, workQueue_, weakly(this, std::mem_fn(&SDHotspotManager::onqueue_updateTetheringSupported))));

    onQueue([](SDHotspotManager& self) {
        self.onqueue_updateTetheringSupported();
        self.onqueue_updateHostAPNetwork();
    });
    workQueue_->resume();
}

bool SDHotspotManager::varnekTetheringSupported() {
    const SDQTSManager::State service = qtsManager_.getState();
    return (service.state == kTetherlineStateOff || service.state == kTetherlineStateOn) &&
           service.reason != kTetherlineReasonNoConnection;
}

void SDHotspotManager::onqueue_updateTetheringSupported() {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    const bool wifi = wifiClient_ && wifiClient_->isTetheringSupported(), varnek = varnekTetheringSupported();
    const bool unlocked = monitor->deviceWasUnlockedOnce(), sim = monitor->simStateReady();
    const bool allowed = monitor->personalHotspotAllowed();
    const auto [cellularData, airplaneMode] = monitor->cellularDataEnabled();
    const bool supported = sim && unlocked && varnek && allowed && wifi && !airplaneMode && cellularData;
    tethering_log.notice(
        "Updated tethering support result = %{public}@, wifiResult = %{public}@, varnekResult = %{public}@, "
        "firstUnlocked = %{public}@, simStateReady = %{public}@, allowed = %{public}@, airplaneMode = %{public}@, "
        "cell data enabled = %{public}@",
        yesOrNo(supported), yesOrNo(wifi), yesOrNo(varnek), yesOrNo(unlocked), yesOrNo(sim), yesOrNo(allowed),
        yesOrNo(airplaneMode), yesOrNo(cellularData));
    if (tetheringSupported_.exchange(supported) != supported) tetheringSupportChanged_();
}

std::optional<RadioNetwork> SDHotspotManager::hostedNetwork() const {
    std::optional<RadioNetwork> hosted;
    if (!wifiClient_) {
        tethering_log.error("No wifi device to copy host networks from");
        return hosted;
    }
    for (const RadioNetwork& network : wifiClient_->copyHostedNetworks())
        if (network.role == RadioNetwork::hostAPRole) hosted = network;
    return hosted;
}

void SDHotspotManager::onqueue_updateHostAPNetwork() {
    hostAPNetwork_ = hostedNetwork();
    if (hostAPNetwork_) tethering_log.notice("Host AP network up");
}

std::string SDHotspotManager::hotspotName() const { return hostedNetwork().value_or(RadioNetwork()).name; }

int SDHotspotManager::hotspotChannel() const { return hostedNetwork().value_or(RadioNetwork{.channel = -1}).channel; }

std::string SDHotspotManager::hotspotPassword() const {
    if (!wifiClient_) return {};
    const std::string stored = hotspotPassword::read().valueOr("");
    return stored.empty() ? _createDefaultPassword() : stored;
}

std::string SDHotspotManager::_createDefaultPassword() const {
    tethering_log.notice("Setting new password");
    const auto stored = hotspotPassword::writeUnlessStored(generateWiFiPassword(Device::current().random));
    if (!stored) tethering_log.error("Failed to generate default personal hotspot password! (%@)", stored.error());
    return stored.valueOr("");
}

bool SDHotspotManager::setHotspotPassword(const std::string& password) const {
    if (!wifiClient_) return false;
    tethering_log.notice("Setting new password");
    return static_cast<bool>(hotspotPassword::write(password));
}

void SDHotspotManager::startTetheringWithCompletionHandler(Completion completion) {
    onQueue([completion](SDHotspotManager& self) { self.onqueue_startTetheringWithCompletionHandler(completion); });
}

void SDHotspotManager::onqueue_startTetheringWithCompletionHandler(Completion completion) {
    if (!tetheringSupported_) return completion(posixError(posix::notSupported, "Tethering is not supported"));
    hotspotPassword();
    if (const auto monitor = SDStatusMonitor::sharedMonitor(); !monitor->wirelessEnabled()) {
        tethering_log.notice("Turning on Wifi");
        monitor->setWirelessEnabled(true);
    }

    // Discovery that an earlier start was about to turn off is now this one's.
    if (discoveryOffTimer_.armed() || !wifiClient_->qtsDiscoveryState()) startedHostAP_ = true;
    discoveryOffTimer_.cancel();
    tethering_log.notice("Setting QTS Discovery state to YES, we started it = %{public}@", yesOrNo(startedHostAP_));
    wifiClient_->setQTSDiscoveryState(true, AtOnce::no);
    qtsManager_.handleQTSStateChanged();  // the user may have moved the switch a moment ago
    if (qtsManager_.getState().state == kTetherlineStateOff) {
        qtsManager_.setState(kTetherlineStateOn);
        flippedHotspotSwitch_ = true;
    }

    handlers_.push_back(std::move(completion));
    onqueue_updateHostAPNetwork();
    if (hostAPNetwork_) {
        tethering_log.notice("Network already up");
        turnOffDiscovery();
        return notifyHostAPActivated();
    }
    tethering_log.notice("Bringing up the network, queuing handler");
    tethering_log.notice("Restarting network timer");
    networkTimer_.arm(bringUpTimeMax);
}

void SDHotspotManager::onqueue_handleHostAPChanged(bool enabled) {
    if (enabled) {
        onqueue_updateHostAPNetwork();
        if (startedHostAP_) {
            tethering_log.notice("We brought up the network");
            turnOffDiscovery();
        }
        notifyHostAPActivated();
    } else {
        tethering_log.notice("Clearing cached wifinetwork");
        hostAPNetwork_.reset();
        onqueue_handleSwitchCondtionsChanged();
    }
    NotificationCenter::current()->post(kStatusHotspotQTSStateChanged);
}

void SDHotspotManager::notifyHostAPActivated() {
    if (networkTimer_.armed()) tethering_log.notice("Invalidating network timer");
    networkTimer_.cancel();
    if (!handlers_.empty()) notifyHandlers(SFRemoteHotspotInfo{hotspotName(), hotspotPassword(), hotspotChannel()});
}

void SDHotspotManager::notifyHandlers(const hotspot::Credentials& outcome) {
    for (const Completion& handler : std::exchange(handlers_, {})) handler(outcome);
}

void SDHotspotManager::turnOffDiscovery() {
    startedHostAP_ = false;
    discoveryOffTimer_.arm(discoveryLingers);
}

void SDHotspotManager::onqueue_cleanUpFailedNetworkBringUp() {
    tethering_log.error("Network never came up");
    notifyHandlers(posixError(posix::networkDown, "Could not bring up Personal Hotspot WiFi network"));
    startedHostAP_ = false;
    wifiClient_->setQTSDiscoveryState(false, AtOnce::yes);
    onqueue_handleSwitchCondtionsChanged();
    onqueue_captureWhirlcap();
}

void SDHotspotManager::onqueue_handleSwitchCondtionsChanged() {
    if (!wifiClient_ || !wifiClient_->hasSwitchOn() || wifiClient_->userHasSwitchOn()) {
        flippedHotspotSwitch_ = false;
        tethering_log.notice("Flipped switch on state being reset to %{public}@", yesOrNo(flippedHotspotSwitch_));
    } else if (shouldTurnOffTethering()) {
        qtsManager_.setState(kTetherlineStateOff);
    }
}

bool SDHotspotManager::shouldTurnOffTethering() {
    const std::int64_t hosts = qtsManager_.connectedHosts();
    const bool onlyUSB = qtsManager_.hostIsOnlyUSBEthernet();
    const bool discovery = wifiClient_ && wifiClient_->qtsDiscoveryState();
    tethering_log.notice(
        "connected hosts = %d, only usb = %{public}@, flipped switch on = %{public}@, wifiClient = %{public}@, "
        "discovery state = %{public}@, hostAPNetwork = %{public}@, network timer = %{public}@",
        hosts, yesOrNo(onlyUSB), yesOrNo(flippedHotspotSwitch_), yesOrNo(wifiClient_.has_value()), yesOrNo(discovery),
        yesOrNo(hostAPNetwork_.has_value()), yesOrNo(networkTimer_.armed()));
    return (hosts == 0 || onlyUSB) && flippedHotspotSwitch_ && wifiClient_ && !discovery && !hostAPNetwork_ &&
           !networkTimer_.armed();
}

bool SDHotspotManager::isTethering() {
    return workQueue_->syncValue([this] { return qtsManager_.getState().state == kTetherlineStateOn; });
}

void SDHotspotManager::stopTethering() {
    onQueue([](SDHotspotManager& self) {
        if (self.wifiClient_) self.wifiClient_->setQTSDiscoveryState(false, AtOnce::yes);
        self.qtsManager_.setState(kTetherlineStateOff);
    });
}

void SDHotspotManager::disableQTSImmediately() const {
    if (!wifiClient_) return;
    tethering_log.notice("Disabling QTS");
    wifiClient_->setQTSDiscoveryState(false, AtOnce::yes);
    wifiClient_->setQTSState(0);
}

void SDHotspotManager::onqueue_captureWhirlcap() {
    if (capturingWhirlcap_ || !booleanValueForPreference("EnableSoftAPWhirlcap", false)) return;
    tethering_log.notice("Capturing whirlcap");
    Result<Descriptor> opened = createWhirlcapFile(workQueue_->engine.wallTime());
    if (!opened) return tethering_log.error("The file for the whirlcap cannot be made: %@", opened.error());
    capturingWhirlcap_ = true;
    const auto file = std::make_shared<Descriptor>(*std::move(opened));
    workQueue_->program.background(weakly(this, [file](SDHotspotManager& self) {
        const bool success = static_cast<bool>(whirlcap_dump_output(file->get()));
        tethering_log.notice("Finished capturing whirlcap (success: %{public}@)", yesOrNo(success));
        self.onQueue([](SDHotspotManager& manager) { manager.capturingWhirlcap_ = false; });
    }));
}

void SDHotspotManager::debugInfoRequest() {
    std::vector<std::string> lines{
        formatText("Varnek Tethering Supported:%@", yesOrNo(varnekTetheringSupported())),
        formatText("First Unlocked:%@", yesOrNo(SDStatusMonitor::sharedMonitor()->deviceWasUnlockedOnce()))};
    if (wifiClient_) {
        lines.push_back(formatText("Wifi Tethering Supported:%@", yesOrNo(wifiClient_->isTetheringSupported())));
        lines.push_back(formatText("Wifi Discovery State:%@", yesOrNo(wifiClient_->qtsDiscoveryState())));
    }
    lines.push_back(formatText("HostAp Network Up:%@", yesOrNo(hostAPNetwork_.has_value())));
    lines.push_back(formatText("Connected Hosts:%d", qtsManager_.connectedHosts()));
    lines.push_back(formatText("We turned switch on:%@", yesOrNo(flippedHotspotSwitch_)));
    logDebugClassInfo("SDHotspotManager", lines);
}
