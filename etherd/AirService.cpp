#include "etherd/AirService.h"

#include <algorithm>

#include "platform/ether/AirMessages.h"

namespace etherd {

namespace air = ether::air;

void AirService::received(Caller& caller, const Frame& frame) {
    Radio& radio = radios_[caller.number];
    radio.caller = &caller;
    if (const auto advertise = frame.as<air::Advertise>()) {
        if (advertise->data.size() > air::advertisementSizeMax) return;
        radio.advertisement = advertise->data;
        for (const auto& [number, other] : radios_) carry(radio, other);
    } else if (frame.as<air::StopAdvertising>()) {
        radio.advertisement.reset();
    } else if (frame.as<air::Scan>()) {
        radio.scanning = true;
        for (const auto& [number, other] : radios_) carry(other, radio);
    } else if (frame.as<air::StopScanning>()) {
        radio.scanning = false;
    }
}

void AirService::carry(const Radio& from, const Radio& to) {
    const DeviceID &sender = from.caller->device, &hearer = to.caller->device;
    const ether::Layout& layout = neighbourhood_.layout;
    if (!from.advertisement || !to.scanning || !layout.areNear(sender, hearer, id) || to.caller->isBehind()) return;
    to.caller->send(air::Heard{*from.advertisement, layout.signalBetween(sender, hearer)});
    neighbourhood_.carried({.service = id, .from = sender, .to = hearer, .payload = *from.advertisement});
}

std::vector<Bytes> AirService::advertisements() const {
    std::vector<Bytes> all;
    for (const auto& [number, radio] : radios_)
        if (radio.advertisement) all.push_back(*radio.advertisement);
    return all;
}

std::size_t AirService::scannerCount() const {
    return std::ranges::count_if(radios_, [](const auto& entry) { return entry.second.scanning; });
}

}  // namespace etherd
