#include "Daemon/status/FileServers.h"

#include <algorithm>

#include "Daemon/status/ContactForms.h"
#include "Daemon/status/ServiceNames.h"

namespace {

std::string plainHost(std::string_view host) { return lowerCased(copyRemoveTrailingDot(host)); }

}  // namespace

std::optional<std::string> FileServers::serverNameForHost(std::string_view host) const {
    const std::string key = plainHost(host);
    const std::lock_guard lock(mutex_);
    const auto known = std::ranges::find(namedHosts_, key, &NamedHost::host);
    return known == namedHosts_.end() ? std::nullopt : std::optional(known->name);
}

void FileServers::setServerNameForHost(const std::string& name, std::string_view host) {
    if (serverNameForHost(host) == name) return;
    const std::string key = plainHost(host);
    {
        const std::lock_guard lock(mutex_);
        std::erase_if(namedHosts_, [&](const NamedHost& known) { return known.host == key; });
        if (namedHosts_.size() == SDStatusMonitor::namedHostsMax) namedHosts_.erase(namedHosts_.begin());
        namedHosts_.push_back({key, name});
    }
    context_.center->post(kStatusVolumesChanged);
}

void FileServers::setServerMountPoints(MountPoints table) {
    setMountPoints(serverMountPoints_, std::move(table), kStatusMountPointsChanged);
}

void FileServers::setOptDiscMountPoints(MountPoints table) {
    setMountPoints(optDiscMountPoints_, std::move(table), kStatusOptDiscMountPointsChanged);
}

std::vector<Path> FileServers::mountPointsForServer(std::string_view name) const {
    return mountPointsIn(serverMountPoints_, name);
}

std::vector<Path> FileServers::optDiscMountPointsForServer(std::string_view name) const {
    return mountPointsIn(optDiscMountPoints_, name);
}

void FileServers::setMountPoints(MountPoints& stored, MountPoints table, std::string_view notification) {
    {
        const std::lock_guard lock(mutex_);
        stored = std::move(table);
    }
    context_.center->post(notification);
}

// Names that differ only in their letter case are one server to a client.
std::vector<Path> FileServers::mountPointsIn(const MountPoints& stored, std::string_view name) const {
    const std::string wanted = lowerCased(name);
    std::vector<Path> found;
    const std::lock_guard lock(mutex_);
    for (const auto& [server, paths] : stored)
        if (lowerCased(server) == wanted) found.insert(found.end(), paths.begin(), paths.end());
    return found;
}
