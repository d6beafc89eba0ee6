#include <algorithm>

#include "Daemon/status/ContactForms.h"
#include "Daemon/status/ServiceNames.h"
#include "Daemon/status/StatusState.h"

namespace {

std::string plainHost(std::string_view host) { return lowerCased(copyRemoveTrailingDot(host)); }

}  // namespace

std::optional<std::string> SDStatusMonitor::serverNameForHost(std::string_view host) const {
    const std::string key = plainHost(host);
    const std::lock_guard lock(state_->mutex);
    const auto known = std::ranges::find(state_->namedHosts, key, &State::NamedHost::host);
    return known == state_->namedHosts.end() ? std::nullopt : std::optional(known->name);
}

void SDStatusMonitor::setServerNameForHost(const std::string& name, std::string_view host) {
    if (serverNameForHost(host) == name) return;
    const std::string key = plainHost(host);
    {
        const std::lock_guard lock(state_->mutex);
        auto& hosts = state_->namedHosts;
        std::erase_if(hosts, [&](const State::NamedHost& known) { return known.host == key; });
        if (hosts.size() == namedHostsMax) hosts.erase(hosts.begin());
        hosts.push_back({key, name});
    }
    state_->center->post(kStatusVolumesChanged);
}

void SDStatusMonitor::setServerMountPoints(MountPoints table) {
    state_->setMountPoints(state_->serverMountPoints, std::move(table), kStatusMountPointsChanged);
}

void SDStatusMonitor::setOptDiscMountPoints(MountPoints table) {
    state_->setMountPoints(state_->optDiscMountPoints, std::move(table), kStatusOptDiscMountPointsChanged);
}

std::vector<Path> SDStatusMonitor::mountPointsForServer(std::string_view name) const {
    return state_->mountPointsIn(state_->serverMountPoints, name);
}

std::vector<Path> SDStatusMonitor::optDiscMountPointsForServer(std::string_view name) const {
    return state_->mountPointsIn(state_->optDiscMountPoints, name);
}

void SDStatusMonitor::State::setMountPoints(MountPoints& stored, MountPoints table, std::string_view notification) {
    {
        const std::lock_guard lock(mutex);
        stored = std::move(table);
    }
    center->post(notification);
}

// Names that differ only in their letter case are one server to a client.
std::vector<Path> SDStatusMonitor::State::mountPointsIn(const MountPoints& stored, std::string_view name) {
    const std::string wanted = lowerCased(name);
    std::vector<Path> found;
    const std::lock_guard lock(mutex);
    for (const auto& [server, paths] : stored)
        if (lowerCased(server) == wanted) found.insert(found.end(), paths.begin(), paths.end());
    return found;
}
