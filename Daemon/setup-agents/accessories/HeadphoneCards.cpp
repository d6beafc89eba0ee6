#include "Daemon/setup-agents/accessories/HeadphoneCards.h"

#include "Daemon/metrics/MetricIdentifiers.h"
#include "Daemon/metrics/ProximityRecords.h"
#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/setup-agents/accessories/ProximityPreferences.h"
#include "platform/bluetooth/Address.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/Device.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/Errors.h"
#include "vuvidir/HeadphoneProducts.h"
#include "vuvidir/nearby/AdvertisementFields.h"
#include "vuvidir/nearby/BatteryLevels.h"

namespace {

// What both cards are told.
Dictionary commonUserInfo(const SFDevice& device) {
    const Dictionary& advertised = device.bleDevice.advertisementFields;
    Dictionary info{{"caseLEDColor", advertised.get("csLC", std::uint8_t{0})},
                    {"caseVers", advertised.get("csVs", std::uint8_t{0})},
                    {"colorCode", advertised.get(adField::colour, std::uint8_t{0})},
                    {"deviceIdentifier", device.identifier.text()},
                    {"model", device.model},
                    {"pid", advertised.get("pid", 0u)},
                    {"sessionUUID", Device::current().random.uuid().text()}};
    info.merge(recordFields::encode(BatteryLevels::of(device)));
    return info;
}

Result<std::string> addressForPairing(const SFDevice& device) {
    const Bytes address = device.bleDevice.bluetoothAddress();
    if (const auto text = formattedBluetoothAddress(address)) return *text;
    proximityLog.error(address.empty() ? "### No device address for %@" : "### Bad device address size for %@", device);
    return statusError(address.empty() ? kSFStatusMissingValue : kSFStatusBadSize, "No usable device address");
}

Result<Dictionary> pairingUserInfo(const SFDevice& device, HeadphoneCards::Pairing pairing) {
    Dictionary info = commonUserInfo(device);
    info["supportedDevice"] = isSupportedHeadphones(device);
    if (pairing == HeadphoneCards::Pairing::startAtOnce) info["autoStart"] = true;
    if (pairing == HeadphoneCards::Pairing::repair)
        info.merge({{"repairMode", true},
                    {"repairRSSI", SDNearbyAgent::sharedNearbyAgent()->bleProximityRSSIThresholdForType(
                                       SDNearbyAgent::ProximityType::repair, device)}});
    else
        info["deviceAddress"] = TRY(addressForPairing(device));
    return info;
}

Dictionary statusUserInfo(const SFDevice& device) {
    const Dictionary& advertised = device.bleDevice.advertisementFields;
    Dictionary info = commonUserInfo(device);
    info.merge({{"headsetStatus", advertised.get("hsStatus", 0u)},
                {"pid2", advertised.get("pid2", 0u)},
                {"name", device.name},
                {"paired", advertised.get("paired", 0u) != 0},
                {"subType", advertised.get("subType", std::uint8_t{0})}});
    return info;
}

struct HeadphoneCard {
    const char *mainController, *operation;
    std::uint32_t metric;
};

template <class Record>
Error raiseHeadphoneCard(CardSlot& slot, const HeadphoneCard& card, const SFDevice& device,
                         const Result<Dictionary>& userInfo) {
    TRY(slot.start(card.mainController, {TRY(userInfo)}));
    const std::string session = userInfo->get("sessionUUID", "");
    const int floor = device.bleDevice.rssiFloor;

    Record record;
    record.sessionUUID = session;
    record.rssi = device.bleDevice.rssi;
    record.smoothedRSSI = floor;
    if (!device.model.empty()) record.model = device.model;
    SFQMTSubmit(card.metric, record);
    SFDashboardLogJSON(
        {{"_cat", "PP"}, {"_op", card.operation}, {"sid", session}, {"rssi", floor}, {"model", device.model}});
    proximityLog.warning("PP: %{public}s, ID %{public}@, RSSI %ld, model %@", card.operation, session, floor,
                         device.model);
    return {};
}

}  // namespace

bool isSupportedHeadphones(const SFDevice& device) {
    const SFHeadphoneProduct* product = headphones::productWithModel(device.model);
    return product && product->isSupported;
}

HeadphoneCards::HeadphoneCards(const std::shared_ptr<Queue>& queue)
    : pairingSlot_(queue, proximityLog, {"Pairing alert", "Alert"}),
      statusSlot_(queue, proximityLog, {"Status alert", "Alert"}) {}

Error HeadphoneCards::startPairingUI(const SFDevice& device, Pairing pairing) {
    const Error error = raiseHeadphoneCard<QMTSharingProximityPairingTriggered>(
        pairingSlot_, {"ProximityPairingViewControllerProxy", "PairUI", metricID::proximityPairingTriggered}, device,
        pairingUserInfo(device, pairing));
    if (error) proximityLog.error("### Start pairing UI failed: %{public}@", error);
    return error;
}

Error HeadphoneCards::startStatusUI(const SFDevice& device) {
    const Error error = raiseHeadphoneCard<QMTSharingProximityStatusTriggered>(
        statusSlot_, {"ProximityStatusViewControllerProxy", "StatusUI", metricID::proximityStatusTriggered}, device,
        statusUserInfo(device));
    if (error) proximityLog.error("### Start status UI failed: %{public}@", error);
    return error;
}

void HeadphoneCards::invalidate() {
    pairingSlot_.invalidate();
    statusSlot_.invalidate();
}
