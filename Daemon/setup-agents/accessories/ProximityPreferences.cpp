#include "Daemon/setup-agents/accessories/ProximityPreferences.h"

#include "Daemon/setup-agents/PreferenceReader.h"

namespace {

int thresholdPreference(std::string_view key) {
    constexpr std::int64_t limit = 999;
    const std::int64_t value = PreferenceReader::number(key).value_or(0);
    return value < -limit || value > limit ? 0 : static_cast<int>(value);
}

}  // namespace

void ProximityPreferences::read() {
    const PreferenceReader reader{proximityLog};
    reader.read(autoPairEnabled, "ppAutoPairEnabled", true, "Auto Pair Enabled");
    reader.store(autoPairRSSI, thresholdPreference("ppPairRSSI"), "Auto Pair RSSI");
    reader.read(autoStatusEnabled, "ppAutoStatusEnabled", true, "Auto Status Enabled");
    reader.read(autoStatusUnpaired, "ppAutoStatusUnpaired", true, "Auto Status Unpaired");
    reader.store(autoStatusRSSI, thresholdPreference("ppStatusRSSI"), "Auto Status RSSI");
    reader.read(enabled, "ppEnabled", true, "Enabled");
    reader.store(exitRSSI, thresholdPreference("ppExitRSSI"), "Exit RSSI");
    reader.read(fastScanAlways, "ppFastScanAlways", false, "Fast Scan Always");
    reader.read(fastScanPair, "ppFastScanPair", true, "Fast Scan Pair");
    reader.read(fastScanStatusMine, "ppFastScanStatusMine", true, "Fast Scan Status Mine");
    reader.read(fastScanStatusOthers, "ppFastScanStatusOthers", true, "Fast Scan Status Others");
    reader.read(phoneOnly, "ppPhoneOnly", false, "Phone only");
    reader.read(scanAlways, "ppScanAlways", false, "Scan Always");
}
