#include "Daemon/status/StatusState.h"

std::optional<std::string> SDStatusMonitor::serverNameForHost(std::string_view host) const {
    return state_->fileServers.serverNameForHost(host);
}

void SDStatusMonitor::setServerNameForHost(const std::string& name, std::string_view host) {
    state_->fileServers.setServerNameForHost(name, host);
}

void SDStatusMonitor::setServerMountPoints(MountPoints table) {
    state_->fileServers.setServerMountPoints(std::move(table));
}

void SDStatusMonitor::setOptDiscMountPoints(MountPoints table) {
    state_->fileServers.setOptDiscMountPoints(std::move(table));
}

std::vector<Path> SDStatusMonitor::mountPointsForServer(std::string_view name) const {
    return state_->fileServers.mountPointsForServer(name);
}

std::vector<Path> SDStatusMonitor::optDiscMountPointsForServer(std::string_view name) const {
    return state_->fileServers.optDiscMountPointsForServer(name);
}
