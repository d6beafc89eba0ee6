#pragma once

#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/StatusContext.h"

// The file servers that the daemon has found: their names by host, and where their volumes are mounted. Letter case
// does not count in hosts and names. For any queue.
class FileServers {
public:
    using MountPoints = SDStatusMonitor::MountPoints;

    explicit FileServers(StatusContext& context) : context_(context) {}

    std::optional<std::string> serverNameForHost(std::string_view host) const;
    void setServerNameForHost(const std::string& name, std::string_view host);
    void setServerMountPoints(MountPoints table);
    void setOptDiscMountPoints(MountPoints table);
    std::vector<Path> mountPointsForServer(std::string_view name) const;
    std::vector<Path> optDiscMountPointsForServer(std::string_view name) const;

private:
    struct NamedHost {
        std::string host, name;
    };

    void setMountPoints(MountPoints& stored, MountPoints table, std::string_view notification);
    std::vector<Path> mountPointsIn(const MountPoints& stored, std::string_view name) const;

    StatusContext& context_;
    mutable std::mutex mutex_;
    std::vector<NamedHost> namedHosts_;  // the oldest first
    MountPoints serverMountPoints_, optDiscMountPoints_;
};
