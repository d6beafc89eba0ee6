#pragma once

#include "vuvidir/SFNode.h"

// Folds what several sources know under one real name into one node. Made for one request, and filled in the order
// of these functions. The sources' own nodes are never changed.
class NodeTable {
public:
    void addHallonetChildren(const SFNodeList& nodes);   // the first of a name wins
    void addNetbiosChildren(const SFNodeList& nodes);    // a server that announces SMB itself stays as it is
    void addManagedChildren(const SFNodeList& nodes);    // this and the next mark the nodes that are there,
    void addConnectedChildren(const SFNodeList& items);  // and add the others
    void addLessonetChildren(const SFNodeList& nodes);   // replaces

    SFNodeList nodes() const;

private:
    SFNode* personWithDevice(const SFNode& device) const;

    std::map<std::string, SFNodeRef> nodes_;              // by the real name in lower case
    std::map<std::string, std::string> managedURLTable_;  // their keys by the URLs of managed servers
};
