/*
 * Works out reach, pairing, signal strength and names from the three lists of a Layout. Answers
 * are computed afresh by walking the lists, so a changed list counts from the next question on.
 * The reach questions by radio share one test, which joins running state, radio, cuts and
 * distance, and differ only in the radio and the limit that they pass. Unknown devices fall out
 * because find returns null and the callers check for it.
 */
#include "platform/ether/Layout.h"

#include <algorithm>
#include <cmath>

#include "platform/values/Text.h"

namespace ether {

namespace {

// Level at one metre and the ceiling for anything closer, both used by signalBetween.
constexpr double signalAtOneMetre = -55, signalMax = -20;

// An empty `b` asks whether `a` is cut off altogether, since such a cut has an empty second. A cut
// without `only` compares the service with itself and so holds for each service.
bool isCut(const Layout& layout, const DeviceID& a, const DeviceID& b, ServiceID service) {
    return std::ranges::any_of(
        layout.cuts, [&](const Cut& cut) { return liesBetween(cut, a, b) && cut.only.value_or(service) == service; });
}

// The member pointer picks the radio, so one test serves Bluetooth and Wi-Fi. Both ends must run,
// have that radio on and not be cut off alone; then the pair itself must not be cut. The limit is
// inclusive: at 30 metres two devices are still near, at 30.5 they are not.
bool reachBy(const Layout& layout, const DeviceID& a, const DeviceID& b, ServiceID service, bool DeviceInfo::*radio,
             double metresMax) {
    const auto takesPart = [&](const DeviceID& device) {
        const Resident* resident = layout.find(device);
        return resident && resident->running && resident->info.*radio && !isCut(layout, device, {}, service);
    };
    return a != b && takesPart(a) && takesPart(b) && !isCut(layout, a, b, service) &&
           layout.metresBetween(a, b) <= metresMax;
}

}  // namespace

bool Resident::listsAsPaired(const DeviceID& peer) const { return std::ranges::count(pairings, peer, &Pairing::peer); }

const Resident* Layout::find(const DeviceID& device) const {
    for (const Resident& resident : residents)
        if (resident.info.id == device) return &resident;
    return nullptr;
}

// An identifier matches in any case and wins at once, even over names found earlier in the list. A
// name must match exactly and belong to one device.
Result<DeviceID> Layout::resolve(std::string_view nameOrID) const {
    std::vector<DeviceID> named;
    for (const Resident& resident : residents) {
        if (equalIgnoringCase(resident.info.id, nameOrID)) return resident.info.id;
        if (resident.info.name == nameOrID) named.push_back(resident.info.id);
    }
    if (named.size() == 1) return named.front();
    const std::string quoted = "\"" + std::string(nameOrID) + "\"";
    if (named.empty()) return posixError(posix::noSuchFile, "no device of the neighbourhood is called " + quoted);
    // The identifiers in `named` came from residents, so find cannot return null here.
    const auto isStopped = [this](const DeviceID& device) { return !find(device)->running; };
    const auto stopped = std::ranges::find_if(named, isStopped);
    return posixError(posix::invalidArgument,
                      "several devices are called " + quoted + ": " + join(named, ", ") +
                          (stopped == named.end() ? "" : "; if one is gone, `air forget " + *stopped + "` removes it"));
}

Uuid Layout::bluetoothIDOf(const DeviceID& device) const {
    const Resident* resident = find(device);
    // An identifier that does not parse counts as none.
    return resident ? Uuid::parse(resident->info.bluetoothID).value_or(Uuid()) : Uuid();
}

bool Layout::areOwn(const DeviceID& a, const DeviceID& b) const {
    const Resident *first = find(a), *second = find(b);
    return a != b && first && second && first->info.sharesAccountWith(second->info);
}

bool Layout::arePaired(const DeviceID& a, const DeviceID& b) const {
    const Resident *first = find(a), *second = find(b);
    // If `a` lists `b` under "x", then `b` must list `a` under "x" as well. A pairing that one
    // side has dropped or renewed under another identifier does not count.
    return a != b && first && second && std::ranges::any_of(first->pairings, [&](const Pairing& pairing) {
               return pairing.peer == b && std::ranges::count(second->pairings, Pairing{a, pairing.id}) > 0;
           });
}

double Layout::metresBetween(const DeviceID& a, const DeviceID& b) const {
    // The first matching entry wins, so a pair should have one at most.
    for (const Distance& distance : distances)
        if (liesBetween(distance, a, b)) return distance.metres;
    return usualMetres;
}

int Layout::signalBetween(const DeviceID& a, const DeviceID& b) const {
    // Falls by 20 for each tenfold distance: 1 metre gives -55, 10 metres -75. At 0 metres the
    // logarithm is minus infinity, and the ceiling turns the result into -20.
    return static_cast<int>(std::lround(std::min(signalAtOneMetre - 20 * std::log10(metresBetween(a, b)), signalMax)));
}

bool Layout::areNear(const DeviceID& a, const DeviceID& b, ServiceID service) const {
    return reachBy(*this, a, b, service, &DeviceInfo::bluetooth, nearMetresMax);
}

bool Layout::areNearOverWiFi(const DeviceID& a, const DeviceID& b, ServiceID service) const {
    return reachBy(*this, a, b, service, &DeviceInfo::wifi, nearMetresMax);
}

bool Layout::areInWiFiReach(const DeviceID& a, const DeviceID& b, ServiceID service) const {
    return reachBy(*this, a, b, service, &DeviceInfo::wifi, localMetresMax);
}

bool Layout::areLocal(const DeviceID& a, const DeviceID& b, ServiceID service) const {
    // Bluetooth reaches 30 metres and Wi-Fi 100, so at 50 metres only a pair with Wi-Fi on is
    // local.
    return areNear(a, b, service) || areInWiFiReach(a, b, service);
}

bool Layout::isOnline(const DeviceID& device, ServiceID service) const {
    const Resident* resident = find(device);
    return resident && resident->running && resident->info.hasNetwork() && !isCut(*this, device, {}, service);
}

const Resident* Layout::holderOf(std::string_view number) const {
    const auto holder = std::ranges::find(residents, number, &Resident::number);
    // Residents without a number hold an empty string, so an empty query would find the first of
    // them.
    return number.empty() || holder == residents.end() ? nullptr : &*holder;
}

bool Layout::isOnTelephoneNetwork(const DeviceID& device) const {
    // The telephone network has no service of its own: a cut of the whole device for messages
    // takes it away too.
    const Resident* resident = find(device);
    return resident && resident->running && !resident->number.empty() && resident->info.simReady &&
           !resident->info.airplaneMode && !isCut(*this, device, {}, ServiceID::messages);
}

}  // namespace ether
