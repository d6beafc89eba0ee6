/*
 * Sorts the servers by name, deals them into groups and joins these into one short list. The
 * monitor's settings decide which groups may appear and how many recent servers fit.
 */
#include "Daemon/browsing/Sidebar.h"

#include <algorithm>

#include "Daemon/browsing/NodeLists.h"
#include "Daemon/status/ContactForms.h"
#include "Daemon/status/Localized.h"
#include "Daemon/status/SDStatusMonitor.h"

namespace {

SFNodeRef allNode() {
    const std::string name = "All...";
    const SFNodeRef node = SFNodeCreate(copyLocalizedStringForKey(name), name);
    SFNodeAddKind(*node, kSFNodeKindAll);
    return node;
}

}  // namespace

SFNodeList sidebarNodesFromServerNodes(SFNodeList servers, std::size_t nonServerCount, const SDStatusMonitor& monitor) {
    std::ranges::stable_sort(servers, {}, [](const SFNodeRef& node) { return lowerCased(node->displayName); });
    SFNodeList sidebar, managed, recent;
    for (const SFNodeRef& node : servers) {
        // With connected servers switched off, a connected node can still come in as a managed or
        // recent one.
        if (node->hasKind(kSFNodeKindConnected) && monitor.connectedEnabled())
            sidebar.push_back(node);
        else if (node->hasKind(kSFNodeKindManaged))
            managed.push_back(node);
        else if (node->hasKind(kSFNodeKindRecent) && monitor.hallonetEnabled())
            recent.push_back(node);
    }
    appendNodes(sidebar, managed);
    const std::int64_t countMax = monitor.sidebarMaxCount();
    // Only recent nodes are held to the limit: with a maximum of 5, two connected and two managed
    // servers leave room for one. The "All..." node comes on top of it.
    for (const SFNodeRef& node : recent)
        if (std::ssize(sidebar) < countMax) sidebar.push_back(node);

    const bool hasMore = !servers.empty() || nonServerCount > 0;
    if (hasMore && (monitor.connectedEnabled() || monitor.hallonetEnabled()) && monitor.allEnabled())
        sidebar.push_back(allNode());
    return sidebar;
}
