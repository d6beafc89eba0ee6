#pragma once

#include "Daemon/browsing/NodeSources.h"
#include "platform/kondu/Peer.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"

class SDServerBrowser;

// Watches the children of one node that a client has opened, and tells of a burst of changes once. The list is put
// together from its sources when it is asked for. Only the beaming kind has sources; the nodes of the other kinds
// have no children. Lives on the main queue; owned by its network browser.
class SDNodeBrowser {
public:
    // `nodeBrowser:nodesChangedForParent:protocol:error:`; may destroy the node browser.
    using Delegate = std::function<void(SFNodeRef parent, std::string protocol, int error)>;

    static constexpr int failure = -1;

    SDNodeBrowser(SFNodeRef parent, std::string protocol, std::string kind, kondu::Peer connection, Delegate delegate);
    ~SDNodeBrowser();

    void start();
    void stop();

    void setMode(std::int64_t mode);  // only the network kind has one
    std::int64_t mode() const { return mode_; }

    SFNodeList nodes() const;
    SFNodeList sidebarNodes() const { return nodes(); }
    int addNode(const SFNodeRef& node);
    int removeNode(const SFNodeRef& node);

private:
    void loadConnected();
    void loadLessonet();
    void loadFlicket();
    void notifyClient(Duration delay) { timer_->arm(delay); }

    const SFNodeRef parent_;
    const std::string protocol_, kind_;
    const kondu::Peer connection_;
    const Delegate delegate_;
    const std::shared_ptr<SDServerBrowser> serverBrowser_;
    std::int64_t mode_ = kSFBrowserModeDefault;

    std::optional<Timer> timer_;  // from start() to stop()
    SFNameSet flicketDomains_;
    std::shared_ptr<ConnectedNodeSource> connectedBrowser_;
    std::shared_ptr<LessonetNodeSource> lessonetBrowser_;
    std::vector<Subscription> observers_;
};
