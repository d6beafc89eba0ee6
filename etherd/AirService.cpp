/*
 * Brings advertisements to the scans that would hear them: once when the two first meet, then at
 * intervals if the scan wants duplicates. Each advertisement remembers its audience, the scans
 * that have had its present bytes. Whatever changes an advertisement, a scan or the layout calls
 * reach() to bring the audience up to date and then pace() to start or stop the repeats. The
 * audience may name only scans that are still in scans_, because they are looked up with at().
 */
#include "etherd/AirService.h"

#include <algorithm>

#include "platform/bluetooth/Advertiser.h"

namespace etherd {

namespace {

// Compares only the bits set in the mask. With filter byte 0xA5 and mask 0xF0, 0xA9 passes (the
// difference 0x0C is masked out) and 0xB5 does not (0x10 is left). Without a mask every bit
// counts; a short mask leaves the remaining bytes free. Data that ends before a byte that counts
// does not pass, and an empty filter lets everything through.
bool passes(const bluetooth::ScanFilter& filter, const Bytes& data) {
    for (std::size_t index = 0; index < filter.data.size(); ++index) {
        const std::uint8_t mask = filter.mask.empty() ? 0xFF : index < filter.mask.size() ? filter.mask[index] : 0;
        if (mask && (index >= data.size() || (data[index] ^ filter.data[index]) & mask)) return false;
    }
    return true;
}

// The part counts only for a thing; for other devices, or one that is no resident, it is taken as
// 0.
Uuid senderOf(const ether::Layout& layout, const DeviceID& device, std::uint8_t part) {
    const ether::Resident* resident = layout.find(device);
    return bluetooth::identifierOfPart(layout.bluetoothIDOf(device), resident && resident->info.isThing ? part : 0);
}

}  // namespace

void AirService::received(Caller& caller, const Frame& frame) {
    if (auto request = frame.as<ether::air::Advertise>()) advertise(caller, std::move(*request));
    if (auto request = frame.as<ether::air::Scan>()) scan(caller, std::move(*request));
}

// An oversized request is ignored, and the advertisement before it stays on the air.
void AirService::advertise(const Caller& caller, ether::air::Advertise request) {
    if (request.data.size() > bluetooth::advertisementSizeMax) return;
    Advertisement& advertisement = advertisements_[caller.number];
    const bool isNews = request.kind != advertisement.kind || request.data != advertisement.data;
    // New bytes are news to everyone, so all scans in range hear them again. Repeating the same
    // request sends nothing to those that have heard it.
    if (isNews) advertisement.audience.clear();
    // A running timer would keep to the old interval, as pace() leaves an armed one alone.
    if (isNews || request.interval != advertisement.interval) advertisement.repeat.reset();
    // Assigns the request's fields only; the audience and the timer beside them remain.
    static_cast<ether::air::Advertise&>(advertisement) = std::move(request);
    advertisement.caller = &caller;
    for (const auto& [number, scan] : scans_) reach(advertisement, scan);
    pace(advertisement);
}

void AirService::scan(Caller& caller, ether::air::Scan request) {
    const bluetooth::ScanFilter& filter = request.filter;
    // A filter beyond the limits takes the caller out altogether, its advertisements included.
    if (std::max(filter.data.size(), filter.mask.size()) > bluetooth::advertisementSizeMax ||
        (filter.senders && filter.senders->size() > sendersMax))
        return left(caller);
    const Scan& scan = scans_[caller.number] = {std::move(request), &caller};
    for (auto& [number, advertisement] : advertisements_) {
        // A new scan starts afresh, so it also hears what the caller's earlier scan has already
        // heard.
        advertisement.audience.erase(caller.number);
        reach(advertisement, scan);
        pace(advertisement);
    }
}

void AirService::left(Caller& caller) {
    advertisements_.erase(caller.number);
    if (!scans_.erase(caller.number)) return;
    // The number has to leave the audience before pace() looks its members up, since the scan is
    // gone.
    for (auto& [number, advertisement] : advertisements_)
        if (advertisement.audience.erase(caller.number)) pace(advertisement);
}

// Also runs when a caller has caught up, which brings it what reach() or repeat() withheld while
// it was behind.
void AirService::layoutChanged() {
    for (auto& [number, advertisement] : advertisements_) {
        for (const auto& [scanNumber, scan] : scans_) reach(advertisement, scan);
        pace(advertisement);
    }
}

// A scan that no longer hears the advertisement leaves the audience, and so hears it anew on
// coming near again. One that is behind is not entered, so that a later call tries again.
void AirService::reach(Advertisement& advertisement, const Scan& scan) {
    if (!wouldHear(scan, advertisement)) {
        advertisement.audience.erase(scan.caller->number);
    } else if (!advertisement.audience.contains(scan.caller->number) && !scan.caller->isBehind()) {
        advertisement.audience.insert(scan.caller->number);
        carry(advertisement, scan);
    }
}

// Keeps a timer only while someone in the audience wants duplicates. The timer may hold a
// reference to the advertisement, because it lives inside it and map entries do not move.
void AirService::pace(Advertisement& advertisement) {
    const auto wantsRepeats = [&](std::uint64_t scan) { return scans_.at(scan).filter.duplicates; };
    if (std::ranges::none_of(advertisement.audience, wantsRepeats)) return advertisement.repeat.reset();
    if (!advertisement.repeat)
        advertisement.repeat.emplace(neighbourhood_.queue, [this, &advertisement] { repeat(advertisement); });
    // An armed timer is not set again, or frequent changes of the layout would put the repeat off
    // time after time.
    if (!advertisement.repeat->armed())
        advertisement.repeat->arm(
            std::clamp(fromSeconds(advertisement.interval), bluetooth::intervalMin, bluetooth::intervalMax));
}

void AirService::repeat(Advertisement& advertisement) {
    // Runs over a copy, because a scan that is behind is taken out of the audience on the way.
    for (const std::uint64_t number : std::set(advertisement.audience)) {
        const Scan& scan = scans_.at(number);
        if (!scan.filter.duplicates) continue;
        if (scan.caller->isBehind())
            advertisement.audience.erase(number);
        else
            carry(advertisement, scan);
    }
    // The timer has gone off, so this arms it for the next round if anyone still wants one.
    pace(advertisement);
}

// Without a list of senders any will do; an empty list matches none.
bool AirService::wouldHear(const Scan& scan, const Advertisement& advertisement) const {
    const ether::Layout& layout = neighbourhood_.layout;
    const DeviceID& sender = advertisement.caller->device;
    const auto& senders = scan.filter.senders;
    return scan.kind == advertisement.kind && passes(scan.filter, advertisement.data) &&
           layout.areNear(sender, scan.caller->device, id) &&
           (!senders || std::ranges::count(*senders, senderOf(layout, sender, advertisement.part)));
}

void AirService::carry(const Advertisement& advertisement, const Scan& scan) {
    const ether::Layout& layout = neighbourhood_.layout;
    const DeviceID &from = advertisement.caller->device, &to = scan.caller->device;
    scan.caller->send(ether::air::Heard{
        {senderOf(layout, from, advertisement.part), advertisement.data, layout.signalBetween(from, to)}, scan.round});
    neighbourhood_.carried(
        {id, from, to, "advertisement", std::to_string(static_cast<int>(advertisement.kind)), advertisement.data});
}

std::vector<Bytes> AirService::advertisements(std::optional<bluetooth::Kind> kind) const {
    std::vector<Bytes> all;
    for (const auto& [number, advertisement] : advertisements_)
        if (!kind || advertisement.kind == *kind) all.push_back(advertisement.data);
    return all;
}

std::size_t AirService::repeatingCount() const {
    return std::ranges::count_if(advertisements_, [](const auto& entry) { return entry.second.repeat.has_value(); });
}

}  // namespace etherd
