#pragma once

#include "Daemon/browsing/SDNodeBrowser.h"
#include "Daemon/core/BrowserWorker.h"

// One browser of a client: runs a node browser for each node that the client has opened, and passes their changes on.
// A node beyond what its client's process may browse is not opened, and the client hears of it by an error.
// Lives on the main queue, and keeps the daemon from being ended for idleness.
class SDNetworkBrowser final : public BrowserWorker {
public:
    static constexpr std::size_t browsesPerProcessMax = 128;

    SDNetworkBrowser(std::string kind, SFNodeRef rootNode);

    int openNode(SFNodeRef node, const std::string& protocol, std::uint64_t flags) override;
    int closeNode(SFNodeRef node) override;
    int addNode(SFNodeRef node) override;
    int removeNode(SFNodeRef node) override;
    void setMode(std::int64_t mode) override;
    SFNodeList childrenForNode(SFNodeRef node) override;
    SFNodeList sidebarChildren() override;
    void invalidate() override { nodeBrowsers_.clear(); }

private:
    struct OpenNode {
        Subscription browses;
        std::unique_ptr<SDNodeBrowser> browser;
    };

    void nodesChanged(const SFNodeRef& parent, const std::string& protocol, int error);
    SDNodeBrowser* browserFor(const SFNodeRef& node);  // nullptr: it is not open

    const std::string kind_;
    const SFNodeRef rootNode_;
    Subscription transaction_;
    std::int64_t mode_ = kSFBrowserModeDefault;
    std::map<SFNodeRef, OpenNode, SFNodeOrder> nodeBrowsers_;
};
