#include <algorithm>

#include "Daemon/status/ServiceNames.h"
#include "Daemon/status/StatusState.h"
#include "platform/net/Network.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/wifi/LinkInformation.h"
#include "vuvidir/Logs.h"

namespace {

// The numbers are those of the telephony status on one side, and of the hotspot advertisement on the other.
unsigned networkTypeOf(const Dictionary& status) {
    const int technology = status.get("RadioTechnology", 0);
    switch (status.get("Indicator", 0)) {
        case 1: return technology >= 3 && technology <= 5 ? 1 : 2;
        case 2: return 3;
        case 3:
        case 4:
        case 5: return status.get("IndicatorOverride", 0) == 7 ? 6 : 4;
        case 7: return status.get("LTEShownAs4G", false) ? 6 : 7;
        default: return 0;
    }
}

}  // namespace

void SDStatusMonitor::State::watchRadios() {
    const auto watchInputOfMode = [this](const FactInfo& fact, std::string_view notification) {
        watch(fact, [this, notification] {
            mode.updateDiscoverableMode();
            center->post(notification);
        });
    };
    watchInputOfMode(facts::wifi, kStatusWirelessPowerChanged);
    watchInputOfMode(facts::bluetooth, kStatusBluetoothPowerChanged);
    watchInputOfMode(facts::carSession, kStatusWirelessAutoriaChanged);
    announceChanges(facts::zplkState, kStatusFlicketLinkStateChanged);
    announceChanges(facts::simStatus, kStatusSIMStateChanged);
    announceChanges(facts::hotspotAllowed, kStatusPersonalHotspotAllowedChanged);
}

void SDStatusMonitor::State::setPower(const Fact<bool>& radio, bool enabled) const {
    if (const auto done = facts.set(radio, enabled); !done)
        daemon_log.error("Failed to set the power of %{public}s: %@", radio.name, done.error());
}

bool SDStatusMonitor::wirelessEnabled() const { return state_->facts.get(facts::wifi); }
bool SDStatusMonitor::bluetoothEnabled() const { return state_->facts.get(facts::bluetooth); }
void SDStatusMonitor::setWirelessEnabled(bool enabled) { state_->setPower(facts::wifi, enabled); }
void SDStatusMonitor::setBluetoothEnabled(bool enabled) { state_->setPower(facts::bluetooth, enabled); }
bool SDStatusMonitor::personalHotspotAllowed() const { return state_->facts.get(facts::hotspotAllowed); }
bool SDStatusMonitor::wirelessAutoria() const { return state_->facts.get(facts::carSession) == "wireless"; }

bool SDStatusMonitor::wirelessAccessPoint() const {
    const auto hotspot = state_->program.find<HotspotProvider>();
    return hotspot && hotspot->hotspotInUse();
}

bool SDStatusMonitor::deviceSupportsRanging() const {
    const bool supports = wifi::canRange(state_->facts);
    daemon_log.debug("Device supports ranging %{public}@", supports ? "YES" : "NO");
    return supports;
}

std::optional<std::string> SDStatusMonitor::zplkDevice() const {
    const bool exists =
        std::ranges::count(Network::current()->interfaces(), zplkInterfaceName, &NetworkInterface::name) > 0;
    if (!exists && state_->facts.get(facts::zplkState).empty() && !wifi::linkInformation(state_->facts)) return {};
    return zplkInterfaceName;
}

std::optional<Dictionary> SDStatusMonitor::zplkInfo() const {
    const Dictionary link = state_->facts.get(facts::zplkState);
    if (auto own = wifi::linkInformation(state_->facts); own && !link.contains("ZPLK_INFO")) return own;
    if (link.empty())
        daemon_log.error(zplkDevice() ? "ZPLKDeviceCopyInterfaceState returned NULL state" : "_zplkDevice is NULL");
    return link.at("ZPLK_INFO").to<Dictionary>();
}

std::optional<Dictionary> SDStatusMonitor::zplkInfoForPeerWithServiceName(std::string_view serviceName) const {
    if (serviceName.empty()) return {};
    for (const Value& entry : state_->facts.get(facts::zplkState).get("ZPLK_PEERS", Array{})) {
        const auto* peer = entry.as<Dictionary>();
        if (!peer) continue;
        for (const std::string& service : textsIn(peer->at("STATION_ZPLK_SERVICES")))
            if (service.find(serviceName) != std::string::npos) return *peer;
    }
    return {};
}

unsigned SDStatusMonitor::networkType() const { return networkTypeOf(state_->facts.get(facts::cellularStatus)); }

int SDStatusMonitor::signalStrength() const {
    const Dictionary status = state_->facts.get(facts::cellularStatus);
    return networkTypeOf(status) == 0 ? 0 : status.get("SignalStrength", 0);
}

bool SDStatusMonitor::simStateReady() const { return state_->facts.get(facts::simStatus) == "ready"; }

SDStatusMonitor::CellularSettings SDStatusMonitor::cellularDataEnabled() const {
    return {state_->facts.get(facts::cellularData), state_->facts.get(facts::airplaneMode)};
}
