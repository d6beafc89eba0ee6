#include "vuvidir/nearby/SFBLEDevice.h"

#include "platform/log/Log.h"
#include "vuvidir/nearby/AdvertisementFields.h"

std::shared_ptr<SFProximityEstimator> SFBLEDevice::setupProximityEstimator() const {
    return estimatorSlot ? *estimatorSlot : nullptr;
}

void SFBLEDevice::setSetupProximityEstimator(std::shared_ptr<SFProximityEstimator> estimator) {
    if (!estimatorSlot) estimatorSlot = std::make_shared<std::shared_ptr<SFProximityEstimator>>();
    *estimatorSlot = std::move(estimator);
}

Bytes SFBLEDevice::bluetoothAddress() const {
    return advertisementFields.get(adField::address, advertisementFields.get(adField::publicAddress, Bytes()));
}

std::optional<Uuid> SFBLEDevice::counterpartIdentifier() const {
    return advertisementFields.at(adField::counterpart).to<Uuid>();
}

std::string SFBLEDevice::description() const {
    return formatText("SFBLEDevice %s, type %d, RSSI %d%s%s, %s", identifier, advertisementType, rssi,
                      paired ? ", paired" : "", triggered ? ", triggered" : "", adField::show(advertisementFields));
}
