#include "tools/air/LayoutText.h"

#include <algorithm>
#include <array>

#include "platform/log/Log.h"
#include "platform/values/Text.h"

namespace {

using ether::DeviceID;
using ether::Layout;
using ether::Resident;

std::string nameIn(const Layout& layout, const DeviceID& device) {
    const Resident* resident = layout.find(device);
    return resident && !resident->info.name.empty() ? resident->info.name : device;
}

// Only an account or a pairing keeps a device connected: without one, there is no telling whether it runs.
std::string stateOf(const Resident& resident) {
    if (resident.running) return "running";
    return resident.info.account.empty() && resident.pairings.empty() ? "silent" : "stopped";
}

std::string remarksOn(const Layout& layout, const Resident& resident) {
    const DeviceID& self = resident.info.id;
    std::vector<std::string> remarks;
    if (!layout.resolve(resident.info.name)) remarks.push_back("identifier " + self);
    if (!resident.info.account.empty()) remarks.push_back("signed in as " + resident.info.account);
    for (const Resident& other : layout.residents) {
        const DeviceID& peer = other.info.id;
        const double metres = layout.metresBetween(self, peer);
        if (layout.arePaired(self, peer))
            remarks.push_back(formatText("paired with %s (%g m%s)", nameIn(layout, peer), metres,
                                         layout.areNear(self, peer, ether::ServiceID::line) ? "" : ", out of reach"));
        else if (metres != Layout::usualMetres)
            remarks.push_back(formatText("%g m from %s", metres, nameIn(layout, peer)));
    }
    for (const ether::Cut& cut : layout.cuts) {
        if (cut.first != self && cut.second != self) continue;
        const DeviceID& peer = cut.first == self ? cut.second : cut.first;
        remarks.push_back(peer.empty() ? "cut off" : "cut from " + nameIn(layout, peer));
        if (cut.only) remarks.back() += formatText(" (only %s)", ether::serviceName(*cut.only));
    }
    return join(remarks, "; ");
}

}  // namespace

std::vector<std::string> describeLayout(const Layout& layout) {
    std::vector<std::array<std::string, 4>> rows;
    for (const Resident& resident : layout.residents)
        rows.push_back({nameIn(layout, resident.info.id), resident.info.isThing ? "thing" : resident.info.deviceClass,
                        stateOf(resident), remarksOn(layout, resident)});
    std::ranges::sort(rows);

    const auto widthOf = [](const std::string& cell) { return toCodePoints(cell).size(); };
    std::vector<std::string> lines(rows.size());
    for (std::size_t column = 0; column < 4; ++column) {
        std::size_t width = 0;
        for (const auto& row : rows) width = std::max(width, widthOf(row[column]));
        for (std::size_t index = 0; index < rows.size(); ++index)
            lines[index] += rows[index][column] + std::string(width + 3 - widthOf(rows[index][column]), ' ');
    }
    for (std::string& line : lines) line = std::string(trimmed(line));
    return lines;
}
