#pragma once

#include "Daemon/browsing/NodeLists.h"
#include "Daemon/browsing/SharedBrowser.h"

// The servers that device management prescribes. Nothing on this device does: whoever sets some, each with a real name
// and a URL, posts kBrowsingManagedChanged.
class SDManagedBrowser final : public SharedBrowser<SDManagedBrowser> {
public:
    void setServers(std::map<std::string, SFNodeRef> servers) { servers_ = std::move(servers); }  // by name
    SFNodeList nodes() const { return valuesOf(servers_); }

private:
    friend SharedBrowser;

    void firstClientStarted() {}
    void lastClientStopped() { servers_.clear(); }

    std::map<std::string, SFNodeRef> servers_;
};
