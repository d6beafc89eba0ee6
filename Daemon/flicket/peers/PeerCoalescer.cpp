#include "Daemon/flicket/peers/PeerCoalescer.h"

#include <algorithm>

#include "Daemon/flicket/peers/PeerNames.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"

namespace {
bool holds(const SFNodeList& nodes, const SFNodeRef& node) { return std::ranges::count(nodes, node) > 0; }
}  // namespace

SFNodeList PeerCoalescer::checkForMultipleNodes(const SFNodeList& nodes) {
    const bool coalesceMe = SDStatusMonitor::sharedMonitor()->coalesceMe();
    SFNodeList shown;
    std::map<std::string, SFNodeList> nodesForContact;
    for (const SFNodeRef& node : nodes) {
        const auto contact = contactIdentifierForNode(*node);
        if (contact && (coalesceMe || !personIsMe(*node))) {
            nodesForContact[*contact].push_back(node);
            continue;
        }
        flicket_log.debug("Unable to coalesce, adding %@ back to active nodes with identifier %@", node,
                          contact.value_or("NO"));
        flicket_log.debug("No contact nodes for identifier %@, setting sibling nodes to NULL", contact);
        shown.push_back(node);
    }

    forgetAbsentNodes(nodesForContact);
    for (const auto& [contact, devices] : nodesForContact) {
        SFNodeRef& base = originalNodes_[contact];
        if (!base) {
            base = SFNodeCreateCopy(*devices.front());
            base->siblingNodes.emplace();
            flicket_log.info("Using node %@ as base node for contact identifier %@", base, contact);
        }
        for (const SFNodeRef& device : devices)
            if (!holds(*base->siblingNodes, device)) base->siblingNodes->push_back(device);
        flicket_log.debug("Updating sibling nodes for node %@ and contact identifier %@: %@", base, contact,
                          base->siblingNodes->size());
        shown.push_back(base);
    }
    return shown;
}

// A device is also absent when it is no longer this contact's: what is sent to the contact goes to all siblings.
void PeerCoalescer::forgetAbsentNodes(const std::map<std::string, SFNodeList>& nodesForContact) {
    std::erase_if(originalNodes_, [&](const auto& entry) {
        const std::string& contact = entry.first;
        const SFNodeRef& base = entry.second;
        const auto present = nodesForContact.find(contact);
        std::erase_if(*base->siblingNodes, [&](const SFNodeRef& device) {
            if (present != nodesForContact.end() && holds(present->second, device)) return false;
            flicket_log.info("Removing node %@ for contact identifier %@", device, contact);
            return true;
        });
        if (base->siblingNodes->empty()) flicket_log.info("Removing only node for contact identifier %@", contact);
        return base->siblingNodes->empty();
    });
}

SFNodeList PeerCoalescer::baseNodes() const {
    SFNodeList nodes;
    for (const auto& [contact, base] : originalNodes_) nodes.push_back(base);
    return nodes;
}

void updateSecondaryNameForNodes(const SFNodeList& nodes) {
    for (const SFNodeRef& node : nodes)
        if (personIsMe(*node)) updateSecondaryNameForNode(*node, nodes);
}
