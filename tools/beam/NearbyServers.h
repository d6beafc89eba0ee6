#pragma once

#include "tools/beam/ServerAddresses.h"
#include "vuvidir/SFBrowser.h"

// Keeps one node of a network or remote-disc browser open, with its newest lists. When conveyd cannot browse, the
// program fails. Lives on the main queue.
class NearbyServers {
public:
    // Without a node it opens the root. `changed` comes for each list and each address.
    NearbyServers(std::string_view kind, const SFNodeRef& node, Task changed);

    // Those who are there have had the time to answer, and conveyd has sent a list.
    bool hasSettled() const { return hasList_ && hasWaited_; }

    SFNodeList children, sidebar;
    ServerAddresses addresses;

private:
    void listArrived(const SFBrowser::Change& change, bool resolves);

    const Task changed_;
    bool hasList_ = false, hasWaited_ = false;
    Timer wait_;
    SFBrowser browser_;
};
