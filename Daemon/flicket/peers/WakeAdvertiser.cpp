#include "Daemon/flicket/peers/WakeAdvertiser.h"

#include "Daemon/metrics/FlicketMetrics.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"

namespace {

// A new radio mends whatever went wrong with the old one, and brings changes of the account on the air.
constexpr Duration restartInterval = 20s;

}  // namespace

WakeAdvertiser::WakeAdvertiser(std::optional<std::string> clientBundleID)
    : clientBundleID_(std::move(clientBundleID)),
      proximity_(std::in_place, static_cast<ServiceRadioDelegate&>(*this)),
      proximityTimer_(Program::current().mainQueue, [this] { restartProximity(); }) {
    flicket_log.notice("BTLE advertising started");
    proximityTimer_.arm(restartInterval);
}

WakeAdvertiser::~WakeAdvertiser() {
    flicket_log.notice("BTLE advertising stopped");
    logFlicketPowerEvent(kSDPowerEventBluetoothAdvertise, kSDPowerStateStop, clientBundleID_, 0);
}

void WakeAdvertiser::restartProximity() {
    flicket_log.notice("BTLE advertiser restarting after 20 seconds");
    proximity_.emplace(static_cast<ServiceRadioDelegate&>(*this));
    proximityTimer_.arm(restartInterval);
}

void WakeAdvertiser::advertiseHashes() {
    const Bytes hashes = SDStatusMonitor::sharedMonitor()->myShortHashesForFlicket();
    startConnectionlessAdvertisingWithData(hashes);
    flicket_log.notice("BTLE advertising hashes %@", toHex(hashes));
    logFlicketPowerEvent(kSDPowerEventBluetoothAdvertise, kSDPowerStateStart, clientBundleID_, 0);
}

void WakeAdvertiser::startConnectionlessAdvertisingWithData(const Bytes& data) {
    if (SDStatusMonitor::sharedMonitor()->enableFlicketAdvertising()) proximity_->startAdvertising(data);
}

void WakeAdvertiser::zplkDidUpdateState() {
    flicket_log.notice("BTLE advertiser %{public}@", radioStateText(state()));
    if (state() == RadioState::poweredOn) advertiseHashes();
}

void WakeAdvertiser::foundDevice(const Bytes& advertisement, int rssi) {
    flicket_log.error("BTLE advertiser found device %@ rssi %d", toHex(advertisement), rssi);
}

void WakeAdvertiser::failedToStartAdvertising(const Error& error) {
    flicket_log.error("SDHallonetBrowser::failedToStartAdvertisingWithError %@", error);
}
