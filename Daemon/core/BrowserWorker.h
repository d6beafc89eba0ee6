#pragma once

#include <functional>

#include "platform/kondu/Peer.h"
#include "vuvidir/SFNode.h"

class BrowserWorker;

struct SDNetworkBrowserDelegate {
    virtual ~SDNetworkBrowserDelegate() = default;
    // The children of the parent have changed.
    virtual void networkBrowser(BrowserWorker& browser, const SFNodeRef& parent, const std::string& protocol,
                                int error) = 0;
};

// The daemon's side of one browser that a client has opened on the legacy endpoint. Lives on the main queue, in a
// shared_ptr, until the client's connection ends. A node that is nullptr means the root; a status is 0 on success.
class BrowserWorker {
public:
    using Factory = std::function<std::shared_ptr<BrowserWorker>(const std::string& kind, SFNodeRef rootNode)>;

    virtual ~BrowserWorker() = default;

    virtual int openNode(SFNodeRef node, const std::string& protocol, std::uint64_t flags) = 0;
    virtual int closeNode(SFNodeRef node) = 0;
    virtual int addNode(SFNodeRef node) = 0;     // never nullptr
    virtual int removeNode(SFNodeRef node) = 0;  // never nullptr
    virtual void setMode(std::int64_t mode) = 0;
    virtual SFNodeList childrenForNode(SFNodeRef node) = 0;
    virtual SFNodeList sidebarChildren() = 0;
    virtual void invalidate() = 0;

    // Set before the first call.
    kondu::Peer connection;
    std::weak_ptr<SDNetworkBrowserDelegate> delegate;
};
