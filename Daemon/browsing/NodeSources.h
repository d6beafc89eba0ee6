#pragma once

#include "vuvidir/SFNode.h"

// Where a node browser gets children besides DNS-SD. It finds each in the Program, and does without those that are
// missing. They live on the main queue, count their start() and stop() calls, and announce their changes
// (BrowsingNames.h).

// Connected and recently used items, and the peers with whom a transfer is under way.
struct ConnectedNodeSource {
    virtual ~ConnectedNodeSource() = default;

    virtual void start() = 0;
    virtual void stop() = 0;
    virtual SFNodeList nodes() = 0;
    virtual SFNodeList flicketNodes() = 0;
    virtual int addNode(const SFNodeRef& node) = 0;  // these two answer 0 on success
    virtual int removeNode(const SFNodeRef& node) = 0;
    virtual void addFlicketPerson(const SFNodeRef& person) = 0;  // these two count
    virtual void removeFlicketPerson(const SFNodeRef& person) = 0;
};

// Whom one can beam to within a class.
struct LessonetNodeSource {
    virtual ~LessonetNodeSource() = default;

    virtual void setClientBundleID(const std::string& bundleID) = 0;
    virtual void start() = 0;
    virtual void stop() = 0;
    virtual SFNodeList nodes() = 0;
};
