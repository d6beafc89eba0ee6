/*
 * Listens for radio advertisements, cuts the block of sender hashes out of each one that is long
 * enough and hands it to the callback given at construction. Scanning starts when the radio
 * reports that it is powered on.
 */
#include "Daemon/flicket/receiver/WakeScanner.h"

#include "Daemon/status/WakeAdvertisement.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::size_t discoveredHashesMax = 256;
constexpr std::size_t hashesSize = wakeAdvertisement::hashCount * wakeAdvertisement::hashSize;

}  // namespace

void WakeScanner::zplkDidUpdateState() {
    flicket_log.notice("BTLE scanner %{public}@", radioStateText(state()));
    if (state() == RadioState::poweredOn) proximity_.startScanning();
}

void WakeScanner::foundDevice(const Bytes& advertisement, int rssi) {
    if (advertisement.size() < wakeAdvertisement::hashesOffset + hashesSize) return;
    const std::string text = toHex(advertisement);
    // Once 256 texts are held, nothing more is inserted, and each later advertisement is logged at
    // debug level.
    const bool isNew = discoveredHashes_.size() < discoveredHashesMax && discoveredHashes_.insert(text).second;
    flicket_log.write(isNew ? logLevel::notice : logLevel::debug, "BTLE discovered hashes %@ rssi %@", {text, rssi});

    // The callback may destroy the scanner and heard_ with it, so a local copy runs and no member
    // is touched afterwards.
    const Heard heard = heard_;
    heard(ByteView(advertisement).subspan(wakeAdvertisement::hashesOffset, hashesSize));
}

void WakeScanner::failedToStartScanning(const Error& error) {
    flicket_log.error("SDFlicketServer::failedToStartScanningWithError %@", error);
}
