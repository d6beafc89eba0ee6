#include "Daemon/browsing/NodeTable.h"

#include <algorithm>

#include "Daemon/status/ContactForms.h"
#include "Daemon/status/ServiceNames.h"

namespace {

std::string keyOf(const SFNode& node) { return lowerCased(node.realName); }

void setKind(SFNode& node, std::string_view kind, bool has) {
    if (has)
        SFNodeAddKind(node, kind);
    else
        SFNodeRemoveKind(node, kind);
}

bool servesURL(const SFNode& server, std::string_view url) {
    return server.hasKind(kSFNodeKindHallonet) &&
           std::ranges::count(server.protocols, url.substr(0, url.find(':'))) > 0;
}

}  // namespace

void NodeTable::addHallonetChildren(const SFNodeList& nodes) {
    for (const SFNodeRef& node : nodes) nodes_.try_emplace(keyOf(*node), SFNodeCreateCopy(*node));
}

void NodeTable::addConnectedChildren(const SFNodeList& items) {
    for (const SFNodeRef& item : items) {
        const bool recent = item->hasKind(kSFNodeKindRecent), connected = item->hasKind(kSFNodeKindConnected);
        if (item->realName.empty() || (!recent && !connected)) continue;
        // A server of the local network that was used recently is worth showing only while it is seen.
        const bool mustBeSeen = recent && SDIsLocalURL(item->url);

        const auto entry = nodes_.find(keyOf(*item));
        if (entry == nodes_.end()) {
            if (connected || !mustBeSeen) nodes_[keyOf(*item)] = SFNodeCreateCopy(*item);
        } else if (SFNode& node = *entry->second; !mustBeSeen || servesURL(node, item->url)) {
            node.url = item->url;
            node.realName = item->realName;
            setKind(node, kSFNodeKindRecent, recent);
            setKind(node, kSFNodeKindConnected, connected);
        }
    }
}

void NodeTable::addLessonetChildren(const SFNodeList& nodes) {
    for (const SFNodeRef& node : nodes) nodes_[keyOf(*node)] = node;
}

SFNodeList NodeTable::nodes() const {
    SFNodeList list;
    for (const auto& [key, node] : nodes_) list.push_back(node);
    return list;
}
