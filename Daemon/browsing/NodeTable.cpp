/*
 * Folds the node lists of several sources into one map, keyed by the real name in lower case.
 * Hallonet nodes come first and mostly keep their identity; NetBIOS, managed and connected nodes
 * then add kinds, names and URLs to what is there, or enter as copies. Managed servers also leave
 * their URLs behind, by which the connected items that follow can find them under another name.
 */
#include "Daemon/browsing/NodeTable.h"

#include <algorithm>

#include "Daemon/browsing/NodeLists.h"
#include "Daemon/status/ContactForms.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/urls/Urls.h"

namespace {

std::string keyOf(const SFNode& node) { return lowerCased(node.realName); }

void setKind(SFNode& node, std::string_view kind, bool has) {
    if (has)
        SFNodeAddKind(node, kind);
    else
        SFNodeRemoveKind(node, kind);
}

bool announces(const SFNode& server, std::string_view protocol) {
    return server.hasKind(kSFNodeKindHallonet) && std::ranges::count(server.protocols, protocol) > 0;
}

}  // namespace

void NodeTable::addHallonetChildren(const SFNodeList& nodes) {
    for (const SFNodeRef& node : nodes) nodes_.try_emplace(keyOf(*node), SFNodeCreateCopy(*node));
}

void NodeTable::addNetbiosChildren(const SFNodeList& nodes) {
    for (const SFNodeRef& node : nodes) {
        // A new name leaves an empty reference here, which has to be filled before anything walks
        // the table.
        SFNodeRef& entry = nodes_[node->netbiosName];
        if (!entry) {
            entry = SFNodeCreateCopy(*node);
        } else if (!announces(*entry, kSFNodeProtocolSMB)) {
            entry->mountPoint.clear();
            entry->secondaryName = node->secondaryName;
            entry->netbiosName = node->netbiosName;
            entry->workgroup = node->workgroup;
            SFNodeAddKind(*entry, kSFNodeKindNetbios);
            // The managed and connected sources are folded in later and give these kinds afresh.
            for (const auto kind : {kSFNodeKindRecent, kSFNodeKindManaged, kSFNodeKindConnected})
                SFNodeRemoveKind(*entry, kind);
        }
    }
}

void NodeTable::addManagedChildren(const SFNodeList& nodes) {
    for (const SFNodeRef& node : nodes) {
        // Nameless nodes would all meet under the empty key.
        if (node->realName.empty()) continue;
        // A node that is already there keeps its names and gains only the kind and the URL.
        if (const auto [entry, isNew] = nodes_.try_emplace(keyOf(*node), SFNodeCreateCopy(*node)); !isNew) {
            SFNodeAddKind(*entry->second, kSFNodeKindManaged);
            entry->second->url = node->url;
        }
        if (!node->url.empty()) managedURLTable_[node->url] = keyOf(*node);
    }
}

void NodeTable::addConnectedChildren(const SFNodeList& items) {
    for (const SFNodeRef& item : items) {
        const bool recent = item->hasKind(kSFNodeKindRecent), connected = item->hasKind(kSFNodeKindConnected);
        const auto managed = managedURLTable_.find(item->url);
        const std::string key = managed == managedURLTable_.end() ? keyOf(*item) : managed->second;
        if (key.empty() || (!recent && !connected)) continue;
        // A server of the local network that was used recently is worth showing only while it is seen.
        const bool mustBeSeen = recent && SDIsLocalURL(item->url);

        const auto entry = nodes_.find(key);
        if (entry == nodes_.end()) {
            // The item may be one device of a contact that is listed under another device's name.
            // Then only the contact's connected kind changes, and no second node appears.
            if (SFNode* person = personWithDevice(*item)) {
                setKind(*person, kSFNodeKindConnected, connected);
            } else if (connected || !mustBeSeen) {
                nodes_[key] = SFNodeCreateCopy(*item);
                nodes_[key]->protocols.clear();  // it is announced under none now
            }
        } else if (SFNode& node = *entry->second; !mustBeSeen || announces(node, schemeOfURL(item->url))) {
            // The real name may now differ from the key, which stays as it was.
            node.url = item->url;
            node.realName = item->realName;
            setKind(node, kSFNodeKindRecent, recent);
            setKind(node, kSFNodeKindConnected, connected);
        }
    }
}

void NodeTable::addLessonetChildren(const SFNodeList& nodes) {
    // Stores the source's own node and not a copy. A source folded in after this one could write
    // into it, so this one has to come last.
    for (const SFNodeRef& node : nodes) nodes_[keyOf(*node)] = node;
}

SFNodeList NodeTable::nodes() const { return valuesOf(nodes_); }

// A contact is one node for all devices, under the real name of one of them.
SFNode* NodeTable::personWithDevice(const SFNode& device) const {
    for (const auto& [key, node] : nodes_)
        for (const SFNodeRef& sibling : node->siblingNodes.value_or(SFNodeList{}))
            if (keyOf(*sibling) == keyOf(device)) return node.get();
    return nullptr;
}
