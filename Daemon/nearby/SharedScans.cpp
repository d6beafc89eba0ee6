#include "Daemon/nearby/SharedScans.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>

#include "platform/log/Log.h"
#include "platform/queues/Engine.h"
#include "platform/values/Text.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

constexpr std::size_t signalsKept = 3;

}  // namespace

Subscription SharedScans::join(bluetooth::Kind type, Asker asker) {
    queue_->assertCurrent();
    Scan& scan = scans_[type];
    if (!scan.scanner)
        scan.scanner = std::make_unique<bluetooth::Scanner>(
            queue_, type, [this, type](const bluetooth::Sighting& sighting) { heard(type, sighting); });
    const std::uint64_t number = ++lastAsker_;
    scan.askers[number] = std::move(asker);
    scan.filter = filterFor(scan);
    scan.scanner->start(scan.filter);
    return Subscription(lifetime_.guard([this, type, number] { leave(type, number); }));
}

void SharedScans::leave(bluetooth::Kind type, std::uint64_t number) {
    Scan& scan = scans_.at(type);
    scan.askers.erase(number);
    if (scan.askers.empty()) {
        scans_.erase(type);
    } else if (auto filter = filterFor(scan); filter.senders != scan.filter.senders) {
        scan.filter = std::move(filter);
        scan.scanner->start(scan.filter);
    }
}

bluetooth::ScanFilter SharedScans::filterFor(const Scan& scan) {
    std::set<Uuid> senders;
    for (const auto& [number, asker] : scan.askers) {
        if (asker.senders) senders.insert(asker.senders->begin(), asker.senders->end());
        if (!asker.senders || senders.size() > devicesMax) return {.duplicates = true};
    }
    return {.senders = std::vector(senders.begin(), senders.end()), .duplicates = true};
}

void SharedScans::heard(bluetooth::Kind type, const bluetooth::Sighting& sighting) {
    Scan& scan = scans_.at(type);
    if (!scan.devices.contains(sighting.sender) && !makeRoom(scan, sighting.rssi)) return;

    Heard& device = scan.devices[sighting.sender];
    std::deque<int>& signals = device.signals;
    if (isSilent(device)) signals.clear();
    if (signals.size() == signalsKept) signals.pop_front();
    signals.push_back(sighting.rssi);
    const double mean = std::accumulate(signals.begin(), signals.end(), 0.0) / static_cast<double>(signals.size());

    device.time = queue_->engine.now();
    device.latest = {.identifier = sighting.sender,
                     .advertisementType = type,
                     .advertisementFields = adField::decode(sighting.data),
                     .rssi = sighting.rssi,
                     .smoothedRSSI = static_cast<int>(std::lround(mean)),
                     .rssiFloor = std::ranges::min(signals)};
    for (const auto& [number, asker] : scan.askers) asker.sighted(device.latest);
}

bool SharedScans::makeRoom(Scan& scan, int rssi) {
    if (scan.devices.size() < devicesMax) return true;
    if (std::erase_if(scan.devices, [this](const auto& each) { return isSilent(each.second); }) > 0) return true;

    const auto weakest =
        std::ranges::min_element(scan.devices, {}, [](const auto& each) { return each.second.latest.rssi; });
    if (weakest->second.latest.rssi >= rssi) return false;
    for (const auto& [number, asker] : scan.askers)
        if (asker.displaced) asker.displaced(weakest->first);
    scan.devices.erase(weakest);
    return true;
}

bool SharedScans::isSilent(const Heard& device) const { return queue_->engine.now() - device.time >= silenceMax; }

std::vector<SFBLEDevice> SharedScans::sightingsOf(const Uuid& identifier) const {
    std::vector<SFBLEDevice> sightings;
    for (const auto& [type, scan] : scans_)
        if (const auto found = scan.devices.find(identifier); found != scan.devices.end() && !isSilent(found->second))
            sightings.push_back(found->second.latest);
    return sightings;
}

std::string SharedScans::state() const {
    std::string text;
    for (const auto& [type, scan] : scans_) {
        std::vector<std::string> purposes;
        for (const auto& [number, asker] : scan.askers) purposes.push_back(asker.purpose.empty() ? "?" : asker.purpose);
        const auto heard = std::ranges::count_if(scan.devices, [this](auto& each) { return !isSilent(each.second); });
        text += formatText("Scanning type %d for %s: %d heard\n", type,
                           withoutControlCharacters(::join(purposes, ", ")), heard);
    }
    return text;
}
